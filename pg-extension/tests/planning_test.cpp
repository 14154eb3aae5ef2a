// What the planner's side of the kinds of nodes stands on.

#include "cshim/execution/shard.h"
#include "cshim/kinds/all.h"
#include "cshim/planning/clauses.h"
#include "cshim/planning/join_inputs.h"
#include "cshim/planning/remote_paths.h"
#include "cshim/planning/target_list.h"
#include "exports.h"
#include "host/base/protect.hpp"
#include "host/catalog/entries.hpp"
#include "host/catalog/tables.hpp"
#include "src/bind/bind.hpp"
#include "testing/storage_node.hpp"
#include "tests/fixtures/host_failure.hpp"
#include "tests/fixtures/host_memory.hpp"

namespace {

using Planning = HostMemory;

// A plain int4 column: no type modifier, no collation, and of the query itself rather than an
// outer one.
Node* var(Index relation, AttrNumber column) {
  return reinterpret_cast<Node*>(makeVar(relation, column, INT4OID, -1, InvalidOid, 0));
}

// Takes the operator on two int4 values and its result type from the catalog, so "+" gives an int4
// and "<" a bool. The other fields stay zero, among them the id of the function, so code under
// test can't count on it.
Node* op(const char* name, Node* left, Node* right) {
  OpExpr* expr = makeNode(OpExpr);
  expr->opno = host::operator_id(name, INT4OID, INT4OID);
  expr->opresulttype = host::operator_row(expr->opno)->oprresult;
  expr->args = list_make2(left, right);
  return reinterpret_cast<Node*>(expr);
}

// Whatever the tag, the node gets the zeroed room of a CustomScan, so code that casts it to that
// type stays within its memory. Target entries are numbered from 1 in the order given, and the
// expected references rely on these numbers.
Plan* plan_of(NodeTag tag, std::initializer_list<Node*> columns) {
  Plan* plan = reinterpret_cast<Plan*>(newNode(sizeof(CustomScan), tag));
  for (Node* column : columns) {
    AttrNumber number = static_cast<AttrNumber>(list_length(plan->targetlist) + 1);
    plan->targetlist =
        lappend(plan->targetlist, makeTargetEntry(reinterpret_cast<Expr*>(column), number, nullptr, false));
  }
  return plan;
}

/// The columns that an expression reads: "65001.2 65000.1".
std::string columns_of(Node* expr) {
  std::string text;
  ListCell* cell;
  // With no flags, only plain columns are accepted; an aggregate or a placeholder in the
  // expression is an error. Columns come in the order in which they stand, left to right, and
  // duplicates are kept.
  foreach (cell, pull_var_clause(expr, 0)) {
    const Var* var = lfirst_node(Var, cell);
    text += (text.empty() ? "" : " ") + std::to_string(var->varno) + "." + std::to_string(var->varattno);
  }
  return text;
}

// 65001 stands for the outer (left) plan and 65000 for the inner (right) one; the number after the
// dot is a position in that plan's target list.
TEST_F(Planning, ReferencesNameThePlansBelow) {
  Plan* join = plan_of(T_CustomScan, {});
  join->lefttree = plan_of(T_CustomScan, {var(1, 4), op("+", var(1, 1), var(1, 2))});
  join->righttree = plan_of(T_CustomScan, {var(2, 1), var(1, 4)});
  // A sum that is there ready is taken whole, and the left side comes first.
  Node* expr = op("*", op("+", var(1, 1), var(1, 2)), op("+", var(2, 1), var(1, 4)));
  // The left sum is column 2 of the left plan and becomes one reference, 65001.2. Column 2.1 is
  // only on the right, as its first: 65000.1. Column 1.4 is on both sides, and the left one is
  // used: 65001.1.
  EXPECT_EQ(columns_of(fix_custom_expr_refs(expr, join)), "65001.2 65000.1 65001.1");
  // The expression passed in still has its old columns: the result is a copy, so a caller may use
  // the original again.
  EXPECT_EQ(columns_of(expr), "1.1 1.2 2.1 1.4");

  // For a subquery scan the column keeps its number, 7, although the target list has no such
  // entry. An append is searched like a plan below: 3.7 is its second entry, hence 65001.2.
  EXPECT_EQ(columns_of(fix_custom_expr_refs(var(3, 7), plan_of(T_SubqueryScan, {var(3, 1)}))), "65001.7");
  EXPECT_EQ(columns_of(fix_custom_expr_refs(var(3, 7), plan_of(T_Append, {var(3, 1), var(3, 7)}))), "65001.2");
}

// Sets the clause only. Everything else is zero until a test fills in what it needs: security
// level 0, not leakproof, no relations on either side.
RestrictInfo* restriction(Node* clause) {
  RestrictInfo* result = makeNode(RestrictInfo);
  result->clause = reinterpret_cast<Expr*>(clause);
  return result;
}

// `dear` calls two operators and `cheap` one, so `cheap` goes first. `secret` costs as little but
// has a higher security level and may leak, so it must wait until all clauses of lower levels have
// passed. `safe` has the same level, but being leakproof it may go by its cost. The list mixes
// bare clauses with wrapped ones, and both have to be accepted.
TEST_F(Planning, CheapClausesGoFirstUnlessTheyLeak) {
  Node* cheap = op("=", var(1, 1), var(1, 2));
  Node* dear = op("=", op("+", var(1, 1), var(1, 2)), var(1, 3));
  RestrictInfo *secret = restriction(cheap), *safe = restriction(cheap);
  secret->security_level = safe->security_level = 1;
  safe->leakproof = true;
  List* ordered = order_qual_clauses(nullptr, list_make4(secret, dear, safe, cheap));
  EXPECT_TRUE(equal(ordered, list_make4(safe, cheap, dear, secret))) << nodeToString(ordered);
}

TEST_F(Planning, JoinClausesBeginWithTheOuterSide) {
  RestrictInfo *right = restriction(op("<", var(1, 1), var(2, 1))),
               *switched = restriction(op("<", var(2, 1), var(1, 1)));
  right->left_relids = switched->right_relids = bms_make_singleton(1);
  right->right_relids = switched->left_relids = bms_make_singleton(2);
  // Relation 1 is the outer side. The first clause has it on the left already and is returned as
  // the same node. The second, 2.1 < 1.1, has to be turned round, and its operator with it: 1.1 >
  // 2.1.
  List* clauses = get_switched_clauses(list_make2(right, switched), bms_make_singleton(1));
  EXPECT_EQ(linitial(clauses), right->clause);
  EXPECT_TRUE(equal(lsecond(clauses), op(">", var(1, 1), var(2, 1))));
  // The flag describes the clause as it was written, before any switching.
  EXPECT_TRUE(right->outer_is_left);
  EXPECT_FALSE(switched->outer_is_left);
}

// Only the costs differ between these paths: all are unsorted, unparameterized and deliver the
// target of their relation. That leaves cost alone to decide which of them survive.
CustomPath* path(RelOptInfo* rel, Cost startup, Cost total) {
  CustomPath* result = makeNode(CustomPath);
  result->path.pathtype = T_CustomScan;
  result->path.parent = rel;
  result->path.pathtarget = rel->reltarget;
  result->path.startup_cost = startup;
  result->path.total_cost = total;
  return result;
}

RelOptInfo* relation(std::initializer_list<Node*> columns) {
  RelOptInfo* rel = makeNode(RelOptInfo);
  // Without this flag, a path that starts early but costs more in total would be dropped in favour
  // of the cheaper one.
  rel->consider_startup = true;
  rel->reltarget = makeNode(PathTarget);
  for (Node* column : columns) rel->reltarget->exprs = lappend(rel->reltarget->exprs, column);
  return rel;
}

TEST_F(Planning, PathsNextToAShardCompeteAmongThemselves) {
  RelOptInfo* rel = relation({var(1, 1), var(1, 2)});
  // Nothing has been added yet, so even a cost of 1000 is worth trying.
  EXPECT_TRUE(add_custom_path_precheck(rel, 0, 1000, NIL, nullptr, Side::Remote));
  // This path of the server's side costs less than all that follow. If the two sides were
  // compared, none of the remote paths would be left.
  add_path(rel, &path(rel, 0, 1)->path);
  // Neither beats the other: `early` starts at 1 but ends at 200, `cheap` starts at 50 and ends at
  // 100. Both have to be kept.
  Path *early = &path(rel, 1, 200)->path, *cheap = &path(rel, 50, 100)->path;
  add_remote_custom_path(rel, early);
  add_remote_custom_path(rel, &path(rel, 2, 300)->path);  // beaten by the first
  add_remote_custom_path(rel, cheap);
  // Still the one path from before: the remote paths are kept apart from the list that the server
  // chooses from.
  EXPECT_EQ(list_length(rel->pathlist), 1);

  CustomRemotePaths* remote = get_remote_custom_paths(rel);
  ASSERT_EQ(list_length(remote->pathlists), 2);
  set_remote_cheapest(remote);
  EXPECT_EQ(remote->cheapest_startup_path, early);
  EXPECT_EQ(remote->cheapest_total_path, cheap);
  // 51 and 102 are both above the 50 and 100 of `cheap`, so such a path can't win. With a start of
  // 50 it is no longer worse in both respects, and it is worth building.
  EXPECT_FALSE(add_custom_path_precheck(rel, 51, 102, NIL, nullptr, Side::Remote));
  EXPECT_TRUE(add_custom_path_precheck(rel, 50, 102, NIL, nullptr, Side::Remote));

  RelOptInfo *same = relation({}), *other = relation({});
  // With the same target the path is taken over as it is and still belongs to `rel`. With only one
  // of the two columns it gets a projection on top, which adds nothing to the cost of 100.
  copy_remote_custom_path(same, rel, rel->reltarget);
  copy_remote_custom_path(other, rel, relation({var(1, 2)})->reltarget);
  EXPECT_EQ(get_remote_custom_paths(same)->cheapest_total_path->parent, rel);
  EXPECT_TRUE(CustomNode<CustomProject>::is_path(get_remote_custom_paths(other)->cheapest_total_path));
  EXPECT_EQ(get_remote_custom_paths(other)->cheapest_total_path->total_cost, 100);
}

// ---- what the stand-in host never asks ----

TEST_F(Planning, AForeignTableHasNoRemotePaths) {
  RelOptInfo* rel = relation({});
  // One byte, just to have a pointer that isn't null: that alone marks the relation as foreign,
  // and it must not be read or called.
  rel->fdwroutine = static_cast<FdwRoutine*>(palloc(1));
  add_remote_custom_path(rel, &path(rel, 0, 1)->path);
  EXPECT_EQ(rel->fdw_private, nullptr);
  rel->fdw_private = palloc(1);  // the wrapper's own
  // For other relations this field holds the remote paths, so the wrapper's data must not be
  // mistaken for them.
  EXPECT_EQ(get_remote_custom_paths(rel), nullptr);
}

TEST_F(Planning, AMotionCostsRowsOfAnyWidth) {
  RelOptInfo* rel = relation({});
  rel->reltarget->width = 1'400'000;  // a block of them has more than 2^32 bytes, in 4,096,000 packets
  Path* rows = &path(rel, 0, 0)->path;
  rows->rows = 1;
  create_custom_motion_path(rel, rows, 1);
  // A block of 4096 rows has 4096 * 1,400,000 = 5,734,400,000 bytes, which is 4,096,000 packets of
  // 1400 bytes. In 32 bits the product would wrap round to 1,439,432,704 and the motion would look
  // far too cheap.
  EXPECT_EQ(linitial_node(Path, rel->pathlist)->total_cost, net_motion_penalty + 1 + 4'096'000);
}

TEST_F(Planning, ASemiJoinDeliversNoInnerColumn) {
  RelOptInfo *outer = relation({}), *inner = relation({});
  inner->relids = bms_make_singleton(2);
  JoinPathExtraData extra = {};
  auto offered = [&](Node* column) {
    // The planner's root is null, so the decision has to be made from the relations and their
    // columns alone.
    return JoinInputs{nullptr, relation({column}), outer, inner, JOIN_SEMI, &extra}.prepare();
  };
  EXPECT_TRUE(offered(var(1, 1)));
  // A semi join only asks whether a match exists. A target with a column of relation 2, the inner
  // side, can't be delivered, and the join isn't offered.
  EXPECT_FALSE(offered(var(2, 1)));
}

TEST_F(Planning, AnAppendIsFoundBelowAResult) {
  RelOptInfo* rel = relation({var(1, 1)});
  rel->reloptkind = RELOPT_UPPER_REL;
  Plan *append = plan_of(T_Append, {var(1, 1)}), *result = plan_of(T_Result, {var(1, 1)});
  result->lefttree = append;
  CustomPath* custom = CustomNode<CustomAppend>::path_over(rel, &path(rel, 0, 1)->path);
  // The child handed over is a Result with the Append underneath. The node has to look through it,
  // so that its left child is the Append itself.
  Plan* plan = CustomAppend::create_plan(nullptr, rel, custom, result->targetlist, NIL, list_make1(result));
  EXPECT_EQ(plan->lefttree, append);
}

TEST_F(Planning, ABinderLeavesOutNoTargetList) {
  NullTest* unknown = makeNode(NullTest);
  unknown->arg = reinterpret_cast<Expr*>(var(1, 1));
  CustomScanState state = {};
  engine::TaskBuilder task(&state, "sequence scan", {});
  // A plain column can be translated. A NULL test in the list can't, and then the whole task has
  // to fail: a target list left out quietly would deliver wrong columns.
  EXPECT_TRUE(task.targetlist(plan_of(T_CustomScan, {var(1, 1)})->targetlist));
  EXPECT_THROW(task.targetlist(plan_of(T_CustomScan, {var(1, 1), as_node(unknown)})->targetlist), engine::Fault);
}

TEST_F(Planning, NoRowIsRechecked) {
  auto answer_of = [](ExecScanRecheckMtd recheck) {
    // Both arguments are null, so the functions have to raise their error before they look at
    // either.
    return failure_of([=] { host::protect([=] { recheck(nullptr, nullptr); }); });
  };
  EXPECT_EQ(answer_of(CustomNode<CustomHashJoin>::recheck), "custom_scan_recheck not implemented!");
  EXPECT_EQ(answer_of(CustomNode<CustomSubqueryScan>::recheck), "custom_subquery_recheck not implemented!");
}

// ---- queries whose paths someone else meddles with ----

set_rel_pathlist_hook_type module_hook;
// The module's own hooks, kept here because the server's variables are overwritten by the tests.
// They are global since a hook is a plain function pointer: the lambdas that replace it can't
// capture anything.
create_upper_paths_hook_type module_upper_hook;

// The module is set up once in this process by calling its entry point directly. A test then puts
// a hook of its own around the module's, to change what the planner sees before or after it.
class Meddling : public testing::Test {
 protected:
  static void SetUpTestSuite() {
    host::Server started;
    // Sets the two hooks that are saved next, so the order matters. A server has to exist by then.
    _PG_init();
    module_hook = set_rel_pathlist_hook;
    module_upper_hook = create_upper_paths_hook;
  }
  void SetUp() override {
    // Undoes the hook of the test before, as the variables outlive each test.
    set_rel_pathlist_hook = module_hook;
    create_upper_paths_hook = module_upper_hook;
    server.set("extension.enable_custom_seqscan", "on");
    // The tests that only plan, or fail early, never need a storage node. One that reads rows has
    // to register a real one under the same number.
    server.add_shard(1, {"127.0.0.1", 1, "", ""});  // nobody listens there
    host::TableDefinition few = {.name = "shop.few", .columns = {{"id", "int4"}, {"word", "varchar(10)"}}, .shard = 1};
    server.create_table(few);
    few.name = "shop.keyed";
    few.primary_key = {"id"};
    server.create_table(few);
  }

