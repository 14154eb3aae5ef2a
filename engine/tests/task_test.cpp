/*
 * Runs small scripted plans through the engine's runtime and checks the rows, failures, counts and
 * log lines that come out. A test hands a tree of tasks to spawn_task and gets an id; task_next
 * then takes one output at a time until an empty one ends the run, task_exec begins another run,
 * and task_end stops the tree and gives up the id. Many scripts refer to local variables of their
 * test, so a task has to be ended before these go. The later tests need no running task: they
 * check texts, sessions, the bytes of remote executors and the data directory.
 */
#include "task.hpp"

#include <gtest/gtest.h>

#include <fstream>

#include "async/barrier.hpp"
#include "column/column_io.hpp"
#include "datadir.hpp"
#include "fixtures/failure.hpp"
#include "fixtures/script.hpp"

using namespace engine;
using namespace std::chrono_literals;

namespace {

// Only the side effect counts. Initializers of one file run in order, so the log is configured
// before the runtime below is fetched and before any test starts.
const int log_everything = setenv("ENGINE_LOG", "debug", 1) + setenv("ENGINE_LOG_STYLE", "never", 1);

DataBlock rows(int32_t value, size_t count = 1) {
  return DataBlock::from_columns({repeated(ColumnType::INT4, Value{ColumnType::INT4, value}, count)});
}
// Reads the first row only, so the block must have one, in an INT4 column.
int32_t value_of(const DataBlock& block) { return block.column(0).typed_array<int32_t>()[0]; }

// Has no end of its own: it can only be stopped from outside, where it waits in send.
Async<void> count_forever(PlanExecuteContext& ctx) {
  for (int32_t i = 0;; i++) co_await send(ctx, rows(i));
}

EngineRT& runtime = EngineRT::get_instance();

}  // namespace

TEST(Task, ATimeOutLosesNothing) {
  std::atomic<int> timeouts = 0;
  uint64_t id = spawn_task(task([&](PlanExecuteContext& ctx) -> Async<void> {
    // Ten rows follow each time-out: row 0 waits for the first, row 10 for the second and row 20
    // for the third. The reader is thus sure to run out of time between rows.
    for (int32_t i = 0; i < 30; i++) {
      while (timeouts <= i / 10) co_await sleep_for(1ms);
      co_await send(ctx, rows(i));
    }
  }));
  std::vector<int32_t> values;
  for (;;) {
    try {
      // Waits for a limited time, whereas the 0 in other calls means no limit.
      auto output = runtime.task_next(id, 1);
      if (!output) break;
      values.push_back(value_of(block_of(*output).block));
    } catch (const Error& error) {
      ASSERT_EQ(error.kind(), Error::Kind::TaskTimeoutErr);
      timeouts++;
    }
  }
  ASSERT_EQ(values.size(), 30u);
  for (int32_t i = 0; i < 30; i++) EXPECT_EQ(values[i], i);
  // Asking again after the end gives the end again, not an error or a wait.
  EXPECT_FALSE(runtime.task_next(id, 0));
  runtime.task_end(id);
  EXPECT_EQ(failure([&] { runtime.task_next(id, 0); }), "invalid task id: " + std::to_string(id));
  // Ending a task that has already ended is allowed, unlike asking it for rows.
  runtime.task_end(id);
}

