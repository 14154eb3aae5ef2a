// Motions to the stand-in executor beside a real storage node.

#include <gtest/gtest.h>

#include <thread>

#include "fixtures/failure.hpp"
#include "fixtures/rows.hpp"
#include "foreign_executor/connection_pool.hpp"
#include "plan/indexscan/indexscan.hpp"
#include "plan/motion.hpp"
#include "plan/remotescan.hpp"
#include "plan/seqscan.hpp"
#include "scalar/param.hpp"
#include "storage/connection.hpp"
#include "testing/comes_true.hpp"
#include "testing/remote_executor.hpp"

using namespace engine;
using namespace std::literals;
using enum ColumnType;
using Clock = std::chrono::steady_clock;

namespace {

EngineRT& runtime = EngineRT::get_instance();

// One node serves all tests and is filled on first use, so tests must leave its tables as they
// are. The backtick in a table name shows whether generated queries quote names properly. The
// second INSERT leaves most columns null.
StorageNode& node() {
  static StorageNode node;
  static std::once_flag filled;
  std::call_once(filled, [] {
    node.run(R"(
      CREATE DATABASE d; USE d;
      CREATE TABLE `ty``pes` (b BOOL, i2 SMALLINT, i4 INT PRIMARY KEY, i8 BIGINT, f4 FLOAT, f8 DOUBLE, m DECIMAL(9,2),
        d DATE, t TIME(6), ts DATETIME(6), tz TIMESTAMP(6) NULL, s VARCHAR(9) COLLATE utf8mb4_general_ci,
        KEY by_text (s, i2));
      INSERT INTO `ty``pes` VALUES
        (1, 2, 1, 4, 0.5, 0.25, 1.75, '2000-01-03', '00:00:01', '2000-01-01 00:00:02', '2000-01-01 00:00:03', 'B');
      INSERT INTO `ty``pes` (i4, i2, s) VALUES (2, 1, 'b'), (3, 3, 'a');
      CREATE TABLE numbers (n BIGINT, name TEXT) SELECT seq AS n, CONCAT('name', seq) AS name FROM seq_1_to_20000)");
  });
  return node;
}

// Without a filter, every row of the table in database d is read.
Task seq_scan(std::string table, ReadFields fields, std::optional<Expr> quals = {}) {
  SeqScan scan;
  scan.schema = "d";
  scan.table = std::move(table);
  scan.read_fields = std::move(fields);
  scan.quals = std::move(quals);
  return task_of(scan, {});
}

Task remote_scan(std::string query, ColumnType type) {
  RemoteScan scan;
  scan.database_url = node().url();
  scan.query = std::move(query);
  scan.result_type = {type};
  return task_of(scan, {type});
}

// Far more rows than a test could read, so the remote run is still under way when it is ended,
// killed or cut off.
Task endless_rows() { return remote_scan("SELECT CAST(seq AS SIGNED) FROM d.seq_1_to_1000000000000", INT4); }

// Wraps a task so that the executor runs it. The motion's own id is set one above that of the
// shipped task. For nested motions around a scan with id s this gives s + 1 and s + 2, on which
// the counter test relies.
Task motion_to(const RemoteExecutor& executor, Task shipped) {
  Motion motion;
  motion.target_url = executor.url();
  motion.task = std::make_shared<Task>(std::move(shipped));
  Task task = task_of(motion, {});
  task.task_id = motion.task->task_id + 1;
  return task;
}

/// The rows of the current run.
Texts fetch(uint64_t id) {
  // Reads until the run has no more output. The task itself stays, so task_exec can start another
  // run.
  std::vector<DataBlock> blocks;
  while (auto output = runtime.task_next(id, 0)) blocks.push_back(block_of(std::move(*output)).block);
  return row_texts(rows_of(blocks));
}

bool contains(const std::string& text, std::string_view part) { return text.find(part) != text.npos; }

struct ExecutorTest : testing::Test {
  // Each test starts an executor of its own, so killing or freezing it doesn't reach the other
  // tests. The node beside it is shared.
  RemoteExecutor executor{node()};

  Texts run(Task shipped) { return row_texts(rows_of(run_task(motion_to(executor, std::move(shipped))))); }
  std::string error_of(Task shipped) {
    return failure([&] { run(std::move(shipped)); });
  }
};

}  // namespace

