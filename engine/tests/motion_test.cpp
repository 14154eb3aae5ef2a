// The motion and its client against a scripted peer: the bytes on the wire, and what a sound executor never sends.

#include "plan/motion.hpp"

#include <gtest/gtest.h>
#include <sys/socket.h>

#include <list>

#include "column/column_io.hpp"
#include "fixtures/failure.hpp"
#include "fixtures/rows.hpp"
#include "fixtures/scripted_executor.hpp"
#include "foreign_executor/connection_pool.hpp"
#include "plan/aggregate/hashagg.hpp"
#include "plan/append.hpp"
#include "plan/remotescan.hpp"
#include "testing/loopback.hpp"

using namespace engine;
using namespace std::literals;
using enum ColumnType;
using Clock = std::chrono::steady_clock;
using Answer = ScriptedExecutor::Answer;
using Texts = std::vector<std::string>;

namespace {

const int log_motions =
    setenv("ENGINE_LOG", "error,engine::plan::motion::motion=debug", 1) + setenv("ENGINE_LOG_STYLE", "never", 1);

// The protocol's bytes, made by hand.

std::string bytes_field(char number, const std::string& bytes) {
  std::string field(1, char(number << 3 | 2));
  size_t length = bytes.size();
  for (; length >= 0x80; length >>= 7) field += char(length | 0x80);
  return field + char(length) + bytes;
}
std::string success(const std::string& body) { return bytes_field(3, body); }
std::string failed(const std::string& body) { return "\x08\x01" + success(body); }
std::string eight_bytes(char low) { return low + std::string(7, '\0'); }
std::string text_output(char tag, const std::string& text) {
  return tag + std::string(7, '\0') + char(text.size()) + text;
}
std::string block_output(const DataBlock& block, char number = 0) {
  Buffer bytes;
  MemorySink sink(bytes);
  block.generic_write(sink);
  return '\0' + eight_bytes(number) + std::string(bytes.as<char>(), bytes.size());
}

const std::string one = success(block_output(int4_block({1}))), two = success(block_output(int4_block({2})));
const std::string error_output = text_output(1, R"({"Panic":{"message":"no"}})"), fault_output = text_output(2, "abc");

Task scan_task() {
  RemoteScan scan;
  scan.database_url = "mysql://user:secret@node:3306//";
  return task_of(scan, {INT4});
}

/// An append over a further motion over a partial aggregation.
Task partial_task() {
  Motion motion;
  motion.task = std::make_shared<Task>(task_of(PartialHashAggregation(AggState()), {INT4}));
  return task_of(Append(), {INT4}, task_of(motion, {INT4}));
}

/// A task with a motion, driven by hand.
struct Query {
  std::shared_ptr<Session> session;
  std::shared_ptr<const Task> shipped;
  TaskCommands commands;

  explicit Query(const std::string& url, PlanConfig config = {}, std::optional<ExprList> target_list = {},
                 Task task = scan_task(),
                 std::shared_ptr<Session> session = SessionManger::get_instance().create_session())
      : session(std::move(session)) {
    Motion motion;
    motion.target_url = url;
    motion.target_list = std::move(target_list);
    motion.task = shipped = std::make_shared<Task>(std::move(task));
    commands = Task::launch(std::make_shared<Task>(task_of(motion, {INT4})), std::make_shared<PlanConfig>(config),
                            this->session);
  }

  Input start(ParamList params = {}, std::optional<uint64_t> row_limit = {}) {
    Channel<TaskOutput> output(10);
    block_on(
        Task::exec(commands, TaskArg(std::move(output.sender), {params, std::make_shared<ParamList>()}, row_limit)));
    return std::move(output.receiver);
  }
  std::string stop() {
    return failure([&] { block_on(Task::async_stop(commands)); });
  }
};

/// All that a run sends: the first row of each block, its errors, and the messages of its faults.
Texts outputs(Input input) {
  Texts texts;
  while (auto item = block_on(input.next())) {
    if (auto* data = std::get_if<DATABLOCK>(&*item)) {
      texts.push_back((data->number ? "#" + std::to_string(data->number) + " " : "") +
                      row_text(rows_of({data->block}).at(0)));
    } else if (auto* error = std::get_if<ERR>(&*item)) {
      texts.push_back(error->error.what());
    } else {
      const std::string& text = std::get<PANIC>(*item).text;
      size_t message = text.find('\n') + 1;
      texts.push_back("fault: " + text.substr(message, text.find(", backtrace") - message));
    }
  }
  return texts;
}

/// For peers made by hand: an answer before the call has come would be a fault of its own.
void read_until(int connection, const std::string& text) {
  std::string received;
  for (char byte; !received.ends_with(text) && read(connection, &byte, 1) == 1;) received += byte;
}

/// A peer that answers with frames made by hand: on each connection the calls that end so, and then it hangs up.
class FramePeer {
 public:
  struct Exchange {
    std::string end_of_call, answer;
  };

