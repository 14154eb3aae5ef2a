/*
 * Exercises coroutines, their worker threads, channels, barriers, timers and sockets, with special
 * care for races and for the host process around them. block_on runs a coroutine for the calling
 * thread, spawn hands one to the workers, and Jobs lets a test wait for those it has spawned. The
 * first three tests fork children and must stay first, in this order, because they need a process
 * in which no worker thread has started. The tests of races repeat their scenario up to thousands
 * of times, and several show a failure only by hanging or by taking too long.
 */
#include "async/barrier.hpp"
#include "async/channel.hpp"
#include "async/job.hpp"
#include "async/name_lookup.hpp"
#include "async/socket.hpp"

#include <gtest/gtest.h>
#include <poll.h>
#include <sys/socket.h>
#include <sys/time.h>

#include <atomic>
#include <filesystem>
#include <fstream>
#include <set>
#include <thread>

#include "fixtures/child.hpp"
#include "fixtures/resource_limit.hpp"
#include "testing/comes_true.hpp"

using namespace engine;
using namespace std::chrono_literals;
using std::chrono::steady_clock;

namespace {

size_t threads_of_process() {
  size_t count = 0;
  // Linux lists one entry per thread here; the path is never empty, so each counts as one.
  for (auto& entry : std::filesystem::directory_iterator("/proc/self/task")) count += !entry.path().empty();
  return count;
}

/// Waits until a number of jobs have called `done`.
class Jobs {
 public:
  // `wait` returns only after `count` calls of `done`, so a job that ends without its call leaves
  // the test hanging.
  explicit Jobs(int count) : left_(count) {}
  void done() {
    if (--left_ == 0) left_.notify_all();
  }
  void wait() {
    for (int left; (left = left_) > 0;) left_.wait(left);
  }

 private:
  std::atomic<int> left_;
};

}  // namespace

// First, because it needs a process in which nothing has started yet.
TEST(Async, StartsNoThreadBeforeItsFirstUseSoThatTheHostCanFork) {
  size_t before = threads_of_process();  // a sanitizer may have its own
  auto answer = []() -> Async<int> { co_return 42; };
  EXPECT_EQ(block_on(answer()), 42);
  EXPECT_EQ(threads_of_process(), before);
  int status = status_of_child([] {
    Channel<int> channel(1);
    // What the coroutine needs comes in as parameters, which are copied or moved into its frame.
    // Captures would stay in the lambda, which is gone at the end of this statement while the
    // coroutine may still run.
    spawn([](Sender<int> sender) -> Async<void> { co_await sender.send(7); }(std::move(channel.sender)));
    // _exit skips the exit handlers that the child has inherited from the test process.
    _exit(*block_on(channel.receiver.next()));
  });
  EXPECT_EQ(WEXITSTATUS(status), 7);
}

// Second, for the same reason.
TEST(Async, AThreadWithoutRoomForItsFirstMemoryDoesNotEndTheProcess) {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
  GTEST_SKIP() << "the sanitizers need more addresses than any limit leaves";
#endif
  constexpr int threads = 64;
  auto allocate_on_every_thread = [] {
    Jobs jobs(threads);
    for (int i = 0; i < threads; i++)
      spawn([](Jobs& jobs) -> Async<void> {
        void* volatile memory = std::malloc(1);
        std::free(memory);
        std::this_thread::sleep_for(std::chrono::milliseconds(20));  // the next job needs another thread
        jobs.done();
        co_return;
      }(jobs));
    jobs.wait();
  };
  auto look_a_name_up = [] { block_on(look_up("localhost", "1").next()); };
  auto try_within = [](rlim_t mib, auto work) {
    int status = status_of_child([&] {
      size_t pages = 0;
      std::ifstream("/proc/self/statm") >> pages;
      // The first number in statm is the size of the address space in pages, so the child may grow
      // by `mib` from where it stands.
      ResourceLimit addresses(RLIMIT_AS, pages * getpagesize() + (mib << 20));
      try {
        work();
      } catch (const std::exception&) {  // no room for a thread
      }
    });
    EXPECT_EQ(status, 0) << mib << " MiB";
  };
  for (rlim_t mib : {520, 560, 600, 640, 680}) try_within(mib, allocate_on_every_thread);  // the stacks alone take 512
  for (rlim_t mib : {9, 10, 20}) try_within(mib, look_a_name_up);
}