TEST_F(ExecutorTest, ScansTheTablesAndIndexesOfItsNode) {
  ReadFields all = {{"b", BOOL},    {"i2", INT2}, {"i4", INT4}, {"i8", INT8},      {"f4", FLOAT4},      {"f8", FLOAT8},
                    {"m", DECIMAL}, {"d", DATE},  {"t", TIME},  {"ts", TIMESTAMP}, {"tz", TIMESTAMPTZ}, {"s", BINARY}};
  // Dates and times count from 2000-01-01, dates in days and times in microseconds: 2000-01-03 is
  // 2, and two seconds past midnight are 2000000.
  EXPECT_EQ(run(seq_scan("ty`pes", all)), (Texts{"t|2|1|4|0.5|0.25|1.75|2|1000000|2000000|3000000|B",
                                                 "null|1|2|null|null|null|null|null|null|null|null|b",
                                                 "null|3|3|null|null|null|null|null|null|null|null|a"}));
  IndexScan by_text;
  by_text.index = {"d", "ty`pes", "by_text", {"s", "i2"}};
  by_text.read_fields = {{"s", BINARY}};
  // The index orders by s and then i2. Its collation holds b and B equal, so i2 decides, and b
  // with 1 comes before B with 2.
  EXPECT_EQ(run(task_of(std::move(by_text), {BINARY})), (Texts{"a", "b", "B"}));

  EXPECT_EQ(error_of(seq_scan("missing", all)), "the storage node has no table d.missing");
  EXPECT_TRUE(contains(error_of(task(pass_on)), "unknown variant `Script`"));
  // The failed queries must have ended their remote tasks too. That may take a moment, so the
  // count is awaited.
  EXPECT_TRUE(comes_true([&] { return executor.tasks() == 0; }));
}

TEST_F(ExecutorTest, BlocksArriveWholeAndWithoutTheRestOfTheirTable) {
  EXPECT_TRUE(run(remote_scan("SELECT REPEAT('x', 3000000) FROM d.seq_1_to_2", BINARY)) ==
              Texts(2, std::string(3'000'000, 'x')));

  auto blocks = run_task(motion_to(executor, seq_scan("numbers", {{"name", BINARY}})));
  ASSERT_EQ(rows_of(blocks).size(), 20000u);
  EXPECT_EQ(row_text(rows_of(blocks).back()), "name20000");
  // The last block's texts must start at offset 0. A larger offset would mean that the texts of
  // earlier rows were sent along.
  EXPECT_EQ(blocks.back().column(0).typed_array<std::string_view>().offsets[0], 0);
}

TEST_F(ExecutorTest, RescansAndCountersGoThroughAMotionInAShippedPlan) {
  RemoteExecutor second(node());
  // A flag of false refers to the list given to task_set_params, here its second entry. True
  // refers to the external parameters, here the first.
  Expr n = var(1, INT8), limit = std::make_shared<Parameter>(false, 1, INT8);
  Expr skipped = std::make_shared<Parameter>(true, 0, INT8);
  Task scan =
      seq_scan("numbers", {{"n", INT8}}, call("<(int8,int8)", {call("+(int8,int8)", {n, skipped}, INT8), limit}));
  uint64_t scan_id = scan.task_id;
  // The outer motion ships a motion to the first executor, which ships the scan on to the second.
  // Parameters and counters have to pass through both.
  uint64_t id = spawn_task(motion_to(executor, motion_to(second, std::move(scan))), {.instrument = true});
  runtime.task_set_extern_params(id, {Constant(Value{INT8, int64_t(10)}, INT8)});
  // The filter is n + 10 < below. 13 lets 1 and 2 through, 0 nothing and 12 only 1, which makes
  // three rows in three runs.
  for (auto [below, expected] : {std::pair(13, Texts{"1", "2"}), {0, {}}, {12, {"1"}}}) {
    runtime.task_set_params(id, {std::nullopt, Constant(Value{INT8, int64_t(below)}, INT8)});
    runtime.task_exec(id);
    EXPECT_EQ(fetch(id), expected);
  }
  // Three runs have left one task on each executor, so a rescan uses the remote task again and
  // doesn't add another.
  EXPECT_EQ(executor.tasks() + second.tasks(), 2u);
  runtime.task_end(id, [&](Session& session) {
    for (uint64_t task_id : {scan_id, scan_id + 1, scan_id + 2}) {
      Instrumentation counters = session.get_instrument(task_id).value_or(Instrumentation());
      EXPECT_EQ(counters.ntuples, 3u);
      EXPECT_EQ(counters.nloops, 3u);
    }
  });
  // Asking for the counters makes the end wait for the remote answers, so the count can be checked
  // at once.
  EXPECT_EQ(executor.tasks() + second.tasks(), 0u);
}

TEST_F(ExecutorTest, ADroppedStreamEndsTheRemoteRun) {
  uint64_t id = spawn_task(motion_to(executor, endless_rows()));
  for (int run = 0; run < 10; run++) {
    runtime.task_exec(id);
    // Takes one block and abandons the rest. The next run must begin at 1 again, so no block of
    // the dropped stream may turn up in it.
    EXPECT_EQ(numbers({block_of(runtime.task_next(id, 20).value()).block}).at(0), 1);
  }
  runtime.task_end(id);
  EXPECT_TRUE(comes_true([&] { return executor.tasks() == 0; }));
}

