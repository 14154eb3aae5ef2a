// The ground that the parallel nodes stand on.

#include "plan/workers.hpp"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <map>
#include <thread>

#include "column/row_keys.hpp"
#include "column/spill_file.hpp"
#include "datadir.hpp"
#include "fixtures/failure.hpp"
#include "fixtures/resource_limit.hpp"
#include "fixtures/rows.hpp"
#include "plan/project.hpp"
#include "testing/comes_true.hpp"

using namespace engine;
using namespace std::chrono_literals;
using enum ColumnType;
using std::chrono::steady_clock;

namespace {

// Shared by the tests that hold a running task by its id and end it themselves; the others go
// through `run_task` or `block_on`.
EngineRT& runtime = EngineRT::get_instance();

// One block of one row for each number, so blocks and rows are equally many. With a count of 0,
// `then` alone decides what the source does.
Task count_to(int32_t count, Then then = Then::Ends) {
  std::vector<DataBlock> blocks;
  for (int32_t i = 0; i < count; i++) blocks.push_back(int4_block({i}));
  return source({INT4}, blocks, then);
}

using Work = std::function<Async<void>(PlanExecuteContext&, size_t worker)>;

/// A node that deals the blocks of its child to three workers.
Task dealer(Task child, Workers::Role role, Work work, Async<void> (Workers::*deal)(DataBlock) = &Workers::deal) {
  // The closure copies `role`, `work` and `deal`, because it runs after `dealer` has returned.
  Task node = task([=](PlanExecuteContext& ctx) -> Async<void> {
    // The inner closure takes its own copy of `work` and of the index, so that a worker's plan
    // does not refer to the frame of this coroutine.
    Workers& workers = Workers::start(ctx, role, "worker ", 3, [&](size_t i) {
      return task([work, i](PlanExecuteContext& own) { return work(own, i); }).plan;
    });
    Input input = co_await start_child(ctx);
    while (auto block = co_await next_block(ctx, input)) co_await (workers.*deal)(std::move(*block));
    // With an empty child the loop body never runs, and this is then the one call after the start
    // that the node makes on its workers.
    co_await workers.finish();
  });
  node.add(std::move(child));
  return node;
}

/// Sends how many blocks it got, once it has them all.
Async<void> count_blocks(PlanExecuteContext& ctx, size_t) {
  // A worker that got nothing still sends a row with 0, so three workers give three numbers, and
  // their sum is the number of blocks dealt.
  int32_t count = 0;
  while (auto block = co_await next_block(ctx, *ctx.input)) count++;
  DataBlock result = DataBlock::from_columns({repeated(INT4, Value{INT4, count}, 1)});
  co_await send(ctx, std::move(result));
}

// Keeps its thread busy all the time. It does not suspend, so nothing else gets to run there
// meanwhile.
void compute_for(steady_clock::duration time) {
  for (auto end = steady_clock::now() + time; steady_clock::now() < end;) continue;
}

}  // namespace

TEST(Job, GivesItsResultOrItsFailureAfterLettingGoOfItsArguments) {
  auto work = [](std::shared_ptr<int> number) -> Async<int> {
    // Makes the coroutine suspend once, so that its result has to be waited for.
    co_await sleep_for(1ms);
    if (*number < 0) throw Error::internal("negative");
    co_return *number;
  };
  auto number = std::make_shared<int>(7);
  EXPECT_EQ(block_on(Job<int>(work(number)).result()), 7);
  // The coroutine held a copy of the pointer as its parameter. A count of 1 shows that this copy
  // went with the job, at the end of the statement above; below, the same must hold after a
  // failure.
  EXPECT_EQ(number.use_count(), 1);
  *number = -1;
  EXPECT_EQ(failure([&] { block_on(Job<int>(work(number)).result()); }), "negative");
  EXPECT_EQ(number.use_count(), 1);
}

