// Queries with the nodes of an extension in them. The extension here offers a scan for every sharded table and makes up
// its rows: column c of row r is 100 * parameter + 10 * r + c, counting from 1.

#include <gtest/gtest.h>

#include <thread>

#include "host/host.h"
#include "host/server.hpp"

namespace {

using Lines = std::vector<std::string>;

// ---- the extension ----

struct {
  // Rows count from 1, so a fail_at or wait_at of 0 matches none. One beyond rows isn't reached
  // either, because next checks for the end first.
  int rows, fail_at, wait_at;
  bool above;  // offer the second kind
  bool trap;   // catch the failure on the way and raise it again, as an extension written in C++ does
} behaviour;

// The host hands out pointers to the CustomScanState and the callbacks cast them back, so css has
// to stay the first member.
struct MadeUpScanState {
  CustomScanState css;
  bool started;
  Datum parameter;
  int row;
};

std::vector<ResourceOwner> started;  // by scans that have not ended
std::vector<std::string> scanned_sql;
int columns_asked_for;  // of the last scan that was planned

extern const CustomExecMethods exec_methods;

// Allocates the larger struct itself, since makeNode would give room for a plain CustomScanState
// only. newNode zeroes the memory: the scan begins as not started, at row 0 and with parameter 0.
Node* create_state(CustomScan*) {
  auto state = reinterpret_cast<MadeUpScanState*>(newNode(sizeof(MadeUpScanState), T_CustomScanState));
  state->css.methods = &exec_methods;
  return reinterpret_cast<Node*>(state);
}
const CustomScanMethods scan_methods = {"Made-up scan", create_state};

// The slot takes its columns from custom_scan_tlist and not from the table, so it has one for each
// column that the SQL returns. The SQL is the first item of custom_private, where plan_scan puts
// it.
void begin(CustomScanState* node, EState* estate, int) {
  const CustomScan* plan = reinterpret_cast<CustomScan*>(node->ss.ps.plan);
  ExecInitScanTupleSlot(estate, &node->ss, ExecTypeFromTL(plan->custom_scan_tlist, false));
  scanned_sql.push_back(strVal(linitial(plan->custom_private)));
}

[[noreturn]] void fail(int row) {
  ereport(ERROR, (errcode(ERRCODE_NUMERIC_VALUE_OUT_OF_RANGE), errmsg("row %d is bad", row),
                  errcontext("%s:%d:%d", "scan", 1, 2)));
}

// sigsetjmp gives 0 at first, so fail raises its error and lands here again with another value.
// The outer handler must be back in place before the error is raised anew; otherwise the jump
// would lead to this same trap.
void fail_through_trap(int row) {
  sigjmp_buf trap, *outer = PG_exception_stack;
  PG_exception_stack = &trap;
  if (sigsetjmp(trap, 0) == 0) fail(row);
  PG_exception_stack = outer;
  pg_re_throw();
}

/// The value of the node's one parameter, after running an init plan that is still pending.
void read_parameter(MadeUpScanState* state) {
  EState* estate = state->css.ss.ps.state;
  // The lowest parameter the plan depends on, or a negative number if there is none. Such a
  // parameter goes before the caller's: params[0], which is $1, is read only without one.
  int id = bms_next_member(state->css.ss.ps.plan->allParam, -1);
  if (id >= 0) {
    ParamExecData* value = &estate->es_param_exec_vals[id];
    // A set execPlan means that the init plan hasn't run yet. Running it stores the result in
    // value, so value->value may be read only afterwards.
    if (value->execPlan) ExecSetParamPlan(static_cast<SubPlanState*>(value->execPlan), GetPerTupleExprContext(estate));
    state->parameter = value->value;
  } else if (estate->es_param_list_info) {
    state->parameter = estate->es_param_list_info->params[0].value;
  }
}

TupleTableSlot* next(ScanState* node) {
  auto state = reinterpret_cast<MadeUpScanState*>(node);
  // The parameter is read with the first row and not in begin, so that a pending init plan runs
  // only when its value is needed. The owner is noted before that, because the init plan can fail;
  // release then finds the entry to remove.
  if (!state->started) {
    state->started = true;
    started.push_back(CurrentResourceOwner);
    read_parameter(state);
  }
  TupleTableSlot* slot = ExecClearTuple(node->ss_ScanTupleSlot);
  if (++state->row > behaviour.rows) return nullptr;
  if (state->row == behaviour.fail_at) behaviour.trap ? fail_through_trap(state->row) : fail(state->row);
  if (state->row == behaviour.wait_at)
    while (true) CHECK_FOR_INTERRUPTS();
  // Values follow the place in the SQL, not in the table. For `SELECT c, b` without a parameter,
  // row 2 has c = 21 and b = 22; with parameter 10 the first value of row 1 is 1011.
  for (int i = 0; i < slot->tts_tupleDescriptor->natts; i++) {
    slot->tts_values[i] = Int32GetDatum(100 * DatumGetInt32(state->parameter) + 10 * state->row + i + 1);
    slot->tts_isnull[i] = false;
  }
  return ExecStoreVirtualTuple(slot);
}

TupleTableSlot* exec(CustomScanState* node) { return ExecScan(&node->ss, next, nullptr); }

void rescan(CustomScanState* node) {
  ExecScanReScan(&node->ss);
  auto state = reinterpret_cast<MadeUpScanState*>(node);
  // A nested loop may have changed the parameter by now, so it is read again. A scan that hasn't
  // begun leaves this to its first row.
  if (state->started) read_parameter(state);
  state->row = 0;
}

void end(CustomScanState* node) {
  ExecClearTuple(node->ss.ss_ScanTupleSlot);
  ExecFreeExprContext(&node->ss.ps);
  // Only a scan that was asked for a row has an entry in started. Without the check an unused scan
  // would take away another's.
  if (reinterpret_cast<MadeUpScanState*>(node)->started) started.pop_back();
}

// instrument is there only when the statement is analysed. The host prints the node's count after
// this call, so the 1000 shows up in place of the rows that were really returned.
void explain(CustomScanState* node, List*, ExplainState* es) {
  if (node->ss.ps.instrument) node->ss.ps.instrument->ntuples = 1000;  // an extension's own count
  ExplainPropertyInteger("Parallelism", nullptr, 8, es);
}

// A second kind of node stands above the scan of every subquery and passes its rows on.

void begin_above(CustomScanState* node, EState* estate, int eflags) {
  node->custom_ps = list_make1(ExecInitNode(outerPlan(node->ss.ps.plan), estate, eflags));
}

TupleTableSlot* next_from_below(ScanState* node) {
  return ExecProcNode(linitial_node(PlanState, reinterpret_cast<CustomScanState*>(node)->custom_ps));
}

TupleTableSlot* exec_above(CustomScanState* node) { return ExecScan(&node->ss, next_from_below, nullptr); }

void rescan_above(CustomScanState* node) {
  PlanState* below = linitial_node(PlanState, node->custom_ps);
  // With changed parameters the child starts over by itself when ExecProcNode is next called, so
  // ExecReScan is called here only without them. The set is copied because each node frees its
  // own.
  below->chgParam = bms_copy(node->ss.ps.chgParam);
  if (!below->chgParam) ExecReScan(below);
}

void end_above(CustomScanState* node) { ExecEndNode(linitial_node(PlanState, node->custom_ps)); }

const CustomExecMethods exec_methods_above = {.CustomName = "Pass on",
                                              .BeginCustomScan = begin_above,
                                              .ExecCustomScan = exec_above,
                                              .EndCustomScan = end_above,
                                              .ReScanCustomScan = rescan_above};

Node* create_state_above(CustomScan*) {
  CustomScanState* state = makeNode(CustomScanState);
  state->methods = &exec_methods_above;
  return reinterpret_cast<Node*>(state);
}
const CustomScanMethods scan_methods_above = {"Pass on", create_state_above};

Plan* plan_above(PlannerInfo*, RelOptInfo*, CustomPath* path, List* tlist, List*, List* children) {
  if (!tlist) tlist = make_tlist_from_pathtarget(path->path.pathtarget);  // below a projection
  // This node gets no filter: the subquery scan below, its one child, applies the conditions.
  // custom_scan_tlist describes the rows that come up, and as it equals the target list they pass
  // unchanged.
  CustomScan* scan = makeNode(CustomScan);
  scan->scan.plan.targetlist = tlist;
  scan->scan.plan.lefttree = static_cast<Plan*>(linitial(children));
  scan->custom_scan_tlist = copyObject(tlist);
  scan->methods = &scan_methods_above;
  return &scan->scan.plan;
}
const CustomPathMethods path_methods_above = {"Pass on", plan_above, nullptr};

void offer_above(PlannerInfo* root, RelOptInfo* rel) {
  const RelOptInfo* final_rel = fetch_upper_rel(rel->subroot, UPPERREL_FINAL, nullptr);
  ListCell* cell;
  foreach (cell, final_rel->pathlist) {
    if (!IsA(lfirst(cell), CustomPath)) continue;
    SubqueryScanPath* below = create_subqueryscan_path(root, rel, lfirst_node(Path, cell), NIL, rel->lateral_relids);
    CustomPath* path = makeNode(CustomPath);
    path->path = below->path;
    // The struct copy brought along the tag of a SubqueryScanPath, so both type fields are set
    // anew. A fifth off the cost, 80 for 100, lets add_path prefer this path to a plain subquery
    // scan.
    path->path.type = T_CustomPath;
    path->path.pathtype = T_CustomScan;
    path->path.startup_cost *= 0.8;
    path->path.total_cost *= 0.8;
    path->custom_paths = list_make1(below);
    path->methods = &path_methods_above;
    add_path(rel, &path->path);
  }
}

const CustomExecMethods exec_methods = {.CustomName = "Made-up scan",
                                        .BeginCustomScan = begin,
                                        .ExecCustomScan = exec,
                                        .EndCustomScan = end,
                                        .ReScanCustomScan = rescan,
                                        .ExplainCustomScan = explain};

Plan* plan_scan(PlannerInfo*, RelOptInfo* rel, CustomPath* path, List* tlist, List*, List* children) {
  columns_asked_for = list_length(tlist);
  Plan* child = static_cast<Plan*>(linitial(children));
  RemotePlan* remote = reinterpret_cast<RemotePlan*>(IsA(child, Result) ? child->lefttree : child);
  CustomScan* scan = makeNode(CustomScan);
  scan->scan.plan.targetlist = tlist;
  scan->scan.plan.qual = remote->scan.plan.qual;
  scan->scan.scanrelid = rel->relid;
  scan->flags = path->flags;
  // Parameters must stand in custom_exprs for the planner to see them and enter them in allParam,
  // where read_parameter looks.
  scan->custom_exprs = list_make2(nullptr, remote->params);
  scan->custom_private = list_make2(makeString(remote->prepared_sql), remote->param_locations);
  ListCell* cell;
  foreach (cell, remote->scan_list) {
    AttrNumber number = static_cast<AttrNumber>(list_length(scan->custom_scan_tlist) + 1);
    scan->custom_scan_tlist = lappend(scan->custom_scan_tlist, makeTargetEntry(static_cast<Expr*>(lfirst(cell)), number,
                                                                               psprintf("var%d", number), false));
  }
  scan->methods = &scan_methods;
  return &scan->scan.plan;
}
const CustomPathMethods path_methods = {"Made-up scan", plan_scan, nullptr};

void offer_scan(PlannerInfo* root, RelOptInfo* rel, Index, RangeTblEntry* entry) {
  if (entry->rtekind == RTE_SUBQUERY && behaviour.above) return offer_above(root, rel);
  // add_path can drop and free paths of rel->pathlist, so the offers are gathered first and added
  // only when the loop over that list is done.
  List* offered = NIL;
  ListCell* cell;
  foreach (cell, rel->pathlist) {
    if (!IsA(lfirst(cell), RemotePath)) continue;
    CustomPath* path = makeNode(CustomPath);
    path->path = *lfirst_node(Path, cell);
    path->path.type = T_CustomPath;
    path->path.pathtype = T_CustomScan;
    path->path.startup_cost *= 0.9;
    path->path.total_cost *= 0.9;
    // custom_paths holds a copy because add_path may free the dearer RemotePath, while the plan
    // for this path is still to be made from it.
    path->custom_paths = list_make1(memcpy(palloc(sizeof(RemotePath)), lfirst(cell), sizeof(RemotePath)));
    path->methods = &path_methods;
    offered = lappend(offered, path);
  }
  foreach (cell, offered) add_path(rel, lfirst_node(Path, cell));
}

/// Forgets the scans of a statement that ended without ending them.
void release(ResourceReleasePhase phase, bool, bool, void*) {
  // When a statement succeeds, end has taken the entries off already. After an error the ends are
  // skipped, and all entries of the owner being released go at once. Acting in one of the phases
  // is enough.
  if (phase == RESOURCE_RELEASE_AFTER_LOCKS) std::erase(started, CurrentResourceOwner);
}

// ---- the tests ----

class Extension : public testing::Test {
 protected:
  static void SetUpTestSuite() {
    host::Server server;
    server.create_table({.name = "shop.orders", .columns = {{"a", "int4"}, {"b", "int4"}, {"c", "int4"}}, .shard = 1});
    server.create_table({.name = "shop.local",
                         .columns = {{"id", "int4"}, {"word", "text"}},
                         .contents = {{"10", "ten"}, {"20", "twenty"}}});
    set_rel_pathlist_hook = offer_scan;
    RegisterResourceReleaseCallback(release, nullptr);
  }