TEST_F(ExecutorTest, AnExecutorThatIsLostFailsTheQueryAndNotTheNextOne) {
  uint64_t id = spawn_task(motion_to(executor, endless_rows()));
  // The first block is taken before the kill, so the stream is known to be running when it breaks.
  runtime.task_next(id, 0);
  executor.kill();
  EXPECT_TRUE(
      contains(failure([&] { fetch(id); }), "status Unavailable from the remote executor at " + executor.url()));
  EXPECT_TRUE(contains(error_of(endless_rows()), "Service was not ready: "));

  executor.restart();
  uint64_t newcomer = spawn_task(motion_to(executor, remote_scan("SELECT 5", INT4)));
  EXPECT_EQ(fetch(newcomer), Texts{"5"});
  // The restarted executor answers again but knows nothing of the tasks from before, so a new run
  // of the old task fails while the newcomer works.
  runtime.task_exec(id);
  EXPECT_TRUE(contains(failure([&] { fetch(id); }), "the remote executor has no task "));
  runtime.task_end(id);

  // A task whose heartbeats cease is dropped, even in mid-stream. The older one shows that ours get through again.
  auto forgetful = SessionManger::get_instance().create_session();
  id = runtime.spawn_task(motion_to(executor, endless_rows()), std::make_shared<PlanConfig>(), forgetful);
  runtime.task_next(id, 0);
  // Takes the task off the session's list, which ends its heartbeats while the session and the
  // stream stay open. The executor must then drop the task by itself.
  forgetful->remove_remote_task(executor.url(), *forgetful->remote_tasks().at(executor.url()).begin());
  EXPECT_EQ(executor.tasks(), 2u);
  EXPECT_TRUE(comes_true([&] { return executor.tasks() < 2; }));
  EXPECT_TRUE(contains(failure([&] { fetch(id); }), "status Cancelled"));
  // The newcomer has sat idle all the while. That it still runs shows that its heartbeats kept it
  // alive.
  runtime.task_exec(newcomer);
  EXPECT_EQ(fetch(newcomer), Texts{"5"});
  runtime.task_end(id);
  runtime.task_end(newcomer);
}

TEST_F(ExecutorTest, AFrozenExecutorHoldsUpOnlyWhoWantsToWait) {
  auto time_of_end = [](uint64_t id, const std::function<void(Session&)>& finish = {}) {
    auto start = Clock::now();
    runtime.task_end(id, finish);
    return Clock::now() - start;
  };
  uint64_t prepared[2];
  // These tasks run to their end before the freeze, so each one has three remote tasks to stop
  // afterwards.
  for (uint64_t& id : prepared) {
    Task three_motions = task(pass_on);
    for (int i = 0; i < 3; i++) three_motions.add(motion_to(executor, remote_scan("SELECT 5", INT4)));
    id = spawn_task(std::move(three_motions), {.instrument = true});
    EXPECT_EQ(fetch(id), Texts(3, "5"));
  }
  executor.freeze();

  while (get_cached_connection(executor.url())) continue;  // the next two have to connect
  uint64_t patient = spawn_task(motion_to(executor, remote_scan("SELECT 6", INT4)));
  uint64_t canceled = spawn_task(motion_to(executor, endless_rows()));
  // Running out of time throws but doesn't end the task, which is why the patient one can still be
  // read after the thaw.
  for (uint64_t id : {patient, canceled}) EXPECT_THROW(runtime.task_next(id, 1), Error);
  constexpr auto longest_stop = 10s;
  // Nobody asked for counters, so the end must return well before a stop command would give up.
  EXPECT_LT(time_of_end(canceled), longest_stop / 2);
  EXPECT_LT(time_of_end(prepared[0]), longest_stop / 2);

  // Who wants the counters waits, but only for the first of the three.
  testing::internal::CaptureStderr();
  // Three stops waiting one after another would take about 30 seconds. The bound of 20 holds only
  // if the later ones don't wait as well.
  EXPECT_LT(time_of_end(prepared[1], [](Session&) {}), 2 * longest_stop);
  EXPECT_TRUE(contains(testing::internal::GetCapturedStderr(), "No answer to command 'STOP' from " + executor.url()));

  executor.thaw();
  // The request was sent to a frozen executor and must be answered once it wakes, without being
  // started again.
  EXPECT_EQ(fetch(patient), Texts{"6"});
  runtime.task_end(patient);
}

TEST_F(ExecutorTest, TheNodeTellsItsPortThroughTheRelay) {
  // The connection goes to the executor's relay port and from there to the node. The node must
  // then name the executor's own port, which is the one in its address.
  StorageConnection relayed = block_on(StorageConnection::open(node().url_at(executor.relay_port())));
  EXPECT_EQ("http://127.0.0.1:" + std::to_string(block_on(relayed.query_number("select @@vortanex_daemon_port"))),
            executor.url());
  // A query of more than a million bytes must pass the relay complete, and the node counts the
  // characters that arrived.
  EXPECT_EQ(block_on(relayed.query_number("select length('" + std::string(1'000'000, 'x') + "')")), 1'000'000);
}
