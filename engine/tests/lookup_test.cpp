// Scans through cursors, nested loops, append and series.

#include <gtest/gtest.h>

#include <numeric>

#include "column/block_text.hpp"
#include "fixtures/failure.hpp"
#include "fixtures/joins.hpp"
#include "fixtures/pruning.hpp"
#include "plan/append.hpp"
#include "plan/indexscan/indexscan.hpp"
#include "plan/nestloop/nl_batch.hpp"
#include "plan/project.hpp"
#include "plan/seqscan.hpp"
#include "plan/series.hpp"
#include "scalar/boolexpr.hpp"
#include "scalar/param.hpp"
#include "testing/tables/memory_table.hpp"

using namespace engine;
using enum ColumnType;
using enum JoinType;

namespace {

EngineRT& runtime = EngineRT::get_instance();

// All tables have the columns k, v and t, and an index on k.

const Types types = {INT4, INT4, BINARY};
const ReadFields fields = {{"k", INT4}, {"v", INT4}, {"t", BINARY}};

/// What happens to a cursor behind its first rows.
enum class Mishap { None, Fails, ReportsFault, BreaksDown, Canceled, ReaderLeaves };

// Filled by add_table and looked up by name when a cursor is opened. An unknown name throws there.
std::map<std::string, SharedTable> tables;

// Of the query that a test watches. The detached tasks of an earlier one may still be at work, and don't count.
std::atomic<Session*> watched;
// Cursors built, ranges reset and calls of fetch for the watched session. They are atomic because
// cursors work on threads of the pool.
std::atomic<int> opened, seeks, fetches;
// Set by a test once its session is watched, and taken by the first cursor of that session that
// asks for it.
std::atomic<Mishap> mishap;
// Holds the receiving end of a batch's output, so that a cursor can drop it in the middle of a
// run.
Input leaving_reader;

/// Both kinds of cursors, with the mishap that is due. A mishap happens once.
class UnluckyCursor : public SeqScanCursor, public IndexCursor {
 public:
  // Opens the index on k for both kinds of scan. The watched session is just compared by address,
  // so it may have ended already.
  UnluckyCursor(std::shared_ptr<Session> session, const std::string& table)
      : session_(std::move(session)), cursor_(tables.at(table)->open_index("k")) {
    opened += session_.get() == watched;
  }
  size_t key_count() const override { return cursor_->key_count(); }
  std::vector<std::string> key_columns() const override { return cursor_->key_columns(); }
  void set_read_fields(const ReadFields& fields) override { cursor_->set_read_fields(fields); }
  void reset_range() override {
    // A lookup of a new key begins with a reset, so this counts lookups.
    seeks += session_.get() == watched;
    cursor_->reset_range();
  }
  void set_lower_bound(Key key, bool inclusive) override { cursor_->set_lower_bound(key, inclusive); }
  void set_upper_bound(Key key, bool inclusive) override { cursor_->set_upper_bound(key, inclusive); }

  size_t fetch(std::span<MutableColumn> builders, size_t max_rows) override {
    fetches += session_.get() == watched;
    // The first fetch of a cursor leaves the mishap alone, so it strikes with rows already read. A
    // cursor kept for another run has read before and can be struck at once.
    Mishap now = std::exchange(has_read_, true) ? take_mishap() : Mishap::None;
    if (now == Mishap::Fails) throw Error::internal("disk gone");
    // The rows are still fetched after a cancel. The node above has to notice the flag by itself.
    if (now == Mishap::Canceled) session_->cancel();
    if (now == Mishap::ReaderLeaves) leaving_reader = {};
    return cursor_->fetch(builders, max_rows);
  }

  // Takes the mishap before reading. A cancel comes ahead of the rows, while the three failures
  // follow once the inner cursor has sent its rows: as an error message, as a panic message, or
  // out of the coroutine itself.
  Async<void> scan(uint64_t parallelism, Sender<TaskOutput> output) override {
    Mishap now = take_mishap();
    if (now == Mishap::Canceled) session_->cancel();
    co_await cursor_->scan(parallelism, output);
    if (now == Mishap::Fails) co_await output.send(ERR(Error::internal("disk gone")));
    if (now == Mishap::ReportsFault) co_await output.send(PANIC("bad page"));
    if (now == Mishap::BreaksDown) fault("reader broke");
  }

 private:
  // The exchange hands the mishap to a single cursor, even if several inner tasks ask at the same
  // moment.
  Mishap take_mishap() const { return session_.get() == watched ? mishap.exchange(Mishap::None) : Mishap::None; }