  FramePeer(const ReservedPort& port, std::vector<std::vector<Exchange>> connections)
      : listener_(port.listen()), thread_([this, connections] {
          for (const auto& exchanges : connections) {
            int connection = accept(listener_, nullptr, nullptr);
            for (const auto& [end_of_call, answer] : exchanges) {
              read_until(connection, end_of_call);
              (void)!write(connection, answer.data(), answer.size());
            }
            shutdown(connection, SHUT_WR);
            for (char byte; read(connection, &byte, 1) == 1;) continue;  // or the client might see a reset instead
            close(connection);
          }
        }) {}
  ~FramePeer() {
    shutdown(listener_, SHUT_RDWR);  // it may still wait for a call
    thread_.join();
    close(listener_);
  }

 private:
  int listener_;
  std::thread thread_;
};

std::string frame(char type, char flags, char stream, const std::string& payload) {
  return "\0\0"s + char(payload.size()) + type + flags + "\0\0\0"s + stream + payload;
}
const std::string settings = frame(4, 0, 0, ""), status_ok = "\0\x0bgrpc-status\x01"s + "0";
std::string headers(char stream, const std::string& more = "") { return frame(1, 4, stream, "\x88" + more); }
std::string data(char stream, const std::string& message) {
  return frame(0, 0, stream, "\0\0\0\0"s + char(message.size()) + message);
}
std::string whole_answer(char stream, const std::string& message) {
  return headers(stream) + data(stream, message) + frame(1, 5, stream, status_ok);
}
std::string refusal(char stream) { return frame(3, 0, stream, "\0\0\0\x07"s); }
/// Refuses all streams after this one.
std::string farewell(char last_stream) { return frame(7, 0, 0, "\0\0\0"s + last_stream + "\0\0\0\0"s); }

struct MotionTest : testing::Test {
  ScriptedExecutor peer;

  MotionTest() {
    peer.on("Prepare", {{success(eight_bytes(42))}});
    peer.on("Execute", {{one, two}});
  }
};

}  // namespace

TEST_F(MotionTest, ShipsThePlanOnceAndTheParametersWithEveryRun) {
  testing::internal::CaptureStderr();
  Query query(peer.url);
  EXPECT_EQ(outputs(query.start()), (Texts{"1", "2"}));
  EXPECT_EQ(outputs(query.start({std::nullopt, Constant(Value{INT4, 5}, INT4)}, 15)), (Texts{"1", "2"}));
  EXPECT_EQ(outputs(query.start({}, 0)), (Texts{"1", "2"}));
  EXPECT_EQ(query.stop(), "none");
  std::string log = testing::internal::GetCapturedStderr();

  ASSERT_EQ(peer.calls("Prepare").size(), 1u);
  EXPECT_EQ(peer.calls("Prepare")[0].request, bytes_field(1, wire::write(query.shipped)) +
                                                  bytes_field(2, wire::write(PlanConfig())) +
                                                  bytes_field(3, query.session->id));
  const std::string id = "\x08\x2a", no_params = bytes_field(2, R"({"exec_params":[],"extern_params":[]})");
  auto runs = peer.calls("Execute");
  ASSERT_EQ(runs.size(), 3u);
  EXPECT_EQ(runs[0].request, id + no_params + "\x18" + std::string(9, '\xff') + "\x01");
  EXPECT_EQ(
      runs[1].request,
      id + bytes_field(2, R"({"exec_params":[null,{"VALUE":{"val":{"INT4":5},"typ":"INT4"}}],"extern_params":[]})") +
          "\x18\x0f");
  EXPECT_EQ(runs[2].request, id + no_params);
  EXPECT_EQ(peer.calls("Stop", 1).at(0).request, id);

  EXPECT_NE(log.find("Plan serialized: {"), log.npos) << log;
  EXPECT_EQ(log.find("secret"), log.npos) << log;
}

