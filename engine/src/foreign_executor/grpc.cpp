#include "foreign_executor/grpc.hpp"

#include <netinet/tcp.h>
#include <nghttp2/nghttp2.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <atomic>
#include <charconv>
#include <cstring>
#include <system_error>
#include <unordered_map>

#include "async/name_lookup.hpp"
#include "async/socket.hpp"
#include "percent_decoded.hpp"

namespace engine {

using enum GrpcStatus::Code;

namespace {

/// What stands before each message: a byte that is 1 if it is compressed, and its length, the highest byte first.
constexpr size_t prefix_size = 5;

std::string with_prefix(std::string_view message) {
  std::string framed(1, '\0');
  for (int shift = 24; shift >= 0; shift -= 8) framed += char(message.size() >> shift);
  return framed.append(message);
}

size_t length_in(std::string_view prefix) {
  size_t length = 0;
  for (char byte : prefix.substr(1)) length = length << 8 | uint8_t(byte);
  return length;
}

[[noreturn]] void throw_error(const char* call) { throw std::system_error(errno, std::generic_category(), call); }

}  // namespace

/// What both ends of a call know of it. The connection's mutex guards all but the channel and the atomic.
struct GrpcStream {
  /// Replies that may wait for the reader. While there are more, the executor gets no more room for others.
  static constexpr size_t replies_ahead = 2;

  int32_t id = 0;
  std::string request;
  size_t sent = 0;

  std::string prefix;  // of the next reply, as far as it has come
  Buffer reply;
  size_t unread = 0;  // replies that the reader hasn't taken yet
  size_t held = 0;    // bytes for which the executor has not got new room
  std::optional<uint32_t> status;
  std::string message, details;
  bool answered = false, ended = false;
  std::atomic<bool> refused = false;
  Sender<GrpcCall::Item> items;  // until the call has ended

  /// With the status that the executor has given, or else with this one.
  void end(GrpcStatus otherwise) {
    if (std::exchange(ended, true)) return;
    if (status) otherwise = {*status, std::move(message), std::move(details)};
    if (otherwise.code == OK && !prefix.empty()) otherwise = {INTERNAL, "a reply has ended early"};
    if (otherwise.code != OK) send(std::move(otherwise));
    items = {};
  }

  /// Ends a call that the executor says it has never looked at.
  void refuse(std::string reason) {
    refused = !answered;
    end({UNAVAILABLE, std::move(reason)});
  }

  void send(GrpcCall::Item item) { items.try_send(item); }
};

class GrpcConnection {
 public:
  GrpcConnection(const addrinfo& address, std::string authority)
      : socket_(socket(address.ai_family, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0)),
        authority_(std::move(authority)) {
    if (socket_ < 0) throw_error("socket");
    notice_silence(socket_);
    // Each address has some 20 seconds to connect.
    for (auto [option, value] : {std::pair(TCP_NODELAY, 1), {TCP_SYNCNT, 3}})
      setsockopt(socket_, IPPROTO_TCP, option, &value, sizeof value);
  }
  ~GrpcConnection() {
    nghttp2_session_del(session_);
    close(socket_);
  }

  /// Receives until the connection ends, whether or not anybody reads the replies: the executor may ask for a sign of
  /// life at any time.
  static Async<void> serve(std::shared_ptr<GrpcConnection> connection) {
    try {
      SocketWatch watch(connection->socket_, POLLIN | POLLOUT);
      for (;;) {
        co_await watch.changed();
        while (connection->receive()) co_await GiveWay();
      }
    } catch (const std::exception& error) {
      connection->end(error.what());
    }
  }

  Async<void> connect(const addrinfo& address, const Patience& patience) {
    if (::connect(socket_, address.ai_addr, address.ai_addrlen) != 0 && errno != EINPROGRESS) throw_error("connect");
    SocketWatch watch(socket_, POLLOUT);
    co_await wait_until_ready(watch, patience);
    int failure = 0;
    socklen_t size = sizeof failure;
    getsockopt(socket_, SOL_SOCKET, SO_ERROR, &failure, &size);
    if (failure != 0) throw std::system_error(failure, std::generic_category(), "connect");
    start();
  }

  bool is_open() {
    char byte;
    if (recv(socket_, &byte, 1, MSG_PEEK | MSG_DONTWAIT) == 0) return false;
    std::lock_guard lock(mutex_);
    // Beyond the most streams, a call would wait for the end of others, whose readers may wait for it.
    size_t most_streams = nghttp2_session_get_remote_settings(session_, NGHTTP2_SETTINGS_MAX_CONCURRENT_STREAMS);
    return !ended_ && nghttp2_session_check_request_allowed(session_) && streams_.size() < most_streams &&
           cancels_ < most_cancels;
  }