  std::shared_ptr<Session> session_;
  std::unique_ptr<IndexCursor> cursor_;
  // Stays set for the life of the cursor, across rescans too.
  bool has_read_ = false;
};

class Lookup : public testing::Test {
 protected:
  // Points the global hooks for opening cursors at the tables in memory. This runs for Lookup and
  // again for Joins, and the fixed seed gives both the same rows.
  static void SetUpTestSuite() {
    SEQSCAN_CURSOR_OPEN = [](auto session, std::string, std::string table,
                             uint32_t) -> Async<std::unique_ptr<SeqScanCursor>> {
      co_return std::make_unique<UnluckyCursor>(session, table);
    };
    INDEX_CURSOR_OPEN = [](auto session, std::string, std::string table, std::string, bool,
                           uint32_t) -> Async<std::unique_ptr<IndexCursor>> {
      co_return std::make_unique<UnluckyCursor>(session, table);
    };
    std::mt19937_64 random(1);
    inner_rows = random_rows(random, types, 6000, 40);
    outer_rows = random_rows(random, types, 200, 60);
    add_table("all", inner_rows);
    Rows parts[3];
    // Splits by k as the schema in append_pruned_by does: null and negative keys go to part 2, and
    // otherwise the comparison gives 0 or 1. So 19 goes to part 0 and 25 to part 1.
    for (const Row& row : inner_rows) parts[!row[0] || number(row[0]) < 0 ? 2 : number(row[0]) >= 20].push_back(row);
    for (int i = 0; i < 3; i++) add_table("part" + std::to_string(i), parts[i]);
  }

  // Replaces a table of the same name. The index is called k and has k as its one column.
  static void add_table(const std::string& name, const Rows& rows) {
    std::vector<TableColumn> columns = {{"k", INT4}, {"v", INT4}, {"t", BINARY}};
    tables[name] = std::make_shared<MemoryTable>(columns, blocks_of(types, rows), TableIndexes{{"k", {"k"}}});
  }
  // The cell must not be null.
  static int32_t number(const Cell& cell) { return std::get<int32_t>(cell->payload); }
  // False if either side is null, as a filter treats an unknown result.
  static bool less(const Cell& a, const Cell& b) { return a && b && number(a) < number(b); }

  static inline Rows inner_rows, outer_rows;
};

Expr param(uint32_t id) { return std::make_shared<Parameter>(false, id, INT4); }
Expr less_than(Expr a, Expr b) { return call("<(int4,int4)", {a, b}); }

SeqScan seq_scan(const std::string& table) {
  SeqScan scan;
  scan.table = table;
  scan.read_fields = fields;
  return scan;
}

IndexScan index_scan(const std::string& table, uint64_t parallelism = 0) {
  IndexScan scan;
  scan.index = {"db", table, "k", {"k"}};
  scan.parallelism = parallelism;
  scan.read_fields = fields;
  return scan;
}

// One condition, that the first key column equals one of the values. The comparator is added
// afterwards because it is held by a unique_ptr, which a braced list could not copy into the
// vector.
ScanKeys k_in(ExprList values) {
  ScanKeys keys{{{{1}, {INT4}, BTStrategy::BTEqual, std::move(values)}}, {}};
  keys.comparators.push_back(std::make_unique<IntegerComparator>());
  return keys;
}

/// The session whose cursors are counted from now on.
std::shared_ptr<Session> watch() {
  auto session = SessionManger::get_instance().create_session();
  // The session changes before the counters are cleared. In the other order, a late task of the
  // previous query could still add to the fresh counts.
  watched = session.get();
  opened = seeks = fetches = 0;
  return session;
}

/// A query that may be run again and again.
class Watched {
 public:
  // The channel holds one block, so a query whose reader stops early is held up in the middle of
  // its work instead of running to its end.
  explicit Watched(Task task)
      : id_(runtime.spawn_task(std::move(task), std::make_shared<PlanConfig>(PlanConfig{.channel_size = 1}), watch())) {
  }
  ~Watched() { runtime.task_end(id_); }

  // Reads up to most_blocks blocks and leaves the others unread. The next call then has to restart
  // a query that was broken off.
  Rows run(size_t most_blocks = SIZE_MAX) {
    // The first run comes from spawn_task, so task_exec is needed from the second call on.
    if (std::exchange(started_, true)) runtime.task_exec(id_);
    std::vector<DataBlock> blocks;
    while (blocks.size() < most_blocks) {
      std::optional<TaskOutput> output = runtime.task_next(id_, 0);
      if (!output) break;
      // An error among the outputs leaves run() here as an exception, which is what failure()
      // catches in the tests.
      blocks.push_back(block_of(std::move(*output)).block);
    }
    return rows_of(blocks);
  }

