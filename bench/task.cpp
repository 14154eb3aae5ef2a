// The asynchronous ground beside Boost.Asio, which does the same jobs on as many threads.

#include <jemalloc/jemalloc.h>

#include <unistd.h>

#include <boost/asio.hpp>
#include <boost/asio/experimental/concurrent_channel.hpp>
#include <latch>
#include <thread>

#include "bench.hpp"
#include "plan/node.hpp"

using namespace engine;
namespace asio = boost::asio;

namespace {

/// An item of the size of a block in a channel.
struct Item {
  // `memory` stays null in these benchmarks: it adds to the size of an item, but copying one
  // touches no reference count.
  uint64_t number = 0;
  std::shared_ptr<int> memory;
};

/// The rival's pool and channel.
asio::thread_pool& pool = *new asio::thread_pool(64);
template <class T>
using AsioChannel = asio::experimental::concurrent_channel<void(boost::system::error_code, T)>;
template <class T>
std::shared_ptr<AsioChannel<T>> asio_channel(size_t capacity) {
  return std::make_shared<AsioChannel<T>>(pool, capacity);
}

constexpr int items = 1000;

// Items between two tasks.

void ours_channel(int pairs) {
  // Has room for one sum of each pair, so that no receiver waits for this thread to collect.
  Channel<uint64_t> sums(pairs);
  for (int pair = 0; pair < pairs; pair++) {
    Channel<Item> channel(10);
    // The lambda captures nothing and takes the sender as a parameter, because parameters live in
    // the coroutine's frame. Captures would live in the lambda object, which is gone at the end of
    // this statement.
    spawn([](Sender<Item> sender) -> Async<void> {
      Item item;
      for (; item.number < items; item.number++) co_await sender.send(item);
    }(std::move(channel.sender)));
    // The channel's sender was moved into the coroutine above and goes away with it, which ends
    // this loop without a count of items.
    spawn([](Receiver<Item> receiver, Sender<uint64_t> sums) -> Async<void> {
      uint64_t sum = 0;
      while (auto item = co_await receiver.next()) sum += item->number;
      co_await sums.send(sum);
    }(std::move(channel.receiver), sums.sender));
  }
  // Counts the sums, because `sums` still holds a sender here and the channel wouldn't come to an
  // end.
  for (int pair = 0; pair < pairs; pair++) keep(block_on(sums.receiver.next()));
}

void asio_pairs(int pairs) {
  std::vector<std::future<uint64_t>> sums;
  for (int pair = 0; pair < pairs; pair++) {
    // Both coroutines hold the channel through their captures, which `co_spawn` keeps alive as
    // long as they run.
    auto channel = asio_channel<Item>(10);
    asio::co_spawn(
        pool,
        [channel]() -> asio::awaitable<void> {
          Item item;
          for (; item.number < items; item.number++) co_await channel->async_send({}, item, asio::use_awaitable);
        },
        asio::detached);
    sums.push_back(asio::co_spawn(
        pool,
        [channel]() -> asio::awaitable<uint64_t> {
          uint64_t sum = 0;
          // Counts the items, since nobody closes this channel. The number must be the one that
          // the sender uses.
          for (int i = 0; i < items; i++) sum += (co_await channel->async_receive(asio::use_awaitable)).number;
          co_return sum;
        },
        asio::use_future));
  }
  for (auto& sum : sums) keep(sum.get());
}

// Parallel work that one coroutine starts.

constexpr int parts = 8;

// Spins instead of sleeping, so that a part occupies its thread as real work would. Eight parts
// take 800 us on one thread and at best 100 us on eight.
void work_100us() {
  auto end = std::chrono::steady_clock::now() + std::chrono::microseconds(100);
  while (std::chrono::steady_clock::now() < end) continue;
}

void ours_parallel() {
  Channel<int> done(parts);
  // The starter hands each part a copy of the sender and lets go of its own when it returns. The
  // loop below therefore ends once the last part has sent and finished.
  spawn([](Sender<int> done) -> Async<void> {
    for (int i = 0; i < parts; i++)
      spawn([](Sender<int> done) -> Async<void> {
        work_100us();
        co_await done.send(1);
      }(done));
    co_return;
  }(std::move(done.sender)));
  while (auto part = block_on(done.receiver.next())) keep(*part);
}

void asio_parallel() {
  // The posted jobs refer to this latch on the stack, so the function must not return before all
  // eight parts have counted down.
  std::latch done(parts);
  asio::post(pool, [&] {
    for (int i = 0; i < parts; i++)
      asio::post(pool, [&] {
        work_100us();
        done.count_down();
      });
  });
  done.wait();
}

// Tasks that wait for commands. The rival's do nothing else; ours log, check parameters and guard against faults.

struct Empty final : Node<Empty> {
  WIRE(Empty)
  Async<void> execute(PlanExecuteContext&) const override { co_return; }
};

TaskCommands launch_empty() {
  // Config and session are made at the first launch and shared by the later ones. `main` launches
  // a task before it measures memory, so they don't count as part of a waiting task.
  static auto config = std::make_shared<const PlanConfig>();
  static auto session = std::make_shared<Session>("");
  auto task = std::make_shared<Task>();
  task->plan = std::make_unique<Empty>();
  return Task::launch(std::move(task), config, session);
}

void ours_start(const TaskCommands& commands) {
  static auto none = std::make_shared<const ParamList>();
  Channel<TaskOutput> output(10);
  // Empty sends nothing, so what `next` waits for is the end of the output, when the task has let
  // go of its sender.
  block_on(Task::exec(commands, TaskArg(std::move(output.sender), {{}, none})));
  keep(block_on(output.receiver.next()));
}

struct AsioCommand {
  bool stop = false;
  std::shared_ptr<AsioChannel<int>> reply;  // closed when the command has been carried out
};
using AsioCommands = std::shared_ptr<AsioChannel<AsioCommand>>;

AsioCommands launch_asio() {
  auto commands = asio_channel<AsioCommand>(10);
  asio::co_spawn(
      pool,
      [commands]() -> asio::awaitable<void> {
        for (;;) {
          AsioCommand command = co_await commands->async_receive(asio::use_awaitable);
          // Closing is the answer: nothing is ever sent through `reply`. It comes before the check
          // of `stop`, so that whoever sent the last command is woken too.
          command.reply->close();
          if (command.stop) break;
        }
      },
      asio::detached);
  return commands;
}

asio::awaitable<void> asio_command(AsioCommands commands, bool stop) {
  AsioCommand command{stop, asio_channel<int>(10)};
  co_await commands->async_send({}, command, asio::use_awaitable);
  // A receive from a closed channel completes with an error. It is redirected to `closed`, because
  // `use_awaitable` alone would throw it.
  boost::system::error_code closed;
  co_await command.reply->async_receive(asio::redirect_error(asio::use_awaitable, closed));
}

constexpr int tasks = 10'000;

void ours_tasks() {
  Channel<int> done(1);
  spawn([](Sender<int> done) -> Async<void> {
    std::vector<TaskCommands> all;
    // All tasks are launched before the first is stopped, and they are stopped one after another,
    // as in `asio_tasks`.
    for (int i = 0; i < tasks; i++) all.push_back(launch_empty());
    for (auto& task : all) co_await Task::async_stop(task);
    co_await done.send(1);
  }(std::move(done.sender)));
  block_on(done.receiver.next());
}

void asio_tasks() {
  auto work = []() -> asio::awaitable<void> {
    std::vector<AsioCommands> all;
    for (int i = 0; i < tasks; i++) all.push_back(launch_asio());
    for (auto& task : all) co_await asio_command(task, true);
  };
  asio::co_spawn(pool, work, asio::use_future).get();
}

size_t allocated() {
  uint64_t epoch = 1;
  size_t bytes, size = sizeof bytes;
  // jemalloc's statistics are a snapshot; writing the epoch refreshes it. Without this, both
  // readings in `memory` could be the same.
  mallctl("epoch", nullptr, nullptr, &epoch, sizeof epoch);
  mallctl("stats.allocated", &bytes, &size, nullptr, 0);
  return bytes;
}

/// Bytes that each of many waiting tasks takes.
template <class Launch>
double memory(Launch launch) {
  std::vector<decltype(launch())> all;
  // Reserved before the first reading, so that the vector's own storage isn't charged to the
  // tasks.
  all.reserve(tasks);
  size_t before = allocated();
  for (int i = 0; i < tasks; i++) all.push_back(launch());
  // Gives the new tasks time to run up to the point where they wait for a command.
  std::this_thread::sleep_for(std::chrono::milliseconds(200));
  return double(allocated() - before) / tasks;
}

}  // namespace

int main(int argc, char** argv) {
  Bench bench(argc, argv);
  for (int pairs : {1, 8, 32})
    bench.compare(
        "task/item through a channel, pairs: " + std::to_string(pairs), pairs * items, [=] { ours_channel(pairs); },
        [=] { asio_pairs(pairs); });
  bench.compare("task/8 parts of 100 us, started by one", 1, ours_parallel, asio_parallel);
  // Launched outside the timed functions, so that only a command to a task that already waits is
  // measured.
  auto commands = launch_empty();
  auto rival_commands = launch_asio();
  bench.compare(
      "task/START to end of output", 1, [&] { ours_start(commands); },
      [&] { asio::co_spawn(pool, asio_command(rival_commands, false), asio::use_future).get(); });
  bench.compare("task/10,000 tasks spawned and ended, each", tasks, ours_tasks, asio_tasks);
  if (bench.wants("task/memory"))
    Bench::print("task/memory of a waiting task", memory(launch_empty), memory(launch_asio), "bytes");
  // `_exit` doesn't flush the buffers of stdio, so the results could be lost without this.
  fflush(stdout);
  _exit(0);  // the rival's threads would wait for its tasks
}
