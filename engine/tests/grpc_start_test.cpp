// gRPC's start in a process that is short of descriptors and threads. It happens once, so this is a program of its own.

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
#include "testing/loopback.hpp"

using namespace engine;

#ifdef __SANITIZE_ADDRESS__
constexpr int descriptors_of_sanitizer = 2;  // it looks at an object's type through a pipe
#else
constexpr int descriptors_of_sanitizer = 0;
#endif

// A limit on threads of our own: RLIMIT_NPROC doesn't bind root, and counts the other processes of any other user.

static std::atomic<int> threads = 0, most_threads = 0, refused = 0;

extern "C" [[gnu::visibility("default")]] int pthread_create(pthread_t* thread, const pthread_attr_t* attributes,
                                                             void* (*work)(void*), void* argument) noexcept {
  static auto create = reinterpret_cast<decltype(&pthread_create)>(dlsym(RTLD_NEXT, "pthread_create"));
  using Work = std::function<void*()>;
  if (++threads > most_threads) {
    threads--;
    refused++;
    return EAGAIN;
  }
  auto counted = [](void* work) {
    void* result = (*std::unique_ptr<Work>(static_cast<Work*>(work)))();
    threads--;
    return result;
  };
  return create(thread, attributes, counted, new Work([=] { return work(argument); }));
}

static bool connecting_says(const std::string& address, std::string_view reason) {
  std::string text = failure([&] { block_on(ForeignExecutorClient::connect(address, [] { return false; })); });
  return text.ends_with(reason);
}

TEST(GrpcStart, WithoutRoomItIsAnErrorAndWithTheLeastRoomItWorks) {
  ReservedPort nobody_listens;
  auto nothing = []() -> Async<void> { co_return; };
  block_on(nothing());  // a thread that blocks keeps a descriptor
  int first_free = dup(0);
  close(first_free);

  // The watch over sockets keeps no descriptor without its thread.
  EXPECT_THROW((void)socket_ready(0, POLLIN, {}), std::system_error);
  EXPECT_EQ(close(first_free), -1);

  // The pool comes first. It needs only one thread.
  EXPECT_THROW(block_on(Job<>(nothing()).result()), std::system_error);
  most_threads = 1;
  block_on(Job<>(nothing()).result());

  // This address is refused once gRPC has started, before there is a connection.
  const std::string nowhere = "nowhere";
  constexpr int plenty = 100;
  std::unique_ptr<ResourceLimit> descriptors;
  for (int spare = descriptors_of_sanitizer; spare < plenty; spare++) {
    descriptors.reset();
    descriptors = std::make_unique<ResourceLimit>(RLIMIT_NOFILE, first_free + spare);
    if (!connecting_says(nowhere, " more descriptors: Too many open files")) break;
  }
  for (int spare = 0; spare < plenty; spare++, most_threads++) {
    refused = 0;
    if (!connecting_says(nowhere, " more threads: Resource temporarily unavailable")) break;
  }
  ASSERT_TRUE(connecting_says(nowhere, "is no URI: " + nowhere));
  EXPECT_EQ(refused, 0) << "gRPC has started without some of its threads";

  // From now on a connection needs nothing but its socket.
  std::string address = "http://127.0.0.1:" + std::to_string(nobody_listens.number());
  most_threads = 0;
  if (descriptors_of_sanitizer == 0) {
    ResourceLimit none(RLIMIT_NOFILE, first_free);
    EXPECT_TRUE(connecting_says(address, "Too many open files"));
  }
  EXPECT_TRUE(connecting_says(address, "Connection refused"));
}