  void hang_up() noexcept { shutdown(socket_, SHUT_RDWR); }

  void begin(std::shared_ptr<GrpcStream> stream, const std::string& path) {
    const std::pair<std::string_view, std::string_view> headers[] = {
        {":method", "POST"},        {":scheme", "http"}, {":path", path},
        {":authority", authority_}, {"te", "trailers"},  {"content-type", "application/grpc"},
    };
    std::vector<nghttp2_nv> fields;
    for (const auto& [name, value] : headers)
      fields.push_back({bytes_of(name), bytes_of(value), name.size(), value.size(), NGHTTP2_NV_FLAG_NONE});
    nghttp2_data_provider request{{.ptr = stream.get()}, read_request};

    std::lock_guard lock(mutex_);
    if (ended_ || !nghttp2_session_check_request_allowed(session_))
      return stream->refuse("the connection has just ended");
    stream->id = nghttp2_session_get_next_stream_id(session_);
    streams_[stream->id] = stream;  // first: the library only has a pointer
    check(nghttp2_submit_request(session_, nullptr, fields.data(), fields.size(), &request, stream.get()));
    send_all();
  }

  void cancel(GrpcStream& stream) noexcept {
    std::lock_guard lock(mutex_);
    if (ended_ || !streams_.contains(stream.id)) return;
    cancels_++;
    try {
      check(nghttp2_submit_rst_stream(session_, 0, stream.id, NGHTTP2_CANCEL));
      send_all();
    } catch (const std::exception&) {
      hang_up();  // which ends the call too
    }
  }

  void reply_taken(GrpcStream& stream) {
    std::lock_guard lock(mutex_);
    stream.unread--;
    if (ended_ || stream.held == 0) return;
    make_room(stream);
    send_all();
  }

 private:
  static constexpr uint32_t stream_window = 4 << 20, largest_frame = 1 << 20;
  /// Some servers end a connection and all its calls after some hundred cancels. After so many it takes no new calls.
  static constexpr size_t most_cancels = 100;

  void start() {
    nghttp2_session_callbacks* callbacks;
    check(nghttp2_session_callbacks_new(&callbacks));
    std::unique_ptr<nghttp2_session_callbacks, decltype(&nghttp2_session_callbacks_del)> owner(
        callbacks, nghttp2_session_callbacks_del);
    nghttp2_session_callbacks_set_on_header_callback(callbacks, on_header);
    nghttp2_session_callbacks_set_on_data_chunk_recv_callback(callbacks, on_data);
    nghttp2_session_callbacks_set_on_frame_recv_callback(callbacks, on_frame);
    nghttp2_session_callbacks_set_on_stream_close_callback(callbacks, on_close);
    nghttp2_option* options;
    check(nghttp2_option_new(&options));
    nghttp2_option_set_no_auto_window_update(options, 1);
    int failure = nghttp2_session_client_new2(&session_, callbacks, this, options);
    nghttp2_option_del(options);
    check(failure);

    const nghttp2_settings_entry settings[] = {{NGHTTP2_SETTINGS_ENABLE_PUSH, 0},
                                               {NGHTTP2_SETTINGS_INITIAL_WINDOW_SIZE, stream_window},
                                               {NGHTTP2_SETTINGS_MAX_FRAME_SIZE, largest_frame}};
    check(nghttp2_submit_settings(session_, 0, settings, std::size(settings)));
    // Only the streams have bounds that matter, so that one that nobody reads doesn't hold up the others.
    check(nghttp2_session_set_local_window_size(session_, 0, 0, INT32_MAX));
  }

  static uint8_t* bytes_of(std::string_view text) {
    return const_cast<uint8_t*>(reinterpret_cast<const uint8_t*>(text.data()));  // the library only reads them
  }

  void check(ssize_t result) {
    if (failure_) std::rethrow_exception(std::exchange(failure_, nullptr));
    if (result < 0) throw std::runtime_error(nghttp2_strerror(int(result)));
  }

  /// Takes what has come since the last time, or a part of it. False if that was all.
  bool receive() {
    ssize_t size = recv(socket_, received_, sizeof received_, MSG_DONTWAIT);
    if (size == 0) throw std::runtime_error("the executor has hung up");
    if (size < 0 && errno != EAGAIN) throw_error("recv");
    std::lock_guard lock(mutex_);
    if (size > 0) check(nghttp2_session_mem_recv(session_, received_, size_t(size)));
    send_all();
    if (!nghttp2_session_want_read(session_))
      throw std::runtime_error("the executor has ended the connection, or doesn't speak HTTP/2");
    return size > 0;
  }