TEST_F(MotionTest, NothingThatGoesWrongPassesForTheEndOfTheRows) {
  using enum grpc::StatusCode;
  const std::string from = " from the remote executor at " + peer.url + ": ";
  const std::string undecodable = "fault: status Internal" + from + "a reply cannot be decoded";
  const std::string unreachable = "fault: internal error: entered unreachable code";
  const std::string too_short = "failed to fill whole buffer";
  struct Case {
    const char* method;
    Answer answer;
    Texts expected;
  };
  const Case cases[] = {
      {"Execute", {}, {}},
      {"Execute", {{"\x10\x01" + one, "\x08\x02" + two}}, {"1", "2"}},  // an unknown field, an unknown kind
      {"Execute", {{one, two, failed(error_output), one}}, {"1", "2", "Panic message :no"}},
      {"Execute", {{failed(fault_output)}}, {"Panic message :abc"}},
      {"Execute", {{one}, ABORTED}, {"1", "fault: status Aborted" + from + "as scripted"}},
      {"Execute", {{one, two.substr(0, 20), two}}, {"1", undecodable}},
      {"Execute", {{one, bytes_field(1, "\x01") + two}}, {"1", undecodable}},
      {"Execute", {{one, "\x18\x01"}}, {"1", undecodable}},
      {"Execute", {{one, two + '\0'}}, {"1", undecodable}},
      {"Execute", {{success("\0\0\0"s)}}, {"Internal error " + too_short + " "}},
      {"Execute", {{success(error_output)}}, {unreachable}},
      {"Execute", {{failed(block_output(int4_block({1})))}}, {unreachable}},
      {"Execute", {{failed("\x02\0"s)}}, {"fault: InternalErr { detail: \"" + too_short + "\""}},
      {"Prepare", {{failed(fault_output)}}, {"Panic message :abc"}},
      {"Prepare", {{success("1234567")}}, {"fault: the id of a remote task has 7 bytes instead of 8"}},
      {"Prepare", {{success(eight_bytes(1))}, INTERNAL}, {"fault: status Internal" + from + "as scripted"}},
      {"Prepare", {}, {"fault: status Internal" + from + "a call has ended without a reply"}},
  };
  testing::internal::CaptureStderr();
  for (const Case& c : cases) {
    size_t stops = peer.calls("Stop").size();
    peer.on(c.method, c.answer);
    Query query(peer.url);
    EXPECT_EQ(outputs(query.start()), c.expected) << "case " << &c - cases;
    EXPECT_EQ(query.stop(), "none");
    size_t expected = stops + (c.method == "Execute"s);
    EXPECT_EQ(peer.calls("Stop", expected).size(), expected) << "case " << &c - cases;
  }
  for (std::string url : {"", "127.0.0.1:1", "http://", "http://a b:1", "https://127.0.0.1:1"})
    EXPECT_EQ(outputs(Query(url).start()), Texts{"fault: the address of a remote executor is no URI: " + url});
  testing::internal::GetCapturedStderr();
}

