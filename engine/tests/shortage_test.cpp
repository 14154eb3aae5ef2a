// The engine's start in a process that is short of descriptors and threads. It happens once, so this is a program of
// its own.

#include <dlfcn.h>
#include <gtest/gtest.h>
#include <poll.h>
#include <unistd.h>

#include <atomic>

#include "async/job.hpp"
#include "async/socket.hpp"
#include "fixtures/failure.hpp"
#include "fixtures/resource_limit.hpp"
#include "foreign_executor/client.hpp"
#include "session.hpp"
#include "testing/comes_true.hpp"
#include "testing/loopback.hpp"

using namespace engine;
using namespace std::chrono_literals;

// A limit on threads of our own: RLIMIT_NPROC doesn't bind root, and counts the other processes of any other user.

static std::atomic<int> threads = 0, most_threads = 0, refused = 0;
static std::chrono::milliseconds refusal_takes(0);

extern "C" [[gnu::visibility("default")]] int pthread_create(pthread_t* thread, const pthread_attr_t* attributes,
                                                             void* (*work)(void*), void* argument) noexcept {
  static auto create = reinterpret_cast<decltype(&pthread_create)>(dlsym(RTLD_NEXT, "pthread_create"));
  using Work = std::function<void*()>;
  if (++threads > most_threads) {
    threads--;
    refused++;
    std::this_thread::sleep_for(refusal_takes);
    return EAGAIN;
  }
  auto counted = [](void* work) {
    void* result = (*std::unique_ptr<Work>(static_cast<Work*>(work)))();
    threads--;
    return result;
  };
  return create(thread, attributes, counted, new Work([=] { return work(argument); }));
}

TEST(Shortage, IsAnErrorAndTheNextTryFindsNothingBroken) {
  auto nothing = []() -> Async<void> { co_return; };
  block_on(nothing());  // a thread that blocks keeps a descriptor
  int first_free = dup(0);
  close(first_free);

  // The watch over sockets keeps no descriptor without its thread.
  EXPECT_THROW(SocketWatch(0, POLLIN), std::system_error);
  EXPECT_EQ(close(first_free), -1);

  // Nothing begins that could wait but not be woken: destructors wake coroutines, and have no way to fail.
  {
    Channel<int> channel(1);
    auto wait = [](Receiver<int> items) -> Async<void> { co_await items.next(); };
    EXPECT_THROW(start(wait(std::move(channel.receiver))), std::system_error);
  }

  // The pool needs only one thread.
  EXPECT_THROW(block_on(Job<>(nothing()).result()), std::system_error);
  most_threads = 1;
  block_on(Job<>(nothing()).result());

  // Heartbeats leave it to others, although they can't wait for their time without another one.
  SessionManger::start_heartbeats();
  static std::atomic<bool> done = false;
  spawn([]() -> Async<void> {
    done = true;
    co_return;
  }());
  EXPECT_TRUE(comes_true([] { return done.load(); }));

  // To connect takes a socket, and the two threads that watch it and its time.
  ReservedPort nobody_listens;
  std::string address = "http://127.0.0.1:" + std::to_string(nobody_listens.number());
  auto connecting = [&] { return failure([&] { block_on(ForeignExecutorClient::connect(address, {})); }); };
  most_threads = 10;
#ifndef __SANITIZE_ADDRESS__  // it looks at an object's type through a pipe
  {
    ResourceLimit none(RLIMIT_NOFILE, first_free);
    EXPECT_TRUE(connecting().ends_with("Service was not ready: socket: Too many open files"));
  }
#endif
  EXPECT_TRUE(connecting().ends_with("Service was not ready: connect: Connection refused"));

  // What wakes up while another thread fails to start doesn't wait for that one.
  most_threads = refused = 0;
  refusal_takes = 30ms;
  auto busy = []() -> Async<void> {
    std::this_thread::sleep_for(5ms);
    co_return;
  };
  Job<> sleeper(sleep_for(15ms));
  std::vector<std::unique_ptr<Job<>>> others;
  while (refused == 0) others.push_back(std::make_unique<Job<>>(busy()));
  EXPECT_TRUE(block_on(sleeper.ready_within(10s)));
}