  /// Sends what there is to send, as far as the socket takes it. The rest goes when that is ready again.
  void send_all() {
    for (;;) {
      while (unsent_.size() < largest_frame && take_frame()) continue;
      if (unsent_.empty()) return;
      ssize_t sent = ::send(socket_, unsent_.data(), unsent_.size(), MSG_DONTWAIT | MSG_NOSIGNAL);
      if (sent < 0 && errno != EAGAIN) hang_up();  // `serve` then finds out why
      if (sent < 0) return;
      unsent_.erase(0, size_t(sent));
    }
  }

  /// False if there is none.
  bool take_frame() {
    const uint8_t* frame;
    ssize_t size = nghttp2_session_mem_send(session_, &frame);
    try {
      check(size);
      unsent_.append(reinterpret_cast<const char*>(frame), size_t(size));
    } catch (...) {
      hang_up();  // the frame is lost, and nothing may follow it
      throw;
    }
    return size > 0;
  }

  void make_room(GrpcStream& stream) {
    if (stream.unread >= GrpcStream::replies_ahead) return;
    check(nghttp2_session_consume_stream(session_, stream.id, std::exchange(stream.held, 0)));
  }

  void end(const char* reason) {
    std::lock_guard lock(mutex_);
    ended_ = true;
    for (auto& [id, stream] : streams_) {
      try {
        stream->end({UNAVAILABLE, reason});
      } catch (const std::exception&) {
        // There is no memory for the reason.
      }
      // Who has got no status must not take that for the end of the replies.
      stream->items.break_off();
    }
    streams_.clear();
    hang_up();
  }

  // What the library calls. Nothing may be thrown through it, so `check` throws it behind it.

  template <class Work>
  static int carefully(void* self, Work work) {
    try {
      work(*static_cast<GrpcConnection*>(self));
      return 0;
    } catch (...) {
      static_cast<GrpcConnection*>(self)->failure_ = std::current_exception();
      return NGHTTP2_ERR_CALLBACK_FAILURE;
    }
  }

  static GrpcStream* stream_of(nghttp2_session* session, int32_t id) {
    return static_cast<GrpcStream*>(nghttp2_session_get_stream_user_data(session, id));
  }

  static ssize_t read_request(nghttp2_session*, int32_t, uint8_t* out, size_t room, uint32_t* flags,
                              nghttp2_data_source* source, void*) {
    auto& stream = *static_cast<GrpcStream*>(source->ptr);
    size_t size = stream.request.copy(reinterpret_cast<char*>(out), room, stream.sent);
    stream.sent += size;
    if (stream.sent == stream.request.size()) *flags |= NGHTTP2_DATA_FLAG_EOF;
    return ssize_t(size);
  }

  static int on_header(nghttp2_session* session, const nghttp2_frame* frame, const uint8_t* name, size_t name_size,
                       const uint8_t* value, size_t value_size, uint8_t, void* self) {
    GrpcStream* stream = stream_of(session, frame->hd.stream_id);
    std::string_view field(reinterpret_cast<const char*>(name), name_size),
        text(reinterpret_cast<const char*>(value), value_size);
    return carefully(self, [&](GrpcConnection&) {
      if (!stream) return;
      stream->answered = true;
      if (field == ":status" && text != "200" && !text.starts_with('1'))
        stream->end({UNAVAILABLE, "HTTP status " + std::string(text)});
      if (!(frame->hd.flags & NGHTTP2_FLAG_END_STREAM)) return;  // the call may still fail, whatever these headers say
      if (field == "grpc-message") stream->message = percent_decoded(text).value_or(std::string(text));
      if (field == "grpc-status-details-bin") stream->details = text;
      if (field != "grpc-status") return;
      uint32_t code = INTERNAL;
      std::from_chars(text.begin(), text.end(), code);
      stream->status = code;
    });
  }

  static int on_data(nghttp2_session* session, uint8_t, int32_t id, const uint8_t* data, size_t size, void* self) {
    GrpcStream* stream = stream_of(session, id);
    return carefully(self, [&](GrpcConnection& connection) {
      connection.check(nghttp2_session_consume_connection(session, size));
      if (stream) connection.take(*stream, {reinterpret_cast<const char*>(data), size});
    });
  }