TEST(Task, EndsInTheMiddleOfALargePlan) {
  std::atomic<int> stopped = 0;
  // Inner nodes have six children, so a depth of 3 makes 1 + 6 + 36 + 216 = 259 tasks, whose
  // leaves send without end.
  std::function<Task(int)> tree = [&](int depth) {
    auto stop = [&]() -> Async<void> {
      stopped++;
      co_return;
    };
    if (depth == 0) return task(count_forever, stop);
    Task parent = task(
        [](PlanExecuteContext& ctx) -> Async<void> {
          std::vector<Input> inputs;
          // Starts all children before it reads from any, so most of the tree is busy or blocked
          // in send when the end comes.
          for (size_t i = 0; i < ctx.children.size(); i++) inputs.push_back(co_await start_child(ctx, {.child = i}));
          for (size_t i = 0;; i = (i + 1) % inputs.size()) {
            auto block = co_await next_block(ctx, inputs[i]);
            if (!block) break;
            co_await send(ctx, *block);
          }
        },
        stop);
    for (int i = 0; i < 6; i++) parent.add(tree(depth - 1));
    return parent;
  };
  for (int round = 0; round < 10; round++) {
    auto session = SessionManger::get_instance().create_session();
    // The session is moved into the task, so this weak pointer expires once nothing in the plan
    // holds it any more.
    std::weak_ptr<Session> held = session;
    uint64_t id = runtime.spawn_task(tree(3), std::make_shared<PlanConfig>(), std::move(session));
    // Reads `round` blocks first, so the first round ends the plan before anything was asked of
    // it.
    for (int i = 0; i < round; i++) EXPECT_TRUE(runtime.task_next(id, 0));
    runtime.task_end(id);
    // The stop function of every node must have run by the time task_end returns. The exchange
    // also sets the count back for the next round.
    EXPECT_EQ(stopped.exchange(0), 1 + 6 + 36 + 216);
    while (!held.expired()) std::this_thread::sleep_for(1ms);  // no task is left that holds it
  }
}

TEST(Task, ARescanTakesNewParametersAndNoOldRows) {
  Task counter = task([](PlanExecuteContext& ctx) -> Async<void> {
    // Reads parameter 1 at the start of a run, so a rescan sees the value that was set last.
    int32_t value = std::get<int32_t>(std::get<Constant>(*ctx.params.exec_params[1]).value()->payload);
    for (int i = 0; i < 100; i++) co_await send(ctx, rows(value));
  });
  counter.paramset = {1};
  // With room for a single block the counter soon blocks in send, and old rows are waiting when
  // the rescan comes.
  uint64_t id = spawn_task(std::move(counter), {.channel_size = 1});
  EXPECT_EQ(runtime.task_paramset(id), wire::IdSet{1});
  auto set = [&](int32_t value) {
    runtime.task_set_params(id, {std::nullopt, Constant(Value{ColumnType::INT4, value}, ColumnType::INT4)});
  };
  set(0);
  runtime.task_exec(id);  // not started yet
  // Reads 0 to 3 of the 100 rows before it moves on. Rows carry the number of their run, so one
  // left over from the run before would be seen at once.
  for (int32_t run = 0; run < 200; run++) {
    // The old run is blocked on sending at this point.
    for (int i = 0; i < run % 4; i++) ASSERT_EQ(value_of(block_of(*runtime.task_next(id, 0)).block), run);
    set(run + 1);
    // The loop above reads nothing in run 0, as 0 % 4 is 0. Without this call the first rescan
    // would still find a task that nobody had asked for a row.
    if (run == 0) runtime.task_next(id, 0);
    runtime.task_exec(id);
  }
  // The last rescan is read to its end and must give its 100 rows, no more and no fewer.
  int left = 0;
  while (runtime.task_next(id, 0)) left++;
  EXPECT_EQ(left, 100);
  runtime.task_end(id);
}

TEST(Task, AFaultIsReportedOnceAndTheTaskGoesOn) {
  uint32_t line = 0;
  // `run` belongs to the lambda and so outlasts a rescan. The first run faults at run 0 and leaves
  // 1. In the second, the first condition raises it to 2, and the next one then matches and
  // throws.
  uint64_t id = spawn_task(task([&, run = 0](PlanExecuteContext& ctx) mutable -> Async<void> {
    co_await send(ctx, rows(1));
    // The comma keeps both on one line, so that __LINE__ is the line that the fault reports.
    if (run++ == 0) line = __LINE__, fault("broken");
    if (run++ == 2) throw Error::internal("went wrong");
  }));
  ASSERT_TRUE(runtime.task_next(id, 0));
  std::string text = std::get<PANIC>(*runtime.task_next(id, 0)).text;
  EXPECT_TRUE(text.starts_with("# engine/tests/task_test:" + std::to_string(line) + ":")) << text;
  EXPECT_NE(text.find(" \nbroken, backtrace: \nSome("), text.npos) << text;
  // A failure takes the place of the remaining rows: after it the run is over.
  EXPECT_FALSE(runtime.task_next(id, 0));
  runtime.task_exec(id);
  ASSERT_TRUE(runtime.task_next(id, 0));
  // A thrown Error arrives as ERR, where a fault arrives as PANIC, and the task survives both.
  EXPECT_EQ(std::get<ERR>(*runtime.task_next(id, 0)).error.detail(), "went wrong");
  EXPECT_FALSE(runtime.task_next(id, 0));
  runtime.task_end(id);
}