TEST(Workers, ASlowOneIsSkippedUnlessAllTakeTurns) {
  auto first_is_slow = [](PlanExecuteContext& ctx, size_t worker) -> Async<void> {
    // Long enough for the other two to take everything, if blocks went to whoever has room. In
    // turn, 90 blocks still make 30 for each.
    if (worker == 0) co_await sleep_for(200ms);
    co_await count_blocks(ctx, worker);
  };
  EXPECT_EQ(numbers(run_task(dealer(count_to(90), Workers::Sending, first_is_slow, &Workers::deal_in_turn))),
            std::vector({30, 30, 30}));

  // The first takes nothing before the others are done, and gets no more than there is room for. The source sees to it
  // that one of them always has room.
  const int room = PlanConfig().channel_size;
  // Counts only what the second and third worker take. Both the first worker and the source wait
  // on it.
  std::atomic<int> taken = 0;
  auto first_is_stuck = [&](PlanExecuteContext& ctx, size_t worker) -> Async<void> {
    if (worker > 0) {
      while (auto block = co_await next_block(ctx, *ctx.input)) taken++;
    } else {
      while (taken < 90 - room) co_await sleep_for(1ms);
      // Only this worker sends anything, so the single number in the result is its count. Were
      // `room` 10, it would start at 80 taken blocks and could count 10 at most.
      co_await count_blocks(ctx, worker);
    }
  };
  Task paced = task([&](PlanExecuteContext& ctx) -> Async<void> {
    const DataBlock block = DataBlock::from_columns({repeated(INT4, Value{INT4, 1}, 1)});
    // A block goes out only while at most `room` are sent and not counted as taken, so at most
    // `room + 1` are ever under way.
    for (int sent = 0; sent < 90; sent++) {
      while (sent - taken > room) co_await sleep_for(1ms);
      co_await send(ctx, block);
    }
  });
  EXPECT_LE(numbers(run_task(dealer(std::move(paced), Workers::Sending, first_is_stuck))).at(0), room);
}

TEST(Workers, AFailureArrivesBeforeAnyResultOfHalfTheInput) {
  auto second_fails = [](PlanExecuteContext& ctx, size_t worker) -> Async<void> {
    if (worker == 1) throw Error::internal("worker failed");
    co_await count_blocks(ctx, worker);
  };
  // A block that gets out before the failure raises a failure of its own with other words, and the
  // comparison of the messages then shows it.
  auto first_output = [](Task plan) {
    return failure([&] { run_task(std::move(plan), {}, [](DataBlock) { fault("a block came first"); }); });
  };
  // Which thread comes first differs from run to run, so a wrong order may need many rounds to
  // show.
  for (int round = 0; round < 100; round++) {
    // The workers send only at the end of their input. One that took the source's failure for a
    // plain end would send its count here.
    EXPECT_EQ(first_output(dealer(count_to(5, Then::Fails), Workers::Sending, count_blocks)), "source failed");
    for (auto role : {Workers::Sending, Workers::Silent})
      for (auto deal : {&Workers::deal, &Workers::deal_in_turn})
        EXPECT_EQ(first_output(dealer(count_to(5, Then::Repeats), role, second_fails, deal)), "worker failed");
    // Nothing is dealt here, yet the second worker has to run for its failure to arrive.
    EXPECT_EQ(first_output(dealer(count_to(0), Workers::Silent, second_fails)), "worker failed");
  }
}

TEST(Workers, WithoutBlocksAllWorkAtOnce) {
  std::atomic<int> working = 0;
  auto together = [&](PlanExecuteContext&, size_t) -> Async<void> {
    working++;
    // This holds the worker's thread instead of suspending, so it comes true only if three workers
    // run side by side. The number never goes down, so one that looks late still finds 3.
    EXPECT_TRUE(comes_true([&] { return working == 3; }));
    co_return;
  };
  run_task(dealer(count_to(0), Workers::Silent, together));
}

TEST(Workers, GoWithTheirReader) {
  for (auto role : {Workers::Sending, Workers::Silent})
    for (Then then : {Then::Ends, Then::Repeats, Then::Waits}) {
      std::atomic<int> running = 0;
      auto endless = [&](PlanExecuteContext& ctx, size_t) -> Async<void> {
        running++;
        // A shared pointer calls its deleter even when it holds null. So the count goes down
        // whenever the frame is destroyed, also if the coroutine is dropped in the middle.
        std::shared_ptr<void> leaves(nullptr, [&](void*) { running--; });
        while (auto block = co_await next_block(ctx, *ctx.input)) continue;
        // After its input ends, the worker goes on without end, and `give_way` is the only place
        // where it suspends. It cannot leave by itself, so `running` falls only when it is ended
        // from outside.
        for (;; compute_for(1ms)) co_await give_way(ctx);
      };
      uint64_t id = spawn_task(task_of(Projection(), {}, dealer(count_to(5, then), role, endless)));
      EXPECT_THROW(runtime.task_next(id, 1), Error);    // it starts, and nothing comes
      const int started = then == Then::Waits ? 1 : 3;  // of few blocks, the first may have taken all
      while (running < started) std::this_thread::sleep_for(1ms);
      // All workers must be gone when this returns: the count is read right after it, and they
      // refer to variables of this round.
      runtime.task_end(id);
      EXPECT_EQ(running, 0);
    }
}