TEST_F(MotionTest, DecimalsAreCheckedAndBroughtIntoTheNormalForm) {
  const std::string malformed = "a remote executor has sent a malformed decimal";
  const std::string minus_a_half = "ffff ffff 8813";  // its sign and its weight would be no digits
  auto arrives = [&](ColumnType type, const std::string& hex, char number, Task task = partial_task()) {
    Column column = from_hex(type, {"ff", minus_a_half, "null", hex}).slice(1, 3);
    peer.on("Execute", {{success(block_output(DataBlock::from_columns({column}), number))}});
    Query query(peer.url, {}, ExprList{var(1, DECIMAL)}, std::move(task));
    std::string text,
        error = failure([&] { text = block_of(block_on(query.start().next()).value()).block.column(0).debug_text(); });
    return text.empty() ? error : text;
  };
  auto as = [&](const std::string& hex) { return from_hex(DECIMAL, {minus_a_half, "null", hex}).debug_text(); };
  const std::pair<std::string, std::string> cases[] = {
      {"0100 0100 0f27 0000 0100", as("0100 0100 0f27 0000 0100")},
      {"0100 0100 0500 0000", as("0100 0100 0500")},
      {"ffff 0100 0000 0500", as("ffff 0000 0500")},
      {"ffff 0000", as("0000 0000")},
      {"0000 0300", as("0000 0000")},
      {"0200 0300", as("0200 0000")},
      {"0100 0080 0000 0100", "decimal out of range"},
      {"0100 0000 fbff", malformed},
      {"0100 0000 0100 1027 0100", malformed},
      {"0900 0000 0500", malformed},
      {"0080 0000 0100", malformed},
      {"0000 0000 0100", malformed},
      {"0200 0000 0100", malformed},
      {"0700 0000", malformed},
      {"0100", malformed},
      {"0100 0000 0100 01", malformed},
  };
  testing::internal::CaptureStderr();
  for (const auto& [hex, expected] : cases)
    for (char number : {0, 1}) EXPECT_EQ(arrives(DECIMAL, hex, number), expected) << hex;
  // A value without bytes is a partial state, and nothing else.
  EXPECT_EQ(arrives(DECIMAL, "", 0), as(""));
  EXPECT_EQ(arrives(DECIMAL, "", 1), malformed);
  EXPECT_EQ(arrives(DECIMAL, "", 0, scan_task()), malformed);
  EXPECT_EQ(arrives(BINARY, "0900 0000 0500", 1, scan_task()), "a remote executor has sent a stray numbered block");
  EXPECT_NE(arrives(BINARY, "0900 0000 0500", 0).find("Got unexpected value:BINARY"), std::string::npos);
  testing::internal::GetCapturedStderr();
}

TEST_F(MotionTest, APeerThatIsNoExecutorIsAnErrorWithItsReason) {
  ReservedPort port;
  const std::string url = "http://127.0.0.1:" + std::to_string(port.number());
  const std::string from = " from the remote executor at " + url + ": ";
  EXPECT_EQ(outputs(Query(url).start()),
            Texts{"fault: status Unknown" + from + "Service was not ready: connect: Connection refused"});

  int listener = port.listen();
  for (auto [answer, reason] :
       {std::pair("", "recv: Connection reset by peer"),
        std::pair("HTTP/1.1 400 Bad Request", "the executor has ended the connection, or doesn't speak HTTP/2")}) {
    std::jthread peer([&] {
      int connection = accept(listener, nullptr, nullptr);
      read_until(connection, "RemoteScan");
      (void)!write(connection, answer, std::strlen(answer));
      close(connection);
    });
    EXPECT_EQ(outputs(Query(url).start()), Texts{"fault: status Unavailable" + from + reason});
  }
  close(listener);
}

TEST_F(MotionTest, ACallThatTheExecutorHasRefusedIsMadeAgain) {
  ReservedPort port;
  const std::string request = "\0\0\0\0\x02\x08\x01"s;
  FramePeer peer(port, {{{request, settings + farewell(0)}}, {{request, settings + whole_answer(1, "")}}});
  auto client = block_on(ForeignExecutorClient::connect("http://127.0.0.1:" + std::to_string(port.number()), {}));
  EXPECT_EQ(failure([&] { block_on(client.stop(1, {})); }), "none");
}

TEST_F(MotionTest, OnlyARunThatTheExecutorHasRefusedIsStartedAgain) {
  ReservedPort port;
  const std::string url = "http://127.0.0.1:" + std::to_string(port.number());
  const std::string unavailable = "fault: status Unavailable from the remote executor at " + url + ": ";
  const std::string refused = unavailable + "the executor has refused the call";
  struct Case {
    std::string first, second;  // the answers to the run, which is stream 3 and then, on a new connection, stream 1
    Texts expected;
  };
  const Case cases[] = {
      {farewell(1), whole_answer(1, one), {"1"}},
      {refusal(3), whole_answer(1, one), {"1"}},
      {farewell(1), farewell(0), {refused}},
      {farewell(1), "", {}},  // silence, until a cancel
      {headers(3) + data(3, one) + refusal(3), whole_answer(1, one), {"1", refused}},
      {headers(3, status_ok) + data(3, one), whole_answer(1, one), {"1", unavailable + "the executor has hung up"}},
  };
  for (const Case& c : cases) {
    auto session = std::make_shared<Session>("unlisted");  // so that no heartbeat comes between
    const std::string run = "\x18" + std::string(9, '\xff') + "\x01";
    FramePeer peer(port, {{{session->id, settings + whole_answer(1, success(eight_bytes(42)))}, {run, c.first}},
                          {{c.second.empty() ? "no such call" : run, settings + c.second}}});
    Query query(url, {}, {}, scan_task(), session);
    Input input = query.start();
    if (c.second.empty()) {
      EXPECT_FALSE(block_on(input.ready_within(500ms)));
      session->cancel();
    }
    EXPECT_EQ(outputs(std::move(input)), c.expected) << "case " << &c - cases;
  }
}