TEST(Task, FailuresOfAChildReachTheTop) {
  Task root = task(pass_on);
  root.add(task([](PlanExecuteContext&) -> Async<void> {
    fault("deep");
    // Not reached, but without a co_return the lambda would be a plain function and no coroutine.
    co_return;
  }));
  uint64_t id = spawn_task(std::move(root));
  // A fault further down comes out of the top as an ERR of kind Panic, since the root itself only
  // passed on an error. The place in its text is still that of the child.
  Error error = std::get<ERR>(*runtime.task_next(id, 0)).error;
  EXPECT_EQ(error.kind(), Error::Kind::Panic);
  EXPECT_TRUE(error.detail().starts_with("# engine/tests/task_test:")) << error.detail();
  runtime.task_end(id);
}

TEST(Task, NamesAMissingParameterButNoPassword) {
  bool ran = false;
  Task scan = task([&](PlanExecuteContext&) -> Async<void> {
    ran = true;
    co_return;
  });
  // The password contains a quote, a space and an @, so the cut has to be made at the last @ and
  // not at the first.
  static_cast<Script&>(*scan.plan).note = "mysql://root:pass\"w @rd@node1:3306/shop";
  scan.paramset = {0, 2, 5, 9};
  uint64_t id = spawn_task(std::move(scan));
  // Three parameters, 0 to 2, cover the first two of the set. Number 5 is the first to be missing,
  // and 9 isn't mentioned any more.
  runtime.task_set_params(id, ParamList(3));
  testing::internal::CaptureStderr();
  Error error = std::get<ERR>(*runtime.task_next(id, 0)).error;
  EXPECT_FALSE(runtime.task_next(id, 0));
  runtime.task_end(id);
  std::string log = testing::internal::GetCapturedStderr();
  EXPECT_EQ(error.detail(), "Task \"script@7\" start command miss paramter(5)");
  EXPECT_NE(log.find("error engine::task engine/src/task:413] task \"script@7\" miss paramter(5). plan detail: "
                     "{\"task_id\":7,\"name\":\"script\",\"plan\":{\"type\":\"Script\","
                     "\"note\":\"mysql://node1:3306/shop\"},"),
            log.npos)
      << log;
  // The check comes before the plan starts, so nothing of its body may have run.
  EXPECT_FALSE(ran);
}

TEST(Task, LogsItsCommands) {
  testing::internal::CaptureStderr();
  const std::string place = "debug engine::task engine/src/task:", waits = place + "316] Waiting for stop response";
  // Keeps the stop from finishing until the log says that somebody has waited for it for a second,
  // which makes that line certain to appear.
  auto finish = [&]() -> Async<void> {
    for (std::string log; log.find(waits + " for 1 seconds") == log.npos;) {
      co_await sleep_for(10ms);
      // Opening the descriptor's entry anew reads the captured file from its start and leaves the
      // place where stderr writes alone. Up to '\0' means the whole text.
      std::getline(std::ifstream("/proc/self/fd/2"), log, '\0');  // what has been captured so far
    }
  };
  uint64_t id = spawn_task(task([](PlanExecuteContext&) -> Async<void> { co_return; }, finish));
  runtime.task_set_params(id, {std::nullopt, Constant(Value{ColumnType::INT4, 42}, ColumnType::INT4)});
  EXPECT_FALSE(runtime.task_next(id, 0));
  runtime.task_end(id);
  std::istringstream log(testing::internal::GetCapturedStderr());
  std::vector<std::string> lines;
  // The lines about waiting are left out, because their number depends on time. The others are cut
  // to start at their level, which drops the changing part before it.
  for (std::string line; std::getline(log, line);)
    if (line.find(waits) == line.npos) lines.push_back(line.substr(line.find("debug")));
  std::vector<std::string> expected = {
      place + "371] begin task: \"script@7\"",
      place + "391] task \"script@7\", waiting for command ...",
      place + "404] task \"script@7\", recv command 'START', params:TaskParams { exec_params: [None, Some(",
      place + "391] task \"script@7\", waiting for command ...",
      place + "479] task \"script@7\", recv command 'STOP'",
  };
  ASSERT_EQ(lines.size(), expected.size());
  for (size_t i = 0; i < lines.size(); i++) EXPECT_TRUE(lines[i].starts_with(expected[i])) << lines[i];
}

