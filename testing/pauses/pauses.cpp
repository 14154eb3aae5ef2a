// Preloaded into a program, this has its threads pause at random around the calls that decide which of them comes
// first. What fails then has counted on an order that nobody ensures. The seed is printed; to try one again:
//
//   PAUSES_SEED=7 ctest --test-dir build/release -R with_pauses

#include <dlfcn.h>
#include <stdio.h>
#include <stdlib.h>
#include <time.h>

#include <atomic>
#include <random>
#include <string>

static uint64_t seed;

/// Also for the programs that this one starts.
__attribute__((constructor)) static void choose_seed() {
  if (!getenv("PAUSES_SEED")) {
    setenv("PAUSES_SEED", std::to_string(std::random_device()()).c_str(), false);
    fprintf(stderr, "PAUSES_SEED=%s\n", getenv("PAUSES_SEED"));
  }
  seed = strtoull(getenv("PAUSES_SEED"), nullptr, 10);
}

static void maybe_pause() {
  static std::atomic<uint64_t> threads = 0;
  thread_local uint64_t thread = ++threads, calls = 0;
  // SplitMix64, which needs no memory.
  uint64_t random = (seed << 40 ^ thread << 32 ^ ++calls) * 0x9e3779b97f4a7c15;
  random = (random ^ random >> 30) * 0xbf58476d1ce4e5b9;
  random = (random ^ random >> 27) * 0x94d049bb133111eb;
  random ^= random >> 31;
  if (random % (calls == 1 ? 2 : 400) != 0) return;  // a new thread often comes late
  timespec time{0, 4'000'000 >> (random >> 32) % 10};
  clock_nanosleep(CLOCK_MONOTONIC, 0, &time, nullptr);  // leaves errno alone
}

/// Takes the place of a function with up to six arguments. Whatever their types are, they come in registers.
#define PAUSE_AROUND(name)                                                                        \
  extern "C" long around_##name(long a, long b, long c, long d, long e, long f) asm(#name);       \
  long around_##name(long a, long b, long c, long d, long e, long f) {                            \
    static const auto real = reinterpret_cast<decltype(&around_##name)>(dlsym(RTLD_NEXT, #name)); \
    maybe_pause();                                                                                \
    long result = real(a, b, c, d, e, f);                                                         \
    maybe_pause();                                                                                \
    return result;                                                                                \
  }

PAUSE_AROUND(pthread_create)
PAUSE_AROUND(pthread_mutex_lock)
PAUSE_AROUND(pthread_mutex_unlock)
PAUSE_AROUND(pthread_cond_signal)
PAUSE_AROUND(pthread_cond_clockwait)
PAUSE_AROUND(sem_post)
PAUSE_AROUND(sem_wait)
PAUSE_AROUND(eventfd_write)
PAUSE_AROUND(ppoll)
PAUSE_AROUND(poll)
PAUSE_AROUND(epoll_wait)
PAUSE_AROUND(connect)
PAUSE_AROUND(recv)
PAUSE_AROUND(send)
PAUSE_AROUND(read)
PAUSE_AROUND(write)