TEST_F(MotionTest, AStreamThatLastsHoldsUpNoOther) {
  ScriptedExecutor strict(1);
  strict.on("Prepare", {{success(eight_bytes(42))}});
  strict.on("Execute", {.messages = {one}, .stalls = true});
  Query first(strict.url), second(strict.url);
  Input unfinished = first.start();
  ASSERT_TRUE(block_on(unfinished.next()));
  first.session->remove_remote_task(strict.url, 42);
  strict.on("Execute", {{one, two}});
  EXPECT_EQ(outputs(second.start()), (Texts{"1", "2"}));
}

TEST_F(MotionTest, NoConnectionSeesHundredsOfCancels) {
  // Some servers would end it, and a long run might share it.
  peer.on("Execute", {.messages = {one}, .stalls = true});
  ForeignExecutorClient client = block_on(ForeignExecutorClient::connect(peer.url, {}));
  for (int i = 0; i < 300; i++) ASSERT_TRUE(block_on(block_on(client.execute(42, "", 1, {})).next()));
  std::map<std::string, int> cancels;
  for (const auto& call : peer.calls("Execute")) cancels[call.connection]++;
  for (const auto& [connection, times] : cancels) EXPECT_LT(times, 200);
}

TEST_F(MotionTest, TheTargetListShapesOnlyBlocksWithoutANumber) {
  DataBlock pair = blocks_of({INT4, BINARY}, rows_from({INT4, BINARY}, {"1|a"}))[0];
  peer.on("Execute", {{success(block_output(pair)), success(block_output(pair, 7))}});
  Query query(peer.url, {}, ExprList{var(2, BINARY), literal(INT8, "9"), var(1, INT4)}, partial_task());
  EXPECT_EQ(outputs(query.start()), (Texts{"a|9|1", "#7 1|a"}));
}

TEST_F(MotionTest, ASilentExecutorHoldsUpNeitherACancelNorARescan) {
  for (const char* method : {"Execute", "Prepare"}) {
    peer.on(method, {.stalls = true});
    Query query(peer.url);
    Input input = query.start();
    EXPECT_FALSE(block_on(input.ready_within(1200ms))) << method;
    query.session->cancel();
    EXPECT_EQ(outputs(std::move(input)), Texts{}) << method;
  }

  // Only a few start at once. The last one waits for its turn.
  std::list<Query> queries;
  std::list<Input> inputs;
  while (inputs.size() < 8) inputs.push_back(queries.emplace_back(peer.url).start());
  for (; !inputs.empty(); inputs.pop_back(), queries.pop_back()) {
    queries.back().session->cancel();
    EXPECT_EQ(outputs(std::move(inputs.back())), Texts{});
  }

  peer.on("Prepare", {{success(eight_bytes(42))}});
  peer.on("Execute", {.messages = {one}, .stalls = true});
  Query query(peer.url);
  // A motion that noticed its reader's leaving only when it looks for a cancel would take a second for every rescan.
  // One quick rescan shows that it doesn't, however slow a busy machine makes the others.
  bool quick = false;
  for (int tries = 0; tries < 30 && !quick; tries++) {
    auto start = Clock::now();
    for (int run = 0; run < 2; run++) ASSERT_TRUE(block_on(query.start().next()));
    quick = Clock::now() - start < 1s;
  }
  EXPECT_TRUE(quick);
}