// Third.
TEST(Async, AnAlarmRingsWithoutMemory) {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
  GTEST_SKIP() << "the sanitizers need more addresses than any limit leaves";
#endif
  int status = status_of_child([] {
    block_on(sleep_for(1ms));  // the clock has its thread
    Job<> busy([]() -> Async<void> {
      Job<> sleeper(sleep_for(30ms), start);
      // From here on the process gets no new address space, though what it has stays usable.
      ResourceLimit no_more(RLIMIT_AS, 0);
      std::this_thread::sleep_for(100ms);  // so the sleeper could do with another thread
      co_await sleeper.result();
    }());
    block_on(busy.result());
  });
  EXPECT_EQ(status, 0);
}

TEST(Async, ManyCallsInARowNeedNoStack) {
  static auto one = []() -> Async<int> { co_return 1; };
  auto count = [](int calls) -> Async<int> {
    int sum = 0;
    // Each call ends at once, so a resumption that nested instead of returning would pile up a
    // million times and overflow the stack.
    for (int i = 0; i < calls; i++) sum += co_await one();
    co_return sum;
  };
  EXPECT_EQ(block_on(count(1'000'000)), 1'000'000);
}

/// The threads of a coroutine and of another one to which it hands a number of items, each `apart` from the last.
static std::set<std::thread::id> threads_of_two(int items, std::chrono::microseconds apart) {
  return block_on([](int items, std::chrono::microseconds apart) -> Async<std::set<std::thread::id>> {
    Channel<int> channel(items);
    Channel<std::thread::id> answer(1);
    start([](Receiver<int> items, Sender<std::thread::id> answer) -> Async<void> {
      std::thread::id first;
      while (auto item = co_await items.next())
        if (first == std::thread::id()) first = std::this_thread::get_id();
      co_await answer.send(first);
    }(std::move(channel.receiver), std::move(answer.sender)));
    std::thread::id own = std::this_thread::get_id();
    for (int i = 0; i < items; i++) {
      co_await channel.sender.send(i);
      // Spins instead of sleeping in the runtime, so that this thread stays busy and the reader
      // can run only on another.
      for (auto end = steady_clock::now() + apart; steady_clock::now() < end;) continue;
    }
    channel.sender = {};
    std::optional<std::thread::id> other = co_await answer.receiver.next();
    co_return std::set{own, *other};
  }(items, apart));
}

TEST(Async, OnlyWhoHasWorkForTwoGetsASecondThread) {
  // A thread that has just been started, or is busy elsewhere, may spoil a try.
  EXPECT_TRUE(comes_true([] { return threads_of_two(1, 0us).size() == 1; }));
  EXPECT_TRUE(comes_true([] { return threads_of_two(2, 20ms).size() == 2; }));
}

/// A coroutine that waits until the sender is used.
static Sender<int> who_waits() {
  // The copy that is returned keeps the channel open. The coroutine waits until it is used or
  // dropped.
  Channel<int> channel(1);
  start([](Receiver<int> start) -> Async<void> { co_await start.next(); }(std::move(channel.receiver)));
  return channel.sender;
}

TEST(Async, WhoIsQueuedWaitsForNoBusyThreadWhileOthersSleep) {
  auto work = [](std::atomic<bool>& ran) -> Async<void> {
    spawn([]() -> Async<void> { co_return; }());  // so another thread comes
    co_await who_waits().send(1);
    std::this_thread::sleep_for(1ms);  // it may take who has been woken here, too
    spawn([](std::atomic<bool>& ran) -> Async<void> {
      ran = true;
      co_return;
    }(ran));
    // Blocks this thread without suspending, so only another one can set `ran`.
    EXPECT_TRUE(comes_true([&] { return ran.load(); }));
  };
  std::atomic<bool> ran = false;
  block_on(work(ran));
}