TEST(Task, ABatchNeedsANodeThatTakesBatches) {
  auto parent = std::make_shared<Task>(task(pass_on));
  parent->add(task(pass_on));
  // Watches the child without keeping it alive, to see below that it is gone.
  std::weak_ptr<const Task> child = parent->children[0];
  // Goes past the runtime, which has no call for batches, and keeps the task's command channel
  // itself.
  auto commands =
      Task::launch(std::move(parent), std::make_shared<PlanConfig>(), SessionManger::get_instance().create_session());
  Channel<TaskOutput> output(1);
  // Merely an address with a deleter that does nothing. The node has to refuse the batch before it
  // looks inside.
  std::shared_ptr<const NLJoinBatch> batch(reinterpret_cast<const NLJoinBatch*>(&output), [](auto) {});
  TaskArg arg(std::move(output.sender), {{}, std::make_shared<ParamList>()});
  block_on(Task::exec(commands, std::move(arg).with_nl_batch(batch)));
  std::string text = std::get<PANIC>(*block_on(output.receiver.next())).text;
  EXPECT_NE(text.find("\nnot implemented: 'script' execute_batch(..), backtrace"), text.npos) << text;
  commands = {};  // ends the task without a STOP, and what is below it
  while (!child.expired()) std::this_thread::sleep_for(1ms);
}

TEST(Task, TheFirstOfSeveralFailedStopsIsReported) {
  // Makes a stop function that fails with the given text, which is copied because the function
  // outlives this call.
  auto failing = [](std::string text) {
    return [text]() -> Async<void> {
      throw Error::internal(text);
      co_return;
    };
  };
  Task root = task(pass_on, failing("root"));
  for (std::string child : {"first", "second"}) root.add(task(pass_on, failing(child)));
  uint64_t id = spawn_task(std::move(root));
  std::string text = failure([&] { runtime.task_end(id); });
  // The root stops first, so its failure is the one told although both children fail as well.
  EXPECT_NE(text.find("InternalErr { detail: \"root\", backtrace: BacktraceWrapper("), text.npos) << text;
  // A failed stop still gives up the id.
  EXPECT_EQ(failure([&] { runtime.task_exec(id); }).substr(0, 16), "invalid task id:");
}

TEST(Task, CountsWhatExplainAnalyzeShows) {
  Task node = task([](PlanExecuteContext& ctx) -> Async<void> {
    co_await sleep_for(2ms);
    // An empty block adds no tuples: a run has 0 + 5 + 7 = 12, and three runs have 36.
    for (size_t count : {0, 5, 7}) co_await send(ctx, rows(1, count));
    co_await sleep_for(2ms);
  });
  uint64_t id = spawn_task(std::move(node), {.instrument = true});
  for (int run = 0; run < 3; run++) {
    while (runtime.task_next(id, 0)) continue;
    // No rescan after the last run, which would count as a fourth loop.
    if (run < 2) runtime.task_exec(id);
  }
  std::optional<Instrumentation> sums;
  // The callback is the last chance to look at the session's numbers. They are kept under the
  // task's id, 7 for a script.
  runtime.task_end(id, [&](Session& session) { sums = session.get_instrument(7); });
  ASSERT_TRUE(sums);
  EXPECT_EQ(sums->nloops, 3u);
  EXPECT_EQ(sums->ntuples, 36u);
  // The sums run over all three runs: 3 * 2 ms before the first tuple, and at least as much again
  // after the last one.
  EXPECT_GE(sums->first_tuple.seconds(), 0.006);
  EXPECT_GE(sums->counter.seconds(), sums->first_tuple.seconds() + 0.006);

  Session session("");
  session.set_instrument(1, *sums);
  // A second report for the same task is added to the first, so 36 becomes 72.
  session.set_instrument(1, *sums);
  EXPECT_EQ(session.get_instrument(1)->ntuples, 72u);
  EXPECT_FALSE(session.get_instrument(2));
  Duration most;
  // The largest duration there is. One more nanosecond carries into the seconds, which have no
  // room left.
  most.secs = ~uint64_t(0), most.nanos = 999'999'999;
  EXPECT_EQ(failure([&] { most += Duration(1ns); }), "fault: overflow when adding durations");
}

