#pragma once
// A peer that answers with the bytes that a test gives it, and notes the bytes that it gets.

#include <grpcpp/impl/codegen/method_handler.h>
#include <grpcpp/server_builder.h>

#include <condition_variable>
#include <thread>

class ScriptedExecutor : grpc::Service {
 public:
  struct Answer {
    std::vector<std::string> messages = {};
    grpc::StatusCode status = grpc::StatusCode::OK;
    bool stalls = false;  // behind the messages, until the caller gives up
  };
  struct Call {
    std::string request, connection;
  };

  ScriptedExecutor() {
    for (auto& [name, method] : methods_) {
      method.path = "/ForeignExecutor.ForeignExecutor/" + name;
      auto handle = [this, &method = method](auto, auto* context, auto* request, auto* replies) {
        return answer(method, *context, *request, *replies);
      };
      // On the wire, a call with one reply is a stream of one.
      AddMethod(new grpc::internal::RpcServiceMethod(
          method.path.c_str(), grpc::internal::RpcMethod::SERVER_STREAMING,
          new grpc::internal::ServerStreamingHandler<Service, grpc::ByteBuffer, grpc::ByteBuffer>(handle, this)));
    }
    // A host of its own: the engine's pool knows clients by address, and a port may come round again.
    static int servers = 0;
    std::string host = "127.0.1." + std::to_string(++servers);
    int port;
    server_ = grpc::ServerBuilder()
                  .AddListeningPort(host + ":0", grpc::InsecureServerCredentials(), &port)
                  .RegisterService(this)
                  .BuildAndStart();
    url = "http://" + host + ":" + std::to_string(port);
  }
  ~ScriptedExecutor() { server_->Shutdown(std::chrono::system_clock::now()); }

  std::string url;

  /// How calls of the method are answered from now on.
  void on(const std::string& method, Answer answer) {
    std::lock_guard lock(mutex_);
    methods_.at(method).answer = std::move(answer);
  }

  /// The calls of the method so far. Waits a while if they are fewer than `at_least`.
  std::vector<Call> calls(const std::string& method, size_t at_least = 0) {
    std::unique_lock lock(mutex_);
    const auto& calls = methods_.at(method).calls;
    called_.wait_for(lock, std::chrono::seconds(20), [&] { return calls.size() >= at_least; });
    return calls;
  }

 private:
  struct Method {
    std::string path;
    Answer answer = {.messages = {""}};
    std::vector<Call> calls;
  };

  grpc::Status answer(Method& method, grpc::ServerContext& context, const grpc::ByteBuffer& request,
                      grpc::ServerWriter<grpc::ByteBuffer>& replies) {
    grpc::Slice bytes;
    (void)request.DumpToSingleSlice(&bytes);
    std::unique_lock lock(mutex_);
    method.calls.push_back({std::string(bytes.begin(), bytes.end()), context.peer()});
    Answer answer = method.answer;
    called_.notify_all();
    lock.unlock();

    for (const std::string& message : answer.messages) {
      grpc::Slice slice(message);
      replies.Write(grpc::ByteBuffer(&slice, 1));
    }
    while (answer.stalls && !context.IsCancelled()) std::this_thread::sleep_for(std::chrono::milliseconds(10));
    return {answer.status, answer.status == grpc::StatusCode::OK ? "" : "as scripted"};
  }

  std::mutex mutex_;
  std::condition_variable called_;
  std::map<std::string, Method> methods_ = {{"Prepare", {}}, {"Execute", {}}, {"Stop", {}}, {"Heartbeat", {}}};
  std::unique_ptr<grpc::Server> server_;
};
