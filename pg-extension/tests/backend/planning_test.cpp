// What the planner's side of the kinds of nodes stands on, as far as no query shows it.

#include "backend.hpp"
#include "cshim/kinds/custom_project.h"
#include "engine/tests/fixtures/failure.hpp"
#include "src/bind/bind.hpp"

namespace {

using Planning = Backend;

Node* column(AttrNumber number) { return as_node(makeVar(1, number, INT4OID, -1, InvalidOid, 0)); }

// `consider_startup` lets the server keep a path for its low startup cost alone, even if its total
// is higher.
RelOptInfo* relation(std::initializer_list<Node*> columns) {
  RelOptInfo* rel = makeNode(RelOptInfo);
  rel->consider_startup = true;
  rel->reltarget = create_empty_pathtarget();
  for (Node* column : columns) rel->reltarget->exprs = lappend(rel->reltarget->exprs, column);
  return rel;
}

// Sort order and parameters stay empty, as `makeNode` zeroes the node, so that only the two costs
// tell these paths apart.
Path* path(RelOptInfo* rel, Cost startup, Cost total) {
  CustomPath* result = makeNode(CustomPath);
  result->path.pathtype = T_CustomScan;
  result->path.parent = rel;
  result->path.pathtarget = rel->reltarget;
  result->path.rows = 1;
  result->path.startup_cost = startup;
  result->path.total_cost = total;
  return &result->path;
}

TEST_F(Planning, PathsNextToAShardCompeteAmongThemselves) {
  RelOptInfo* rel = relation({column(1), column(2)});
  EXPECT_TRUE(add_custom_path_precheck(rel, 0, 1000, NIL, nullptr, Side::Remote));
  // This path is cheaper than all that follow. They must survive nevertheless, in lists of their
  // own, and leave `pathlist` at its length of 1.
  add_path(rel, path(rel, 0, 1));
  Path *early = path(rel, 1, 200), *cheap = path(rel, 50, 100);
  add_remote_custom_path(rel, early);
  add_remote_custom_path(rel, path(rel, 2, 300));  // beaten by the first
  add_remote_custom_path(rel, cheap);
  EXPECT_EQ(list_length(rel->pathlist), 1);

  CustomRemotePaths* remote = get_remote_custom_paths(rel);
  ASSERT_EQ(list_length(remote->pathlists), 2);
  // The two cheapest paths are read only after this call. `early` starts at 1 and `cheap` ends at
  // 100, so neither beats the other.
  set_remote_cheapest(remote);
  EXPECT_EQ(remote->cheapest_startup_path, early);
  EXPECT_EQ(remote->cheapest_total_path, cheap);
  // Against `cheap`, with 50 and 100, a path of 51 and 102 loses on both costs. With a startup of
  // 50 it is no worse there, which is enough to pass.
  EXPECT_FALSE(add_custom_path_precheck(rel, 51, 102, NIL, nullptr, Side::Remote));
  EXPECT_TRUE(add_custom_path_precheck(rel, 50, 102, NIL, nullptr, Side::Remote));

  RelOptInfo *same = relation({}), *other = relation({});
  // With the same target the path is shared as it is and keeps `rel` as its parent. Another target
  // puts a projection on top, which adds nothing to the total of 100.
  copy_remote_custom_path(same, rel, rel->reltarget);
  copy_remote_custom_path(other, rel, relation({column(2)})->reltarget);
  EXPECT_EQ(get_remote_custom_paths(same)->cheapest_total_path->parent, rel);
  EXPECT_TRUE(CustomNode<CustomProject>::is_path(get_remote_custom_paths(other)->cheapest_total_path));
  EXPECT_EQ(get_remote_custom_paths(other)->cheapest_total_path->total_cost, 100);
}

TEST_F(Planning, AMotionCostsRowsOfAnyWidth) {
  RelOptInfo* rel = relation({});
  rel->reltarget->width = 1'400'000;  // a block of them has more than 2^32 bytes, in 4,096,000 packets
  create_custom_motion_path(rel, path(rel, 0, 0), 1);
  // The path below costs nothing, so the sum is the motion's own. Its single row is charged as a
  // whole block, whose size would wrap in 32 bits and give too few packets.
  EXPECT_EQ(linitial_node(Path, rel->pathlist)->total_cost, net_motion_penalty + 1 + 4'096'000);
}

// ---- what no plan has ----

TEST_F(Planning, ScansOfAShardNeedAMotion) {
  // The state is null, so `exec` has to raise its error before it reads from it.
  auto error_of_scan = [](TupleTableSlot* (*exec)(CustomScanState*)) { return error_of([=] { exec(nullptr); }); };
  EXPECT_EQ(error_of_scan(CustomNode<CustomSeqScan>::exec),
            "XX000 Bug! The custom seqscan cannot be executed on computer node.");
  EXPECT_EQ(error_of_scan(CustomNode<CustomIndexScan>::exec),
            "XX000 Bug! The custom indexscan cannot be executed on computer node.");

  CustomSeqScanState scan = {};
  scan.db = scan.table = pstrdup("");
  engine::TaskBuilder task(&scan, "sequence scan", {});
  EXPECT_EQ(failure([&] { engine::bind_custom_seqscan(&scan, task); }), "Missing Motion node on top of SeqScan");
}

TEST_F(Planning, ABinderLeavesOutNoTargetList) {
  NullTest* unknown = makeNode(NullTest);
  unknown->arg = reinterpret_cast<Expr*>(column(1));
  CustomScanState state = {};
  engine::TaskBuilder task(&state, "sequence scan", {});
  EXPECT_TRUE(task.targetlist(list_make1(column(1))));
  // A fault for the whole list, and not a shorter list: whoever reads the rows counts on two
  // columns.
  EXPECT_THROW(task.targetlist(list_make2(column(1), unknown)), engine::Fault);
}

}  // namespace