  /// Moves bytes to the end of `part` until it has that size. False if there are too few.
  template <class Bytes>
  static bool fill(Bytes& part, size_t size, std::string_view& bytes) {
    size_t more = std::min(size - part.size(), bytes.size());
    part.append(bytes.data(), more);
    bytes.remove_prefix(more);
    return part.size() == size;
  }

  void take(GrpcStream& stream, std::string_view bytes) {
    stream.held += bytes.size();
    while (!stream.ended && fill(stream.prefix, prefix_size, bytes)) {
      if (stream.prefix[0] != 0) return stream.end({INTERNAL, "a reply is compressed, which nobody has asked for"});
      size_t length = length_in(stream.prefix);
      stream.reply.reserve(length);
      if (!fill(stream.reply, length, bytes)) break;
      stream.unread++;
      stream.send(std::exchange(stream.reply, Buffer()));
      stream.prefix.clear();
    }
    make_room(stream);
  }

  /// An executor may answer before it has read the whole request, so the stream may go on after the call.
  static int on_frame(nghttp2_session* session, const nghttp2_frame* frame, void* self) {
    GrpcStream* stream = stream_of(session, frame->hd.stream_id);
    bool last = frame->hd.flags & NGHTTP2_FLAG_END_STREAM &&
                (frame->hd.type == NGHTTP2_DATA || frame->hd.type == NGHTTP2_HEADERS);
    return carefully(self, [&](GrpcConnection&) {
      if (stream && last) stream->end({INTERNAL, "a call has ended without a status"});
    });
  }

  static int on_close(nghttp2_session* session, int32_t id, uint32_t error, void* self) {
    GrpcStream* stream = stream_of(session, id);
    return carefully(self, [&](GrpcConnection& connection) {
      if (!stream) return;
      if (error == NGHTTP2_REFUSED_STREAM)
        stream->refuse("the executor has refused the call");
      else
        stream->end({INTERNAL, nghttp2_http2_strerror(error)});
      connection.streams_.erase(id);
    });
  }

  const int socket_;
  const std::string authority_;
  uint8_t received_[128 << 10];

  std::mutex mutex_;  // guards all that follows
  nghttp2_session* session_ = nullptr;
  std::exception_ptr failure_;  // of what the library has called
  std::string unsent_;
  std::unordered_map<int32_t, std::shared_ptr<GrpcStream>> streams_;
  size_t cancels_ = 0;
  bool ended_ = false;
};

// Connecting.

Async<std::shared_ptr<GrpcConnection>> connect_to(std::string host, std::string port, Patience patience) {
  Receiver<NameLookup> answer = look_up(host, port);
  co_await wait_until_ready(answer, patience);
  std::optional<NameLookup> lookup = co_await answer.next();
  if (lookup->failure != 0) throw std::runtime_error(gai_strerror(lookup->failure));
  const std::string authority = (host.find(':') == host.npos ? host : "[" + host + "]") + ":" + port;
  for (const addrinfo* address = lookup->addresses.get();; address = address->ai_next) {
    try {
      auto connection = std::make_shared<GrpcConnection>(*address, authority);
      co_await connection->connect(*address, patience);
      spawn(GrpcConnection::serve(connection));
      // The coroutine that serves it keeps it too. So its users have a pointer of their own.
      co_return std::shared_ptr<GrpcConnection>(connection.get(), [connection](auto*) { connection->hang_up(); });
    } catch (const std::system_error&) {
      if (!address->ai_next) throw;
    }
  }
}

bool is_open(GrpcConnection& connection) { return connection.is_open(); }

// Calls.

GrpcCall::GrpcCall(std::shared_ptr<GrpcConnection> connection, const std::string& path, std::string_view request)
    : connection_(std::move(connection)), stream_(std::make_shared<GrpcStream>()) {
  Channel<Item> items(SIZE_MAX);  // the executor's room is bounded
  stream_->items = std::move(items.sender);
  stream_->request = with_prefix(request);
  items_ = std::move(items.receiver);
  connection_->begin(stream_, path);
}

GrpcCall& GrpcCall::operator=(GrpcCall other) noexcept {
  std::swap(connection_, other.connection_);
  std::swap(stream_, other.stream_);
  std::swap(items_, other.items_);
  return *this;
}

GrpcCall::~GrpcCall() {
  if (connection_) connection_->cancel(*stream_);
}

Async<std::optional<GrpcCall::Item>> GrpcCall::next() {
  std::optional<Item> item = co_await items_.next();
  if (item && std::holds_alternative<Buffer>(*item)) connection_->reply_taken(*stream_);
  co_return item;
}

bool GrpcCall::refused() const { return stream_->refused; }

}  // namespace engine