TEST_F(MotionTest, TheReplyToAStopIsReadOnlyForItsCounters) {
  const std::string counters =
      R"({"3":{"first_tuple":{"secs":0,"nanos":5},"counter":{"secs":1,"nanos":0},"ntuples":77,"nloops":2}})";
  struct Case {
    bool instrument;
    std::string reply, failure;
    uint64_t ntuples;
  };
  const Case cases[] = {
      {true, success(counters), "none", 77},
      {false, success(counters), "none", 0},
      {false, failed(error_output), "none", 0},
      {true, failed(error_output), "expected value at line 1 column 1", 0},
  };
  for (const Case& c : cases) {
    peer.on("Stop", {{c.reply}});
    Query query(peer.url, {.instrument = c.instrument});
    outputs(query.start());
    EXPECT_EQ(query.stop(), c.failure);
    EXPECT_EQ(query.session->get_instrument(3).value_or(Instrumentation()).ntuples, c.ntuples);
  }
}

TEST_F(MotionTest, HeartbeatsNameWhatLiveSessionsHoldWhateverFails) {
  // Heartbeats may be on their way while the test changes something: on a busy machine, several.
  auto come_to_name = [&](const std::multiset<uint64_t>& expected) {
    for (size_t next = peer.calls("Heartbeat").size(), end = next + 20; next < end; next++) {
      std::string json = peer.calls("Heartbeat", next + 1).at(next).request.substr(2);
      auto ids = wire::read<std::vector<uint64_t>>(json);
      EXPECT_EQ(json, wire::write(ids));
      if (std::multiset(ids.begin(), ids.end()) == expected) return true;
    }
    return false;
  };
  peer.on("Heartbeat", {.status = grpc::StatusCode::UNAVAILABLE});
  testing::internal::CaptureStderr();
  auto other = SessionManger::get_instance().create_session();
  for (uint64_t id : {7, 12}) other->add_remote_task(peer.url, id);
  other->cancel();
  Query query(peer.url), duplicate(peer.url);
  outputs(query.start());
  duplicate.session->add_remote_task(peer.url, 42);
  EXPECT_EQ(outputs(duplicate.start()), Texts{"fault: Got duplicate taskid, maybe the remote executor service reboot"});
  EXPECT_TRUE(come_to_name({7, 12, 42, 42}));

  query.stop();
  other.reset();
  EXPECT_TRUE(come_to_name({42}));

  duplicate.session->remove_remote_task(peer.url, 42);
  std::this_thread::sleep_for(1200ms);  // for a round in which there is nothing to name
  duplicate.session->add_remote_task(peer.url, 43);
  EXPECT_TRUE(come_to_name({43}));
  for (const auto& heartbeat : peer.calls("Heartbeat")) EXPECT_NE(heartbeat.request.substr(2), "[]");
  std::string log = testing::internal::GetCapturedStderr();
  EXPECT_NE(log.find("Failed to send heartbeat to " + peer.url + ": status Unavailable"), log.npos) << log;
}

TEST_F(MotionTest, EachClientIsAConnectionAndTheLastOneBackGoesOutFirst) {
  auto connection_of = [&](ForeignExecutorClient& client) {
    block_on(client.stop(1, {}));
    return peer.calls("Stop").back().connection;
  };
  ForeignExecutorClient a = block_on(get_connection(peer.url, {})), b = block_on(get_connection(peer.url, {}));
  Texts connections = {connection_of(b), connection_of(a)};
  EXPECT_NE(connections[0], connections[1]);
  put_connection(peer.url, std::move(a));
  put_connection(peer.url, std::move(b));
  for (const std::string& expected : connections) {
    ForeignExecutorClient client = get_cached_connection(peer.url).value();
    EXPECT_EQ(connection_of(client), expected);
  }
  EXPECT_FALSE(get_cached_connection(peer.url));

  // The first stream stays open, because nobody reads it, while the second runs.
  peer.on("Execute", {Texts(100, one)});
  Query first(peer.url), second(peer.url);
  Input unread = first.start();
  ASSERT_TRUE(block_on(unread.ready_within(20s)));
  first.session->remove_remote_task(peer.url, 42);
  EXPECT_EQ(outputs(second.start()), Texts(100, "1"));
  EXPECT_EQ(outputs(std::move(unread)), Texts(100, "1"));
  second.session->remove_remote_task(peer.url, 42);
  // Heartbeats take clients too. Only one of them can have made the second run take another connection.
  auto runs = peer.calls("Execute");
  EXPECT_TRUE(runs.at(0).connection == runs.at(1).connection || !peer.calls("Heartbeat", 1).empty());
}