TEST(Workers, ThatTakeNoMoreDoNotHoldUpADealerWhoseReaderHasGone) {
  auto never_reads = [](PlanExecuteContext& ctx, size_t) -> Async<void> {
    // The sender lives in the same object and sends nothing, so the wait below has nothing to end
    // it. The worker never touches its input, and what it is dealt stays there.
    Channel<TaskOutput> silent(1);
    co_await next_output(ctx, silent.receiver);
  };
  uint64_t id = spawn_task(dealer(count_to(5, Then::Repeats), Workers::Silent, never_reads));
  EXPECT_THROW(runtime.task_next(id, 1), Error);
  // The check is that this call returns at all, though the workers take nothing from the dealer.
  runtime.task_end(id);
}

TEST(Workers, CountTheirRowsForTheNodeAlsoWhenItIsCutOff) {
  auto echo = [](PlanExecuteContext& ctx, size_t) -> Async<void> {
    while (auto block = co_await next_block(ctx, *ctx.input)) co_await send(ctx, *block);
  };
  Task node = dealer(count_to(20, Then::Waits), Workers::Sending, echo);
  // The number under which the node's counters are looked up below.
  node.task_id = 1;
  uint64_t id = spawn_task(std::move(node), {.instrument = true});
  // Each of the 20 blocks has one row and is passed on once, hence the 20 rows expected below.
  for (int i = 0; i < 20; i++) runtime.task_next(id, 0);
  runtime.task_end(id, [](Session& session) { EXPECT_EQ(session.get_instrument(1)->ntuples, 20u); });
}

TEST(Pool, BusyCoroutinesLetOthersRun) {
  std::atomic<bool> enough = false;
  auto busy = [](std::atomic<bool>& enough) -> Async<void> {
    Channel<int> own(1);
    // The channel has room for one, and each value sent is taken at once, so neither wait has a
    // reason to last. Others get the thread only if such waits give way too. `usleep` blocks the
    // thread and does not suspend.
    for (; !enough; usleep(1000)) {
      co_await own.sender.send(1);
      co_await own.receiver.next();
    }
  };
  std::vector<Job<>> jobs;
  for (int i = 0; i < 100; i++) jobs.emplace_back(busy(enough));
  block_on(Job<>(sleep_for(100ms)).result());  // needs a thread, and they are more than there are threads
  enough = true;
  // The jobs refer to `enough`, so they have to be over before it goes.
  for (Job<>& job : jobs) block_on(job.result());
}

TEST(RowKeys, AreEqualExactlyWhereTheRowsAre) {
  std::mt19937_64 random(1);
  Collations blind = lookup_collations(std::vector<std::optional<std::string>>{"utf8mb4_general_ci", "unknown"});
  for (Types types :
       std::vector<Types>{{BINARY}, {BOOL}, {INT2}, {BINARY, BINARY}, {INT8, BOOL, INTERVAL}, {DECIMAL, INT4}})
    for (NullInKey nulls : {NullInKey::IsAValue, NullInKey::IsNoKey}) {
      Rows rows = random_rows(random, types, 200, 7);
      // The slice leaves out the first 3 of 200 rows, so key `i` belongs to row `i + 3`. This also
      // tests columns that do not start at their first value.
      Column keys = encode_keys(slice_columns(blocks_of(types, rows)[0].columns, 3, 197), blind, nulls);
      std::map<std::string, std::string> key_of_row, row_of_key;
      for (size_t i = 0; i < keys.len(); i++) {
        Row row = rows[i + 3];
        // A null leaves the row without a key if nulls are no keys, but also if the key has just
        // one column. With two columns and `IsAValue`, such a row does have a key.
        bool no_key = (nulls == NullInKey::IsNoKey || types.size() == 1) && std::ranges::count(row, Cell()) > 0;
        ASSERT_EQ(set_or_absent(keys.validity(), i), !no_key);
        if (no_key) continue;
        // Brings texts that the first collation takes as equal to one form. The second column
        // stays as it is, so there `A` and `a` remain different.
        if (types[0] == BINARY && row[0]) {
          auto& text = std::get<std::string>(row[0]->payload);
          std::erase(text, ' ');
          std::ranges::replace(text, 'A', 'a');
        }
        std::string key = visit_keys(keys, [&](auto bytes) { return std::string(bytes[i]); });
        // `emplace` keeps the entry that is there. This line finds equal rows with different keys,
        // the next one different rows with equal keys.
        EXPECT_EQ(key_of_row.emplace(row_text(row), key).first->second, key);
        EXPECT_EQ(row_of_key.emplace(key, row_text(row)).first->second, row_text(row));
      }
    }
  Types types{INT4, BINARY};
  Column packed = encode_keys(blocks_of(types, rows_from(types, {"1|ab"}))[0].columns, {}, NullInKey::IsNoKey);
  // The length must be given, as the literal has zero bytes in it and would otherwise end at the
  // first of them.
  EXPECT_EQ(packed.typed_array<std::string_view>()[0],
            std::string_view("\4\0\0\0\0\0\0\0\1\0\0\0\2\0\0\0\0\0\0\0ab", 22));
}