 private:
  uint64_t id_;
  bool started_ = false;
};

TEST_F(Lookup, ScansFilterAndProject) {
  Rows expected;
  for (const Row& row : inner_rows)
    if (less(row[0], row[1])) expected.push_back({row[2], row[0]});
  auto rows = [](auto scan) {
    // Attributes are numbered from 1 in the order of the read fields: 1 is k, 2 is v and 3 is t.
    // The results are sorted before they are compared, since a parallel scan promises no order.
    scan.quals = less_than(var(1, INT4), var(2, INT4));
    scan.targetlist = {var(3, BINARY), var(1, INT4)};
    // As it arrives at a remote executor.
    return sorted_texts(rows_of(run_task(wire::read<Task>(wire::write(task_of(std::move(scan), {}))))));
  };
  EXPECT_EQ(rows(seq_scan("all")), sorted_texts(expected));
  EXPECT_EQ(rows(index_scan("all")), sorted_texts(expected));
  EXPECT_EQ(rows(index_scan("all", 4)), sorted_texts(expected));

  SeqScan nothing = seq_scan("all");
  // A filter that lets nothing pass must not leave empty blocks behind either.
  nothing.quals = literal(BOOL, "f");
  EXPECT_TRUE(run_task(task_of(nothing, types)).empty());
}

TEST_F(Lookup, LongRowsMakeShortBlocks) {
  constexpr size_t count = 200;
  // Each text is a 64th of a full block, so 200 rows carry a little more than three full blocks of
  // text and have to be divided.
  add_table("long", Rows(count, {cell(INT4, "1"), {}, cell(BINARY, std::string(full_block_text / 64, 'x'))}));
  size_t rows = 0;
  for (const DataBlock& block : run_task(task_of(index_scan("long"), types))) {
    EXPECT_LE(text_bytes(block, 0, block.num_rows()), full_block_text);
    rows += block.num_rows();
  }
  EXPECT_EQ(rows, count);
}

TEST_F(Lookup, IndexScansReadRangeAfterRange) {
  std::vector<int32_t> expected;
  // The rows are expected in the order of the keys, not in that of the list below: first -4, then
  // 3. The key 1000 finds nothing and must not end the scan before the other ranges are read.
  for (int32_t k : {-4, 3})
    for (const Row& row : inner_rows)
      if (row[0] && number(row[0]) == k) expected.push_back(k);
  for (uint64_t parallelism : {0, 4}) {
    IndexScan scan = index_scan("all", parallelism);
    scan.scankeys = k_in({literal(INT4, "3"), literal(INT4, "1000"), literal(INT4, "-4")});
    EXPECT_EQ(numbers(run_task(task_of(std::move(scan), types))), expected);
  }
  IndexScan other = index_scan("all");
  // The cursor reports k as its key column, so a plan that names v is refused.
  other.index.columns = {"v"};
  EXPECT_EQ(
      failure([&] { run_task(task_of(std::move(other), types)); }),
      R"(IndexInfo { schema: "db", table: "all", name: "k", columns: ["v"] }' s definetion is inconsistent with storage)");
}

// Joins: outer.k = inner.k AND outer.v < inner.v in the scan, inner.v < 30 as the join clause. Of the inner side, t and
// the outer v that the scan has copied are put out.

enum class InnerSide { Index, Append, PrunedAppend };

struct Join {
  JoinType type;
  InnerSide inner = InnerSide::Index;
  uint64_t inner_tasks = 0;  // none is normal mode
};

// What lookup_in puts out: the inner t, the inner v and the copied outer v.
const Types inner_types = {BINARY, INT4, INT4};

// Parameter 0 is the outer k and parameter 3 the outer v, as join_task binds them. The key appears
// both as a scan key and in the filter, and parameter 3 is put out as a column so that the join
// can return what the scan saw.
Task lookup_in(const std::string& table) {
  IndexScan scan = index_scan(table);
  scan.scankeys = k_in({param(0)});
  ExprList quals = {call("=(int4,int4)", {var(1, INT4), param(0)}), less_than(param(3), var(2, INT4))};
  scan.quals = std::make_shared<ScalarBool>(quals, BoolType::AND);
  scan.targetlist = {var(3, BINARY), var(2, INT4), param(3)};
  Task task = task_of(std::move(scan), inner_types);
  // The parameters this scan reads. They must agree with the ids in its keys, filter and target
  // list.
  task.paramset = {0, 3};
  return task;
}

Append append_pruned_by(Expr key) {
  Append append;
  // Three bounds make four ranges: below 0, from 0, from 20, and beyond the maximum. The outer two
  // have no partition of their own (-1) and fall to the default, child 2. A key of 25 lies behind
  // the second bound and selects child 1.
  PartitionedSchema schema{
      1, PartitionStrategy::Range, {bound({"0"}), bound({"20"}), bound({"max"})}, {-1, 0, 1, -1}, 2};
  append.prune_state = pruning(schema, 3, compare_step(BTStrategy::BTEqual, {key}));
  return append;
}

// The order of the parts matters, because pruning selects children by their position.
Task inner_task(InnerSide side) {
  if (side == InnerSide::Index) return lookup_in("all");
  return task_of(side == InnerSide::Append ? Append() : append_pruned_by(param(0)), inner_types, lookup_in("part0"),
                 lookup_in("part1"), lookup_in("part2"));
}

Nestloop nestloop(Join join) {
  Nestloop loop;
  loop.jointype = join.type;
  loop.batch_mode = join.inner_tasks > 0;
  loop.parallelism = join.inner_tasks;
  // Seven divides neither the 100 outer rows of the first block in join_task nor the 11 of the
  // later ones, so batches also end with a remainder.
  loop.semianti_batch_size = 7;
  return loop;
}

Task join_task(Join join, const Rows& outer, Then then = Then::Ends) {
  Nestloop loop = nestloop(join);
  // Binds the ids that lookup_in reads. Both sides have to change together.
  loop.nest_params = {{0, outer_var(1, INT4)}, {3, outer_var(2, INT4)}};
  loop.join_clauses = less_than(inner_var(2, INT4), literal(INT4, "30"));
  // A condition on the joined row rather than on the match: outer rows whose text is empty or null
  // drop out even from left and anti joins.
  loop.other_clauses = call("<>(text,text)", {outer_var(3, BINARY), literal(BINARY, "")}, BOOL, "utf8mb4_bin");
  loop.target_list = {outer_var(1, INT4), outer_var(3, BINARY)};
  // A semi join has no inner columns to give. For an anti join they are asked for and come out as
  // null.
  if (join.type != Semi) loop.target_list->insert(loop.target_list->end(), {inner_var(1, BINARY), inner_var(3, INT4)});
  // The first block finds more inner rows than are joined in one step; the others don't fill the last cycle.
  auto rest = outer.begin() + 100;
  std::vector<DataBlock> blocks = blocks_of(types, {outer.begin(), rest});
  std::ranges::copy(blocks_of(types, {rest, outer.end()}, 11), std::back_inserter(blocks));
  return task_of(loop, {}, source(types, blocks, then), inner_task(join.inner));
}

class Joins : public Lookup {
 protected:
  static std::vector<std::string> plain_join(JoinType type) {
    auto matches = [](const Row& outer, const Row& inner) {
      // Two empty cells compare equal, so a null key has to be ruled out before the comparison.
      return outer[0] && outer[0] == inner[0] && less(outer[1], inner[1]) && number(inner[1]) < 30;
    };
    Rows result;
    for (Row& row : join_by_definition(type, outer_rows, inner_rows, matches)) {
      if (!row[2] || cell_text(row[2]).empty()) continue;
      row.resize(2 * types.size());  // the nulls of an anti join
      // Cells 0 to 2 are the outer k, v and t, and 3 to 5 the inner ones. The last column is the
      // outer v as copied by the inner scan, so it is null where no inner row was found. A
      // matching row has an inner k, which makes cell 3 the sign of a match.
      result.push_back({row[0], row[2], row[5], row[3] ? row[1] : Cell()});
      if (type == Semi) result.back().resize(2);
    }
    return sorted_texts(result);
  }
};

TEST_F(Joins, EveryWayGivesWhatAPlainLoopGives) {
  for (JoinType type : {Inner, Left, Semi, Anti}) {
    std::vector<std::string> expected = plain_join(type);
    // Keeps the comparisons below from passing on results that are nearly empty.
    ASSERT_GT(expected.size(), 20);
    for (InnerSide side : {InnerSide::Index, InnerSide::Append, InnerSide::PrunedAppend})
      for (uint64_t inner_tasks : {0, 1, 4})
        EXPECT_EQ(sorted_texts(rows_of(run_task(join_task({type, side, inner_tasks}, outer_rows)))), expected)
            << "type " << int(type) << ", side " << int(side) << ", " << inner_tasks << " tasks";
  }
}

TEST_F(Joins, RescansReuseCursorsAndInnerTasks) {
  Watched join(join_task({Left, InnerSide::Index, 4}, outer_rows));
  std::vector<std::string> expected = plain_join(Left);
  EXPECT_EQ(sorted_texts(join.run()), expected);
  EXPECT_EQ(sorted_texts(join.run()), expected);
  // Two runs with four inner tasks open four cursors, not eight.
  EXPECT_EQ(opened, 4);

  mishap = Mishap::Fails;
  EXPECT_EQ(failure([&] { join.run(); }), "disk gone");
  EXPECT_EQ(sorted_texts(join.run()), expected);
  // Breaks a run off after one block. The rescan that follows must not see rows left over from it.
  join.run(1);
  EXPECT_EQ(sorted_texts(join.run()), expected);
}

TEST_F(Joins, AllInnerTasksAreStoppedAndCounted) {
  Task join = join_task({Inner, InnerSide::Index, 4}, outer_rows);
  Task inner = lookup_in("all");
  // The id under which the work of the inner tasks is counted.
  uint64_t inner_id = inner.task_id = 99;
  join.children[inner_side] = std::make_shared<Task>(std::move(inner));
  auto session = SessionManger::get_instance().create_session();
  uint64_t id =
      runtime.spawn_task(std::move(join), std::make_shared<PlanConfig>(PlanConfig{.instrument = true}), session);
  while (runtime.task_next(id, 0)) continue;
  // The count is read after the end of the query, when the inner tasks have added their shares. In
  // batch mode the inner scans put out joined rows, so their sum is the size of the join.
  runtime.task_end(id);
  EXPECT_EQ(session->get_instrument(inner_id).value().ntuples, plain_join(Inner).size());
}

TEST_F(Joins, WithoutNestParametersOrInnerColumns) {
  add_table("few", rows_from(types, {"1|5|a", "2|5|b"}));
  Rows outer = rows_from({INT4}, {"9", "0"});
  for (uint64_t inner_tasks : {0, 1}) {
    Nestloop loop = nestloop({Inner, {}, inner_tasks});
    // The constant 25 selects child 1, the small table. If pruning went wrong, the rows of the
    // large table would appear in the result.
    Task pruned = task_of(append_pruned_by(literal(INT4, "25")), types, task_of(index_scan("all"), types),
                          task_of(index_scan("few"), types), task_of(index_scan("all"), types));
    EXPECT_EQ(
        row_texts(rows_of(run_task(task_of(loop, {}, source({INT4}, blocks_of({INT4}, outer)), std::move(pruned))))),
        (std::vector<std::string>{"9|1|5|a", "9|2|5|b", "0|1|5|a", "0|2|5|b"}));
  }

  // The inner side puts out no columns, so just the number of its rows counts. The outer row 9
  // fails the clause and comes once, while 0 matches both inner rows and comes twice.
  Nestloop loop = nestloop({Left});
  loop.join_clauses = less_than(outer_var(1, INT4), literal(INT4, "5"));
  Task join = task_of(loop, {}, source({INT4}, blocks_of({INT4}, outer)), task_of(seq_scan("few"), {}));
  EXPECT_EQ(row_texts(rows_of(run_task(std::move(join)))), (std::vector<std::string>{"9", "0", "0"}));
}

TEST_F(Joins, SemiAndAntiResultsAreTheOuterRowsToADirectVariable) {
  Rows outer = rows_from({INT4}, {"9", "0", "7"});
  for (uint64_t inner_tasks : {0, 1})
    for (auto [type, expected] : {std::pair(Semi, 0), {Anti, 7}}) {
      Nestloop loop = nestloop({type, {}, inner_tasks});
      // The clause looks at the outer row alone: 0 matches any inner row, 9 and 7 match none. The
      // semi join gives 0. The anti join gives 9 and 7, of which the other clause removes 9.
      loop.join_clauses = less_than(outer_var(1, INT4), literal(INT4, "5"));
      loop.other_clauses = less_than(var(1, INT4), literal(INT4, "8"));
      loop.target_list = {var(1, INT4)};
      Task join = task_of(loop, {INT4}, source({INT4}, blocks_of({INT4}, outer)), task_of(index_scan("all"), types));
      EXPECT_EQ(numbers(run_task(std::move(join))), std::vector{expected});
    }
}

TEST_F(Joins, ALongSearchForAMatchReadsMoreAndMoreRowsAtATime) {
  Nestloop loop = nestloop({Anti, InnerSide::Index, 1});
  loop.join_clauses = less_than(inner_var(2, INT4), outer_var(1, INT4));
  // No number is less than INT32_MIN, so the search goes through the whole inner table and the
  // anti join puts out its one row.
  Task join = task_of(loop, {INT4}, source({INT4}, {int4_block({INT32_MIN})}), task_of(index_scan("all"), types));
  EXPECT_EQ(Watched(std::move(join)).run().size(), 1);
  // Fewer than 40 calls for 6,000 rows means more than 150 rows a call on average.
  EXPECT_LT(fetches, 40);  // of 6,000 rows
}

TEST_F(Joins, RepeatALongTextOnlyForMatchesAndInShortBlocks) {
  const Rows outer = {{cell(INT4, "3"), {}, cell(BINARY, std::string(600 << 10, 'x'))}};
  for (uint64_t inner_tasks : {0, 1}) {
    Nestloop loop = nestloop({Inner, {}, inner_tasks});
    loop.nest_params = {{0, outer_var(1, INT4)}};
    // Makes the clause look at the long text itself, with the key compared after it. The text must
    // be readable there without being repeated for rows that don't match.
    Expr has_text = call("<>(text,text)", {literal(BINARY, ""), outer_var(3, BINARY)}, BOOL, "utf8mb4_bin");
    Expr same_key = call("=(int4,int4)", {outer_var(1, INT4), inner_var(1, INT4)});
    loop.join_clauses = std::make_shared<ScalarBool>(ExprList{has_text, same_key}, BoolType::AND);
    IndexScan inner = index_scan("all");
    if (inner_tasks > 0) inner.scankeys = k_in({param(0)});  // without them, 2.5 GB would lie beside each inner block
    Task join = task_of(loop, {}, source(types, blocks_of(types, outer)), task_of(std::move(inner), types));
    std::ptrdiff_t rows = 0;
    // Takes the blocks one by one, so that they needn't be held in memory together.
    run_task(std::move(join), {}, [&](DataBlock block) {
      EXPECT_LT(text_bytes(block, 0, block.num_rows()), 2 * full_block_text);
      rows += block.num_rows();
    });
    EXPECT_EQ(rows, std::ranges::count_if(inner_rows, [](const Row& row) { return row[0] && number(row[0]) == 3; }));
  }
}

/// An inner side with one batch to join, and the test in the place of the loop.
class Batch {
 public:
  // Open to the tests, which read from the receiver, move it away or drop it. It holds one output.
  Channel<TaskOutput> output{1};