TEST(Async, WhoHasAnotherRunStandsStillForNobodyElse) {
  auto work = []() -> Async<std::thread::id> {
    Job<std::thread::id> stranger([]() -> Async<std::thread::id> { co_return std::this_thread::get_id(); }());
    co_await who_waits().send(1);
    let_it_run();
    co_return co_await stranger.result();
  };
  // block_on runs `work` on this thread. If let_it_run took up the stranger here as well as the
  // one just woken, the ids would be equal.
  for (int round = 0; round < 1000; round++) ASSERT_NE(block_on(work()), std::this_thread::get_id()) << round;
}

TEST(Async, WorkersTakeNoSignals) {
  Channel<bool> answer(1);
  spawn([](Sender<bool> sender) -> Async<void> {
    sigset_t blocked;
    pthread_sigmask(SIG_BLOCK, nullptr, &blocked);
    co_await sender.send(sigismember(&blocked, SIGTERM) && sigismember(&blocked, SIGUSR1));
  }(std::move(answer.sender)));
  EXPECT_TRUE(*block_on(answer.receiver.next()));
}

TEST(Async, AThreadThatBlocksMissesNoSignal) {
  static volatile sig_atomic_t signaled;
  signal(SIGALRM, [](int) { signaled = true; });
  Channel<int> silent(1);
  for (int microseconds = 1; microseconds < 2000; microseconds++) {
    signaled = false;
    itimerval soon{{}, {0, microseconds % 60 + 1}};  // around the moment when it goes to sleep
    setitimer(ITIMER_REAL, &soon, nullptr);
    std::stop_source give_up;
    // When the signal interrupts the wait, the check returns true and `give_up` is stopped. A
    // missed signal would let the 5 s pass with no stop requested.
    block_on(silent.receiver.ready_within(5s, give_up.get_token()), {[] { return signaled != 0; }, give_up});
    ASSERT_TRUE(give_up.stop_requested()) << microseconds;
  }
}

TEST(Async, AWorkerThatBlocksHoldsNobodyUp) {
  std::atomic<bool> ran = false;
  Jobs jobs(1);
  spawn([](std::atomic<bool>& ran, Jobs& jobs) -> Async<void> {
    spawn([](std::atomic<bool>& ran) -> Async<void> {
      ran = true;
      co_return;
    }(ran));  // queued with this worker
    while (!ran) std::this_thread::sleep_for(1ms);
    // Reached only after another thread has taken the inner job from this worker's queue.
    jobs.done();
    co_return;
  }(ran, jobs));
  jobs.wait();
}

TEST(Async, TheProcessEndsWhileWorkersAreBusy) {
  auto run = [] {
    for (int i = 0; i < 100; i++)
      spawn([]() -> Async<void> {
        for (;;) {
          Channel<std::string> channel(2);
          co_await channel.sender.send("text");
          co_await channel.receiver.next();
        }
      }());
    std::this_thread::sleep_for(50ms);
    // Unlike _exit, this destroys static objects while the hundred coroutines are still running.
    exit(0);
  };
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  EXPECT_EXIT(run(), testing::ExitedWithCode(0), "^$");
}