TEST(Task, TravelsAsText) {
  std::string leaf = R"({"task_id":8,"name":"b","plan":{"type":"Projection","quals":null,"targetlist":[]},)"
                     R"("resultattrs":[],"children":[],"paramset":[],"extern_paramset":[]})";
  // The parent's target list is null and the leaf's is empty. The round trip must keep the two
  // apart.
  std::string text = R"({"task_id":7,"name":"a","plan":{"type":"Projection","quals":null,"targetlist":null},)"
                     R"("resultattrs":["INT4","DATE"],"children":[)" +
                     leaf + R"(],"paramset":[3],"extern_paramset":[0]})";
  EXPECT_EQ(wire::write(wire::read<Task>(text)), text);

  // The type comes last here and the target list is absent; both have to be accepted.
  const char* plan = R"({"quals":null,"type":"Projection"})";
  struct {
    // A task may also be an array of its seven fields in order, and a number that is repeated in a
    // set, as in [3,3], does no harm. Errors name the column at which reading stopped.
    std::string text, expected;
  } cases[] = {
      {"[7,\"a\"," + std::string(plan) + ",[],[],[3,3],[]]", "none"},
      {"[7,\"a\"," + std::string(plan) + ",[],[],[]]",
       "invalid length 6, expected struct Task with 7 elements at line 1 column 51"},
      {"[7,\"a\"," + std::string(plan) + ",[],[],[],[],0]", "trailing characters at line 1 column 55"},
      {R"({"name":"a"})", "missing field `task_id` at line 1 column 12"},
      {R"({"task_id":7,"name":"a","plan":{"type":"HashShuffle"}})",
       "unknown variant `HashShuffle`, expected one of `Append`, `FinalHashAggregation`, `GlobalSort`, "
       "`HJBuilderWorker`, `HJProbeWorker`, `HashAggWorker`, `HashJoin`, `IndexScan`, `Limit`, `LocalSort`, "
       "`MergeSort`, `Motion`, `Nestloop`, `PartialHashAggregation`, `PartitionedHashAggregation`, `Projection`, "
       "`RemoteScan`, `SeqScan`, `Series`, `SimpleHashAggregation`, `Unique` at line 1 column 52"},
  };
  for (auto& [text, expected] : cases) EXPECT_EQ(failure([&] { wire::read<Task>(text); }), expected) << text;
}

TEST(TaskParams, MayLackAListOfExternParameters) {
  // A list that was never set is written like an empty one.
  EXPECT_EQ(wire::write(TaskParams()), R"({"exec_params":[],"extern_params":[]})");
  EXPECT_EQ(wire::debug(TaskParams()), "TaskParams { exec_params: [], extern_params: [] }");
}