  host::Server server;
};

TEST_F(Meddling, ScansOfAShardNeedAMotion) {
  set_rel_pathlist_hook = [](PlannerInfo* root, RelOptInfo* rel, Index index, RangeTblEntry* entry) {
    module_hook(root, rel, index, entry);
    // The cheapest path of the shard's side becomes the only path of the server's side, without
    // the motion that would bring its rows over. The remote paths are then cleared, so that no
    // proper plan can be built from them further up.
    rel->pathlist = list_make1(copy_custom_path(cheapest_remote_path(rel)));
    rel->fdw_private = nullptr;
  };
  // A bare scan is refused by its own node. Under count(*) the scan is part of a larger task, and
  // the engine notices the missing motion instead.
  std::pair<const char*, const char*> cases[] = {
      {"SELECT id FROM few", "Bug! The custom seqscan cannot be executed on computer node."},
      {"SELECT id FROM keyed", "Bug! The custom indexscan cannot be executed on computer node."},
      {"SELECT count(*) FROM few", "Internal error Missing Motion node on top of SeqScan "},
      {"SELECT count(*) FROM keyed", "Internal error Missing Motion node on top of IndexScan "}};
  for (auto [query, message] : cases) EXPECT_EQ(failure_of([&] { server.run(query); }), message);
}

TEST_F(Meddling, ATableLosesItsShard) {
  set_rel_pathlist_hook = [](PlannerInfo* root, RelOptInfo* rel, Index index, RangeTblEntry* entry) {
    module_hook(root, rel, index, entry);
    // The module has made its paths by now, so the table loses its shard between planning the scan
    // and looking the shard up.
    host::table(entry->relid)->rd_rel->relshardid = InvalidOid;
  };
  server.set("extension.enable_custom_seqscan", "off");
  EXPECT_EQ(failure_of([&] { server.run("SELECT id FROM few"); }), "relation 'few' has invalid shardid");
}

TEST_F(Meddling, TheGroupingOfAPartitionStaysWithTheServer) {
  auto is_offered = [&] {
    return server.explain("SELECT count(*) FROM few").find(CustomGroupAgg::name) != std::string::npos;
  };
  // Checked first without meddling; otherwise the absence below could have any other reason.
  EXPECT_TRUE(is_offered());
  create_upper_paths_hook = [](PlannerInfo* root, UpperRelationKind stage, RelOptInfo* input, RelOptInfo* output,
                               void* extra) {
    // The change is made before the module's hook runs, so the module sees the grouping of a
    // single partition and has to leave it alone.
    if (stage == UPPERREL_GROUP_AGG) output->reloptkind = RELOPT_OTHER_UPPER_REL;
    module_upper_hook(root, stage, input, output, extra);
  };
  EXPECT_FALSE(is_offered());
}

/// Has the scan deliver its columns in reverse, and a projection set them right.
void offer_projection(PlannerInfo* root, RelOptInfo* rel, Index index, RangeTblEntry* entry) {
  // The module's hook has to run first, as it fills the list whose first path is changed here.
  module_hook(root, rel, index, entry);
  CustomPath* scan = static_cast<CustomPath*>(linitial(rel->pathlist));
  ASSERT_TRUE(IsA(scan, CustomPath));
  PathTarget* reversed = makeNode(PathTarget);
  ListCell* cell;
  // Each column is put in front of those before it, so (id, word) becomes (word, id).
  foreach (cell, rel->reltarget->exprs) reversed->exprs = lcons(lfirst(cell), reversed->exprs);
  scan->path.pathtarget = reversed;
  rel->pathlist = list_make1(create_custom_project_path(rel, &scan->path, rel->reltarget));
}

/// Only other kinds put a projection on top of their paths.
TEST_F(Meddling, ProjectionsRun) {
  StorageNode node;
  node.run(
      "CREATE DATABASE shop; CREATE TABLE shop.few (id INT, word VARCHAR(10));"
      "INSERT INTO shop.few VALUES (1, 'one'), (2, 'two')");
  set_rel_pathlist_hook = offer_projection;
  // Replaces the address from SetUp, where nobody listens, with the node that was just started.
  server.add_shard(1, {node.host, node.port(), node.user, node.password});
  std::string query = "SELECT id, word FROM few";
  // The scan delivers (word, id), so the right order here is the work of the projection.
  EXPECT_EQ(server.run(query).lines(), std::vector<std::string>({"1|one", "2|two"}));
  // Conditions that are the same for every row are checked above the projection.
  std::string gated = query + " WHERE $1 = 1";
  EXPECT_EQ(server.run(gated, {{"int4", "1"}}).rows.size(), 2u);
  // The condition is false for every row, so the result is empty and not an error.
  EXPECT_EQ(server.run(gated, {{"int4", "2"}}).rows.size(), 0u);
  EXPECT_GT(get_mysql_snapshot_donor_thread(1, GetShardMasterNodeId(1)), 0u);
  // 33 characters cover the name of the node and the two blanks after it; the costs that follow
  // aren't compared.
  EXPECT_EQ(server.explain(query).substr(0, 33), "Custom Scan (Pipelined project)  ") << server.explain(query);
}

}  // namespace