// One that helps the thread that blocks for its result wakes another, has it run, and only then writes what that reads.
TEST(Async, WhoHasAnotherRunDoesNotStandStillUntilItsSocketIsReady) {
  int ends[2];
  ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, ends), 0);
  auto reader = [](int socket, Receiver<int> start, Sender<bool> answer) -> Async<void> {
    co_await start.next();
    bool ready = co_await socket_ready(socket, POLLIN, 5s);
    co_await answer.send(ready);
  };
  auto writer = [](int socket, Receiver<int> start, Sender<int> other) -> Async<void> {
    co_await start.next();
    co_await other.send(1);
    // Runs the reader that has just been woken, but only until that waits for its socket. If this
    // waited for the reader's end, the byte below would come too late and the 5 s would run out.
    let_it_run();
    EXPECT_EQ(write(socket, "", 1), 1);
  };
  Channel<int> to_writer(1), to_reader(1);
  Channel<bool> answer(1);
  start(reader(ends[0], std::move(to_reader.receiver), std::move(answer.sender)));
  start(writer(ends[1], std::move(to_writer.receiver), std::move(to_reader.sender)));
  auto begin = steady_clock::now();
  auto work = [](Sender<int> start, Receiver<bool> answer) -> Async<bool> {
    co_await start.send(1);
    std::optional<bool> ready = co_await answer.next();
    co_return *ready;
  };
  EXPECT_TRUE(block_on(work(std::move(to_writer.sender), std::move(answer.receiver))));
  EXPECT_LT(steady_clock::now() - begin, 4s);
  close(ends[0]);
  close(ends[1]);
}

TEST(SocketWatch, HearsNothingOfAnEarlierSocketWithItsNumber) {
  for (int round = 0; round < 2000; round++) {
    int ends[2];
    ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, ends), 0);
    {
      SocketWatch silent(ends[0], POLLIN);
      ASSERT_FALSE(block_on(silent.ready_within(50us))) << round;
      // The byte arrives while the watch still exists but has stopped waiting. The system gives
      // the next round the same number for its socket, since the lowest free one is used, and the
      // news must not reach that one.
      ASSERT_EQ(write(ends[1], "", 1), 1);
    }
    close(ends[0]);
    close(ends[1]);
  }
}

TEST(Channel, EndsWhenTheLastSenderIsGone) {
  auto [sender, receiver] = Channel<int>(3);
  Sender<int> other = sender;
  int item = 2;
  EXPECT_TRUE(block_on(sender.send(1)));
  EXPECT_EQ(other.try_send(item), Sender<int>::Sent::Yes);
  EXPECT_TRUE(block_on(sender.send(3)));
  EXPECT_EQ(other.try_send(item), Sender<int>::Sent::Full);
  // One of two senders is gone, so the channel stays open: empty, it isn't ready.
  sender = {};
  for (int expected : {1, 2, 3}) EXPECT_EQ(block_on(receiver.next()), expected);
  EXPECT_FALSE(block_on(receiver.ready_within(1ms)));
  other = {};
  // The end counts as ready, so this returns at once and not after an hour.
  EXPECT_TRUE(block_on(receiver.ready_within(1h)));
  EXPECT_EQ(block_on(receiver.next()), std::nullopt);
  EXPECT_EQ(block_on(receiver.next()), std::nullopt);
  EXPECT_THROW(Channel<int>(0), Fault);
}

TEST(Channel, BlockedSendersWakeWhenTheReceiverGoes) {
  auto [sender, receiver] = Channel<std::shared_ptr<int>>(1);
  auto item = std::make_shared<int>();
  Jobs jobs(20);
  for (int i = 0; i < 20; i++)
    spawn([](Sender<std::shared_ptr<int>> sender, std::shared_ptr<int> item, Jobs& jobs) -> Async<void> {
      // The channel holds one item, so one send gets through and the others wait until the
      // receiver goes and `send` gives false.
      for (bool sent = true; sent;) sent = co_await sender.send(item);
      item = {};
      jobs.done();
    }(sender, item, jobs));
  std::this_thread::sleep_for(5ms);
  { auto gone = std::move(receiver); }
  jobs.wait();
  EXPECT_EQ(sender.try_send(item), (Sender<std::shared_ptr<int>>::Sent::Closed));
  while (item.use_count() > 1) std::this_thread::sleep_for(1ms);  // nothing is left behind
}