TEST(Session, KnowsItsRemoteTasks) {
  auto& manager = SessionManger::get_instance();
  auto session = manager.create_session(), other = manager.create_session();
  // 36 characters with a 4 at index 14 are the form of a random UUID, version 4.
  EXPECT_EQ(session->id.size(), 36u);
  EXPECT_EQ(session->id[14], '4');
  EXPECT_NE(session->id, other->id);
  session->add_remote_task("node", 1);
  session->add_remote_task("node", 2);
  // Two live tasks with one id on a node can't both be right, so the second is refused and the
  // first stays.
  EXPECT_EQ(failure([&] { session->add_remote_task("node", 2); }),
            "fault: Got duplicate taskid, maybe the remote executor service reboot");
  session->remove_remote_task("node", 1);
  // Removing from a node that isn't known changes nothing.
  session->remove_remote_task("elsewhere", 1);
  EXPECT_EQ(session->remote_tasks(), (Session::RemoteTasks{{"node", {2}}}));  // and its heartbeats go on
  // Copied, as the session that owns the string goes away on the next line. The manager must not
  // keep it alive.
  const std::string id = other->id;
  other.reset();
  for (const auto& live : manager.live_sessions()) EXPECT_NE(live->id, id);
}

TEST(TaskOutput, ReadsWhatRemoteExecutorsSend) {
  // The strings get explicit lengths because of their zero bytes. Lengths on the wire are eight
  // bytes, highest first: 0x1A is 26, the size of the error's text with its newline.
  std::string length3("\0\0\0\0\0\0\0\3", 8), longest(8, '\xFF'), block("\0\1\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0", 17);
  std::string error = "{\"Panic\":{\"message\":\"m\"}}\n", error_length("\0\0\0\0\0\0\0\x1A", 8);
  auto read = [](std::string body) {
    return failure([&] {
      // The first byte selects the kind of output: 0 a block, 1 an error, 2 a panic. The result is
      // thrown so that failure() returns its text in the same way as a reading error.
      MemorySource in({reinterpret_cast<const uint8_t*>(body.data()), body.size()});
      throw Error::panic(TaskOutput::generic_read(in).debug_text());
    });
  };
  // Only the three bytes that the length announces are read; "de" stays in the source.
  EXPECT_EQ(read('\2' + length3 + "abcde"), "PANIC(\"abc\")");
  EXPECT_EQ(read('\2' + std::string(8, '\0')), "PANIC(\"\")");
  EXPECT_EQ(read('\1' + error_length + error), "ERR(Panic { message: \"m\" })");
  EXPECT_EQ(read(block + "more").substr(0, 13), "DATABLOCK(1, ");
  // Cuts each message at every length short of its own, down to nothing at all.
  for (std::string body : {'\2' + length3 + "abc", '\1' + error_length + error, block})
    for (size_t size = 0; size < body.size(); size++)
      EXPECT_EQ(read(body.substr(0, size)), "failed to fill whole buffer") << size;
  // A length of 2^64 - 1 has to end as a short read and not as an attempt to reserve that much.
  EXPECT_EQ(read('\1' + longest + error), "failed to fill whole buffer");
  EXPECT_EQ(read('\2' + length3 + "a\xFF\xFF"), "invalid utf-8 sequence of 1 bytes from index 1");
  // The two bytes begin a character of three, which is told apart from bytes that can't begin one.
  EXPECT_EQ(read('\2' + length3 + "a\xE2\x82"), "incomplete utf-8 byte sequence from index 1");
  // Puts an x in place of the newline. White space may follow the 25 characters of JSON, but
  // nothing else.
  error.back() = 'x';
  EXPECT_EQ(read('\1' + error_length + error), "trailing characters at line 1 column 26");
  EXPECT_EQ(read("\3").substr(0, 6), "fault:");
}

TEST(DataDir, TakesAnythingThatExists) {
  // The default holds only as long as no test before this one has set the directory, which is one
  // for the whole process.
  EXPECT_EQ(engine_datadir(), "/tmp");
  EXPECT_TRUE(set_engine_datadir("/etc/passwd"));
  for (const char* path : {"", "/no/such/place", "/tmp/\xFF"}) EXPECT_FALSE(set_engine_datadir(path)) << path;
  // The refused paths have left the last accepted one in place, even though that is a file and no
  // directory.
  EXPECT_EQ(engine_datadir(), "/etc/passwd");
  EXPECT_EQ(wire::write(PlanConfig()),
            "{\"instrument\":false,\"batch_size\":4096,\"hashjoin_concurrency\":8,\"nestloop_concurrency\":8,"
            "\"aggregation_concurrency\":8,\"sort_concurrency\":4,\"channel_size\":10}");
}