  void SetUp() override {
    behaviour = {.rows = 3, .fail_at = 0, .wait_at = 0, .above = false, .trap = false};
    scanned_sql.clear();
  }

  Lines run(const std::string& query, const std::vector<host::Parameter>& parameters = {}) {
    return server.run(query, parameters).lines();
  }

  host::Server server;
};

TEST_F(Extension, ColumnsAndFiltersFindTheirPlaces) {
  // The SQL returns the needed columns in the order of their use; what it can't filter and compute is done here.
  const char* query = "SELECT c + 100 AS sum, b FROM orders WHERE a = 0 AND b * 2 > 30 AND true";
  // Row 1 has b = 12, and 24 isn't above 30, so it is dropped here. `a = 0` went out with the SQL,
  // and the made-up rows take no notice of it.
  EXPECT_EQ(run(query), Lines({"121|22", "131|32"}));
  EXPECT_EQ(scanned_sql, Lines({"SELECT `c`, `b` FROM `shop`.`orders` WHERE `a` = 0"}));
  EXPECT_EQ(server.explain(query),
            "Result  (cost=90.90..118.39 rows=2 width=8)\n"
            "  One-Time Filter: t\n"
            "  ->  Custom Scan (Made-up scan) on orders  (cost=90.90..118.38 rows=2 width=8)\n"
            "        Filter: ((b * 2) > 30)\n"
            "        Parallelism: 8\n");
}

TEST_F(Extension, AProjectionReplacesTheTargetList) {
  EXPECT_EQ(run("SELECT b, a FROM orders LIMIT 1"), Lines({"11|12"}));
  EXPECT_EQ(columns_asked_for, 2);
  EXPECT_EQ(run("SELECT b + a FROM orders LIMIT 1"), Lines({"23"}));
  EXPECT_EQ(columns_asked_for, 0);
}

TEST_F(Extension, SubqueryScansStayOnlyWhereTheyWork) {
  struct {
    const char* query;
    bool stays;
    Lines rows;
  } cases[] = {
      {"SELECT b, a FROM (SELECT b, a FROM orders) s", false, {"11|12", "21|22", "31|32"}},
      {"SELECT a, b FROM (SELECT b, a FROM orders) s", true, {"12|11", "22|21", "32|31"}},
      {"SELECT b, a FROM (SELECT b, a FROM orders) s WHERE s.a > 22", true, {"31|32"}},
      {"SELECT a + b FROM (SELECT b, a FROM orders) s", true, {"23", "43", "63"}},
      {"SELECT s.a FROM local, LATERAL (SELECT a FROM orders WHERE a > id) s WHERE id = 20",
       false,
       {"2011", "2021", "2031"}},
  };
  // The extra node must change neither the rows nor whether the subquery scan stays. That scan
  // goes where the outer list repeats the inner one and nothing is left to filter.
  for (const auto& test : cases)
    for (bool above : {false, true}) {
      behaviour.above = above;
      std::string explained = server.explain(test.query);
      EXPECT_EQ(explained.find("Subquery Scan") != std::string::npos, test.stays) << explained;
      EXPECT_EQ(explained.find("Custom Scan (Pass on)") != std::string::npos, above) << explained;
      EXPECT_EQ(run(test.query), test.rows) << explained;
    }
}

TEST_F(Extension, ParametersArrive) {
  behaviour.rows = 2;
  // From the outer row of a nested loop: the scan starts over for each.
  std::string lateral = "SELECT word, a FROM local, LATERAL (SELECT a FROM orders WHERE a > id + 1) o";
  // The parameter is id and not id + 1: 100 * 10 + 11 is 1011, where a parameter of 11 would give
  // 1111.
  EXPECT_EQ(run(lateral), Lines({"ten|1011", "ten|1021", "twenty|2011", "twenty|2021"}));
  EXPECT_EQ(run(lateral + " WHERE a > id AND a < id * 102"), Lines({"ten|1011", "twenty|2011", "twenty|2021"}));
  // From the row for which a sub-select is evaluated.
  EXPECT_EQ(run("SELECT (SELECT max(a) FROM orders WHERE a > id) FROM local"), Lines({"1021", "2021"}));
  // From an init plan that runs when the scan asks for the value.
  EXPECT_EQ(run("SELECT a FROM orders WHERE a < (SELECT id FROM local WHERE word = 'ten')"), Lines({"1011", "1021"}));
  // Without the WHERE the sub-select returns two rows, and its init plan fails in the midst of the
  // scan's first call.
  EXPECT_THROW(run("SELECT a FROM orders WHERE a < (SELECT id FROM local)"), host::Error);
  // From the caller.
  EXPECT_EQ(run("SELECT a FROM orders WHERE a < $1", {{"int4", "7"}}), Lines({"711", "721"}));
  EXPECT_EQ(scanned_sql.back(), "SELECT `a` FROM `shop`.`orders` WHERE `a` < ?");
}

TEST_F(Extension, FailuresLeaveNothingBehind) {
  auto query = "SELECT a FROM orders";
  // One run ahead, so that what is allocated once and kept doesn't count as a leak.
  run(query);
  Size before = MemoryContextMemAllocated(TopMemoryContext);
  for (int i = 0; i < 2000; i++) {
    behaviour.fail_at = i % 4;  // 0: not at all
    behaviour.trap = i % 3 == 0;
    try {
      EXPECT_EQ(run(query).size(), 3u);
      EXPECT_EQ(behaviour.fail_at, 0);
    } catch (const host::Error& error) {
      EXPECT_EQ(error.sqlstate + " " + error.message + " at " + error.context,
                "22003 row " + std::to_string(behaviour.fail_at) + " is bad at scan:1:2");
    }
    ASSERT_TRUE(started.empty());
  }
  scanned_sql.clear();
  EXPECT_EQ(MemoryContextMemAllocated(TopMemoryContext), before);
  EXPECT_EQ(server.take_notices(), Lines());
}

TEST_F(Extension, CancelEndsTheStatement) {
  behaviour.wait_at = 2;
  std::string sqlstate;
  {
    // One cancel could come before the statement has begun and be lost, so they are sent without
    // pause. The end of the block stops and joins the thread before the state is checked.
    std::jthread impatient([this](std::stop_token stop) {
      while (!stop.stop_requested()) server.cancel();
    });
    try {
      run("SELECT a FROM orders");
    } catch (const host::Error& error) {
      sqlstate = error.sqlstate;
    }
  }
  EXPECT_EQ(sqlstate, "57014");
  EXPECT_TRUE(started.empty());
  behaviour.wait_at = 0;
  EXPECT_EQ(run("SELECT a FROM orders").size(), 3u);
}

TEST_F(Extension, ExplainAnalyzeAsksTheExtensionFirst) {
  std::string explained = server.explain_analyze("SELECT b FROM (SELECT b FROM orders) s WHERE b > 11");
  // The subquery scan counts for itself: of 11, 21 and 31 two are above 11. The scan below reports
  // the 1000 set by explain, though it returned 3 rows.
  EXPECT_NE(explained.find("rows=2 loops=1)\n  Filter: (b > 11)\n  ->  Custom Scan (Made-up scan) on orders"),
            std::string::npos)
      << explained;
  EXPECT_NE(explained.find("rows=1000 loops=1)\n        Parallelism: 8\n"), std::string::npos) << explained;
  EXPECT_EQ(
      server.explain_analyze("SELECT b FROM orders LIMIT 2", {}, host::Server::Format::Yaml),
      "- Node Type: Limit\n  Total Cost: 91.97\n  Plan Rows: 2\n  Actual Rows In All: 2\n  Actual Loops: 1\n  Plans:\n"
      "  - Node Type: Custom Scan (Made-up scan)\n    Relation Name: orders\n    Total Cost: 124.20\n    Plan Rows: "
      "1000\n"
      "    Actual Rows In All: 1000\n    Actual Loops: 1\n    Parallelism: 8\n");
}

}  // namespace