  Batch(JoinType type, Task inner, const Rows& keys)
      : inner_(Task::launch(std::make_shared<Task>(std::move(inner)), std::make_shared<PlanConfig>(), watch())) {
    auto loop = std::make_shared<Nestloop>(nestloop({type}));
    // The keys have a single column, so both parameters of lookup_in come from it.
    loop->nest_params = {{0, outer_var(1, INT4)}, {3, outer_var(1, INT4)}};
    // Takes the first block, so the keys must fit into one.
    batch_ = std::make_shared<NLJoinBatch>(loop, blocks_of({INT4}, keys)[0]);
  }

  // Four slots, since the highest parameter id is 3. The run goes on after this returns, and
  // stop() waits for it.
  void start() { block_on(Task::exec(inner_, TaskArg(output.sender, {ParamList(4), nullptr}).with_nl_batch(batch_))); }
  /// Waits for the end of the run.
  void stop() { block_on(Task::async_stop(inner_)); }

 private:
  TaskCommands inner_;
  std::shared_ptr<NLJoinBatch> batch_;
};

TEST_F(Joins, LookupsThatFindNothingEndWithTheirReader) {
  constexpr int outer_count = 1000;
  for (JoinType type : {Inner, Left, Semi, Anti}) {
    // No inner row has the key 1000. An inner or semi join therefore has nothing to send and can't
    // learn from a failed send that its reader has left.
    Batch batch(type, lookup_in("all"), Rows(outer_count, {cell(INT4, "1000")}));
    // The receiver has to lie here before the run starts, because a cursor drops it during its
    // second fetch.
    leaving_reader = std::move(batch.output.receiver);
    mishap = Mishap::ReaderLeaves;
    batch.start();
    batch.stop();
    EXPECT_GT(seeks, 0);
    // The run must end within a tenth of the lookups. The check above makes sure that it began at
    // all.
    EXPECT_LT(seeks, outer_count / 10) << "type " << int(type);
  }
}

TEST_F(Joins, AnAppendHandsABatchToOnlySomeChildrenAtOnce) {
  constexpr int children = 3 * most_scans_at_once;
  // With all blocks wanted, each child gets its turn. With one wanted, most children must remain
  // unopened.
  for (int wanted : {children, 1}) {
    Task append = task_of(Append(), inner_types);
    for (int i = 0; i < children; i++) append.add(lookup_in("all"));
    Batch batch(Inner, std::move(append), rows_from({INT4}, {"3"}));
    batch.start();
    for (int i = 0; i < wanted; i++) block_of(block_on(batch.output.receiver.next()).value());
    batch.output.receiver = {};
    // Waits for the children at work, so that the count below is final.
    batch.stop();
    // A child ends when its one block is read or lies in the channel.
    EXPECT_LE(opened, wanted + 1 + most_scans_at_once);
  }
}

TEST_F(Joins, ARowLimitAsksForOneInnerTask) {
  Task limit = task([](PlanExecuteContext& ctx) -> Async<void> {
    // The limit is a hint, and this task reads on past it. The join may answer with fewer inner
    // tasks but must still give its full result.
    Input input = co_await start_child(ctx, {.row_limit = 1});
    while (auto block = co_await next_block(ctx, input)) co_await send(ctx, *block);
  });
  limit.add(join_task({Inner, InnerSide::Index, 4}, outer_rows));
  EXPECT_EQ(sorted_texts(Watched(std::move(limit)).run()), plain_join(Inner));
  EXPECT_EQ(opened, 1);
}

TEST_F(Joins, EndWithTheirReaderOrTheirOuterSide) {
  for (uint64_t inner_tasks : {0, 4}) {
    Join join{Inner, InnerSide::Append, inner_tasks};
    EXPECT_EQ(failure([&] { run_task(join_task(join, outer_rows, Then::Fails)); }), "source failed");
    // These outer sides don't end by themselves. One block is read, and then the destructor of
    // Watched has to bring the query to its end.
    for (Then then : {Then::Repeats, Then::Waits})
      EXPECT_FALSE(Watched(join_task(join, outer_rows, then)).run(1).empty());
  }
}

TEST_F(Lookup, ACursorIsKeptUnlessItsRunFails) {
  Task scans[] = {task_of(seq_scan("all"), types), task_of(index_scan("all"), types),
                  task_of(index_scan("all", 4), types)};
  for (Task& task : scans) {
    Watched scan(std::move(task));
    scan.run();
    EXPECT_EQ(scan.run().size(), inner_rows.size());
    EXPECT_EQ(opened, 1);
    mishap = Mishap::Fails;
    EXPECT_EQ(failure([&] { scan.run(); }), "disk gone");
    EXPECT_EQ(scan.run().size(), inner_rows.size());
    // The failed run gave up its cursor, so the next one opened a second. The successful runs
    // before it shared the first.
    EXPECT_EQ(opened, 2);
    scan.run(1);
    EXPECT_EQ(scan.run().size(), inner_rows.size());
  }
}

/// What a query fails with after the mishap.
std::string ending(Mishap what, Task task) {
  Watched query(std::move(task));
  // Set after Watched has changed the watched session. Before that, a late task of the previous
  // query could take the mishap.
  mishap = what;
  return failure([&] { query.run(); });
}

TEST_F(Lookup, Mishaps) {
  using enum Mishap;
  EXPECT_EQ(ending(ReportsFault, task_of(seq_scan("all"), types)), "bad page");
  EXPECT_EQ(ending(BreaksDown, task_of(seq_scan("all"), types)), "reader broke");
  // This mishap acts in scan() and not in fetch(), so it also shows that the parallel index scan
  // reads that way.
  EXPECT_EQ(ending(BreaksDown, task_of(index_scan("all", 4), types)), "reader broke");
  EXPECT_EQ(ending(Fails, join_task({Left}, outer_rows)), "disk gone");
  EXPECT_EQ(ending(Fails, join_task({Anti, InnerSide::Index, 1}, outer_rows)), "disk gone");
  EXPECT_EQ(ending(Fails, join_task({Inner, InnerSide::Append, 1}, outer_rows)), "disk gone");

  // The wordings of a cancel differ from place to place and are compared exactly, so they tell
  // which node noticed the flag.
  EXPECT_EQ(ending(Canceled, task_of(seq_scan("all"), types)), "task canceld");
  EXPECT_EQ(ending(Canceled, task_of(index_scan("all"), types)), "task canceld");
  EXPECT_EQ(ending(Canceled, task_of(index_scan("all", 4), types)), "task canceld");
  EXPECT_EQ(ending(Canceled, join_task({Semi, InnerSide::Index, 1}, outer_rows)), "task canceld");
  EXPECT_EQ(ending(Canceled, join_task({Inner, InnerSide::Index, 1}, outer_rows)), "Task canceled");
  // Here no lookup finds enough rows to look at the flag, so the loop itself does.
  EXPECT_EQ(ending(Canceled, join_task({Inner, InnerSide::Append, 1}, outer_rows)), "task canceled");
}

TEST_F(Lookup, TheLogNamesTheNodeThatNoticedACancel) {
  auto cancel_each = [] {
    // Set before the first query of the new process, whose log then takes up the filter.
    setenv("ENGINE_LOG", "engine::plan=info", 1);
    Task tasks[] = {task_of(seq_scan("all"), types), task_of(index_scan("all"), types),
                    task_of(index_scan("all", 4), types), join_task({Semi, InnerSide::Index, 1}, outer_rows),
                    join_task({Inner, InnerSide::Index, 1}, outer_rows)};
    for (Task& task : tasks) ending(Mishap::Canceled, std::move(task));
    // Leaves at once, without running the destructors of static objects while threads of the pool
    // may still use them.
    std::_Exit(0);
  };
  std::string lines;
  // One line for each task of cancel_each, in the same order. The pattern is anchored at both
  // ends, so a further line fails the test.
  for (std::string node : {"seqscan", "indexscan::indexscan", "indexscan::indexscan", "indexscan::batch_semianti",
                           "indexscan::batch_normal"})
    lines += "[^\n]* info engine::plan::" + node + " [^\n]*] Session is marked canceled, break loop..\n";
  GTEST_FLAG_SET(death_test_style, "threadsafe");  // a new process, whose log isn't set up yet
  EXPECT_EXIT(cancel_each(), testing::ExitedWithCode(0), "^" + lines + "$");
}

TEST(Append, PassesOnNumberedBlocksAndFailuresAsTheyAre) {
  Append append;
  // Applies to unnumbered blocks: the 2 of the last child becomes 0. The block numbered 7 keeps
  // its 1, which shows that it passes untouched.
  append.tlist = {literal(INT4, "0")};
  Task numbered = task([](PlanExecuteContext& ctx) { return send(ctx, int4_block({1}), 7); });
  uint64_t id = spawn_task(task_of(std::move(append), {INT4}, source({INT4}, {}, Then::Fails), std::move(numbered),
                                   source({INT4}, {int4_block({2})})));
  // The order among the children isn't fixed, so the outputs are compared without it. The failure
  // of one child must not hold back the others.
  std::multiset<std::string> outputs;
  while (auto output = runtime.task_next(id, 0)) {
    auto* data = std::get_if<DATABLOCK>(&*output);
    outputs.insert(data ? std::to_string(data->number) + ": " + row_text(rows_of({data->block})[0])
                        : std::get<ERR>(*output).error.detail());
  }
  runtime.task_end(id);
  EXPECT_EQ(outputs, (std::multiset<std::string>{"0: 0", "7: 1", "source failed"}));
  EXPECT_TRUE(run_task(task_of(Append(), {})).empty());
}

TEST(Append, StartsAScanWheneverThereIsRoomForIt) {
  constexpr uint64_t scan_id = 99;
  /// The first scans never end. Each sends one block.
  auto scans = [&](size_t count, size_t endless) {
    Task append = task_of(Append(), {INT4});
    for (size_t i = 0; i < count; i++) {
      // A scan that waits keeps its place for good, while one that ends makes room for the next.
      Task scan = source({INT4}, {int4_block({1})}, i < endless ? Then::Waits : Then::Ends);
      scan.task_id = scan_id;
      append.add(std::move(scan));
    }
    return append;
  };
  auto append = [](auto... children) { return task_of(Append(), {INT4}, std::move(children)...); };
  struct {
    Task task;
    uint64_t started;
  } cases[] = {
      {scans(100, 100), 16},
      {scans(100, 15), 100},
      {append(scans(31, 31), scans(31, 31)), 16},
      {append(scans(31, 0), scans(31, 31), scans(31, 31)), 31 + 16},
      {append(scans(7, 7), task_of(Projection(), {INT4}, scans(7, 7)), scans(7, 7)), 14},
  };
  for (auto& test : cases) {
    uint64_t id = spawn_task(std::move(test.task), {.instrument = true});
    // The blocks show that at least so many scans were started, and the count at the end shows
    // that there were no more.
    for (uint64_t i = 0; i < test.started; i++) block_of(runtime.task_next(id, 0).value());
    runtime.task_end(id, [&](Session& session) {
      EXPECT_EQ(session.get_instrument(scan_id).value().nloops, test.started) << "case " << &test - cases;
    });
  }
}

TEST(Series, CountsUpToTheLargestNumber) {
  Series series;
  // The end is excluded, so this gives 4097 numbers, which the function maps to 0 to 4096.
  // Counting must stop at INT32_MAX without stepping over it.
  series.from = INT32_MAX - 4097;
  series.to = INT32_MAX;
  *series.func = [](int32_t number) { return number - (INT32_MAX - 4097); };
  std::vector<DataBlock> blocks = run_task(task_of(series, {INT4}));
  std::vector<int32_t> expected(4097);
  std::iota(expected.begin(), expected.end(), 0);
  EXPECT_EQ(numbers(blocks), expected);
  EXPECT_EQ(blocks.size(), 2);
  // The function in the node can't be sent elsewhere, so writing the plan has to fail.
  EXPECT_EQ(failure([&] { wire::write(task_of(series, {INT4})); }), "This is a dummy serializer");

  // An end before the start is an empty range. The distance between the two doesn't fit into 32
  // bits.
  series.to = INT32_MIN;
  EXPECT_TRUE(run_task(task_of(series, {INT4})).empty());
}

}  // namespace