// Senders, receivers and time-outs in all orders: every item arrives once.
TEST(Channel, LosesNothing) {
  constexpr int pairs = 40, senders = 3, items = 3000;
  Jobs jobs(pairs);
  std::atomic<uint64_t> sum = 0;
  for (int pair = 0; pair < pairs; pair++) {
    // This sender goes at the end of each pass, so the channel ends once its three copies are
    // gone.
    auto [sender, receiver] = Channel<uint64_t>(1 + pair % 7);
    for (int i = 0; i < senders; i++)
      spawn([](Sender<uint64_t> sender, int pair) -> Async<void> {
        for (uint64_t item = 1; item <= items; item++) {
          // Now and then a sender pauses for longer than the receiver's 10 us, so time-outs fall
          // right around arrivals.
          if (item % (100 + pair) == 0) co_await sleep_for(20us);
          co_await sender.send(item);
        }
      }(sender, pair));
    spawn([](Receiver<uint64_t> receiver, std::atomic<uint64_t>& sum, Jobs& jobs) -> Async<void> {
      for (;;) {
        for (bool ready = false; !ready;) ready = co_await receiver.ready_within(10us);
        auto item = co_await receiver.next();
        if (!item) break;
        sum += *item;
      }
      jobs.done();
    }(std::move(receiver), sum, jobs));
  }
  jobs.wait();
  // For 40 pairs of 3 senders that is 120 * 3000 * 3001 / 2 = 540,180,000; a lost or doubled item
  // changes it.
  EXPECT_EQ(sum, uint64_t(pairs) * senders * items * (items + 1) / 2);
}

// Two barriers in turn: a member joins the next round before it leaves the last one.
TEST(Barrier, LetsNobodyGoBeforeTheLast) {
  constexpr int members = 8, rounds = 3000;
  Barrier barriers[2];
  std::atomic<int> shares = 0;
  Jobs jobs(members);
  std::vector<Barrier::Guard> guards;
  // All join before any starts, or the first could leave a barrier that seems complete.
  for (int i = 0; i < members; i++) guards.push_back(barriers[0].attach());
  EXPECT_EQ(guards[0].position, 0u);
  EXPECT_EQ(guards[1].position, 1u);
  for (auto& first : guards)
    spawn([](Barrier* barriers, Barrier::Guard first, std::atomic<int>& shares, Jobs& jobs) -> Async<void> {
      std::optional<Barrier::Guard> guard(std::move(first)), next;
      for (int round = 1; round <= rounds; round++) {
        shares++;
        // This member is counted in the next round before it lets go of this one, so nobody can
        // pass that barrier without it.
        if (round < rounds) next.emplace(barriers[round % 2].attach());
        co_await guard->detach_and_wait();
        // Not equal, since a faster member may have added its share for the next round already.
        EXPECT_GE(shares, members * round);
        if (round < rounds) guard.emplace(std::move(*next));
      }
      jobs.done();
    }(barriers, std::move(first), shares, jobs));
  jobs.wait();
}

TEST(Barrier, AMemberThatFailsPoisonsIt) {
  for (int round = 0; round < 3000; round++) {
    Barrier barrier;
    std::vector<Barrier::Guard> guards;
    constexpr int members = 8;
    for (int i = 0; i < members; i++) guards.push_back(barrier.attach());
    std::atomic<int> poisoned = 0;
    Jobs jobs(members);
    for (int i = 0; i < members; i++)
      spawn([](Barrier::Guard guard, bool fails, std::atomic<int>& poisoned, Jobs& jobs) -> Async<void> {
        try {
          if (fails) {
            // The throw destroys the guard without detach_and_wait, which is what poisons the
            // barrier.
            Barrier::Guard dropped = std::move(guard);
            throw 1;
          }
          co_await guard.detach_and_wait();
        } catch (const Error& error) {
          EXPECT_EQ(error.detail(), "Barrier was poisoned");
          poisoned++;
        } catch (int) {
        }
        jobs.done();
      }(std::move(guards[i]), i == round % (members + 1), poisoned, jobs));
    jobs.wait();
    // Every ninth round has no failing member, since `i` never gets to 8, and then nobody may be
    // poisoned.
    bool failed = round % (members + 1) < members;
    ASSERT_EQ(poisoned, failed ? members - 1 : 0);
    if (failed) {
      EXPECT_THROW(barrier.attach(), Error);
    }
  }
}