TEST(SpillFile, TakesManyBlocksInOneAppendThoughEachIsGoneBeforeItsEnd) {
  SpillFile file([] { return std::to_string(getpid()) + ".test"; });
  constexpr int32_t count = 3000;
  SpillFile::Reader in(file, file.append([](ByteSink& out) {
    // Each block is a temporary that is gone after its statement, so the sink may not rely on its
    // memory later.
    for (int32_t i = 0; i < count; i++) int4_block({i, -i}).generic_write(out);
  }));
  for (int32_t i = 0; i < count; i++) ASSERT_EQ(numbers({*DataBlock::from_reader(in)}), std::vector({i, -i}));
  EXPECT_EQ(in.left(), 0u);
}

TEST(SpillFile, TouchesNoFileOfOthersAndSaysWhereItFails) {
  namespace fs = std::filesystem;
  std::string folder = fs::temp_directory_path() / "spill_XXXXXX";
  // `mkdtemp` writes the final name into `folder` itself, so it has to come before the folder is
  // set and before any path is built from it.
  ASSERT_TRUE(mkdtemp(folder.data()) && set_engine_datadir(folder.c_str()));
  std::ofstream(folder + "/0") << "theirs";
  // The link leads to a file that does not exist. Opening it carelessly would create `planted`,
  // which the count of entries below would show.
  fs::create_symlink(folder + "/planted", folder + "/1");
  // The counter lives in the closure, so a copy made before any call starts at 0 again. The first
  // file passes over `0` and `1` and gets `2`; the one at the end tries `0`.
  auto names = [number = 0]() mutable { return std::to_string(number++); };
  SpillFile file(names);
  Buffer large = Buffer::zeroed(3 << 20);
  auto append = [&] { file.append([&](ByteSink& out) { out.write(large.data(), large.size()); }); };
  append();
  // Only `0` and the link are left: the spill file has no entry in the folder even while it is in
  // use.
  EXPECT_EQ(std::distance(fs::directory_iterator(folder), {}), 2);
  EXPECT_EQ(fs::file_size(folder + "/0"), 6u);

  {
    // The file already holds 3 MiB, so another 3 MiB would go past the limit of 4.
    ResourceLimit disk(RLIMIT_FSIZE, 4 << 20);
    EXPECT_EQ(failure(append), "could not write spill file \"" + folder + "/2\": File too large");
  }

  fs::remove_all(folder);
  EXPECT_EQ(failure([&] { SpillFile{names}; }),
            "could not create spill file \"" + folder + "/0\": No such file or directory");
}

TEST(Buffer, ZeroedIsSoAlsoWhereTheMemoryWasUsedBefore) {
  for (size_t size : {100, 1 << 20, 5'000'000})
    for (int round = 0; round < 3; round++) {
      Buffer buffer = Buffer::zeroed(size);
      EXPECT_EQ(size_t(std::count(buffer.data(), buffer.data() + size, 0)), size);
      // Leaves ones behind, so that a later round fails if it gets this memory back without
      // clearing.
      std::memset(buffer.data(), 1, size);
    }
}
