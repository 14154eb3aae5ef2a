// What an extension gets to see of planning. The one here only takes notes.

#include <gtest/gtest.h>

#include "host/executor/expression_text.hpp"
#include "host/executor/node_kind.hpp"
#include "host/host.h"
#include "host/planner/stages.hpp"
#include "host/sql/analyse.hpp"

namespace {

using host::as;
using host::each;
using host::Partitioning;
using Lines = std::vector<std::string>;

Lines calls;
/// What a test does with each table, beside the notes.
std::function<void(PlannerInfo*, RelOptInfo*)> on_table;

std::string names(PlannerInfo* root, Relids relids) {
  std::string text;
  for (int relid : host::members(relids))
    text += (text.empty() ? "" : "+") + std::string(planner_rt_fetch(relid, root)->eref);
  return text;
}

std::string listed(PlannerInfo* root, List* exprs) {
  return std::string("[") + host::expression_text(exprs, ", ", {root->parse->rtable, nullptr, false}) + "]";
}

/// Conditions of an outer join are marked with "ON", those that are the same for every row with "GATE".
std::string clauses(PlannerInfo* root, List* restrictions) {
  // The test for an outer join's condition comes first, so one that is also the same for every row
  // is marked ON.
  std::string text;
  for (RestrictInfo* restriction : each<RestrictInfo>(restrictions))
    text += std::string(!restriction->is_pushed_down  ? " ON "
                        : restriction->pseudoconstant ? " GATE "
                                                      : " ") +
            host::expression_text(list_make1(restriction->clause), "", {root->parse->rtable, nullptr, false});
  return text;
}

void note_relation(PlannerInfo* root, RelOptInfo* rel, Index index, RangeTblEntry* entry) {
  // The call comes when the paths are there but the cheapest isn't chosen yet, so one that
  // on_table adds can still win. Partitions must be finished before their parent.
  EXPECT_TRUE(rel->pathlist && !rel->cheapest_total_path && rel->relid == index);
  for (int i = 0; i < rel->nparts && !is_dummy_rel(rel); i++) EXPECT_TRUE(rel->part_rels[i]->cheapest_total_path);
  // The first match wins: `mid` is both a child of p and a parent, and is noted as a parent.
  calls.push_back(entry->eref +
                  std::string(is_dummy_rel(rel)   ? " dummy"
                              : entry->inh        ? " parent"
                              : IS_OTHER_REL(rel) ? " child"
                                                  : "") +
                  " " + listed(root, rel->reltarget->exprs) + clauses(root, rel->baserestrictinfo));
  if (on_table && entry->rtekind == RTE_RELATION) on_table(root, rel);
}

void note_join(PlannerInfo* root, RelOptInfo* joinrel, RelOptInfo* outer, RelOptInfo* inner, JoinType type,
               JoinPathExtraData* extra) {
  EXPECT_TRUE(joinrel->pathlist && outer->cheapest_total_path && inner->cheapest_total_path);
  // The order is that of JoinType, whose value is the index. A kind beyond these six would read
  // past the end.
  const char* types[] = {" inner ", " left ", " full ", " right ", " semi ", " anti "};
  calls.push_back(names(root, outer->relids) + types[type] + names(root, inner->relids) + " " +
                  listed(root, joinrel->reltarget->exprs) + clauses(root, extra->restrictlist));
}

/// The target of the first path, and with "over" the columns that a dummy projection hides.
std::string first_target(PlannerInfo* root, const RelOptInfo* rel) {
  // if_is gives null for another kind of path, which then shows its target alone. "[(x + 1)] over
  // [x]" is a projection to x + 1 on a path that was planned to return x.
  const Path* path = linitial_node(Path, rel->pathlist);
  const ProjectionPath* projection = if_is(ProjectionPath, path);
  return listed(root, path->pathtarget->exprs) +
         (projection && projection->dummypp ? " over " + listed(root, projection->subpath->pathtarget->exprs) : "");
}

// One hook serves all stages, and extra has another meaning in each, so it is read as
// GroupPathExtraData only for grouping. FINAL is noted for the outermost query alone, since a
// subquery has such a stage as well.
void note_stage(PlannerInfo* root, UpperRelationKind stage, RelOptInfo* input, RelOptInfo* output, void* extra) {
  if (stage == UPPERREL_SETOP)
    calls.push_back("SETOP " + names(root, output->relids) + " " + first_target(root, output));
  if (stage == UPPERREL_GROUP_AGG)
    calls.push_back("GROUP " + first_target(root, output) + " of " + first_target(root, input) + " " +
                    listed(root, as<List>(as<GroupPathExtraData>(extra)->havingQual)));
  if (stage == UPPERREL_ORDERED) calls.push_back("ORDER by " + std::to_string(list_length(root->sort_pathkeys)));
  if (stage == UPPERREL_FINAL && root->query_level == 1) calls.push_back("FINAL " + first_target(root, output));
}

class Hooks : public testing::Test {
 protected:
  static void SetUpTestSuite() {
    host::Server server;
    server.create_table({.name = "t.a",
                         .columns = {{"id", "int4"}, {"x", "int4", "", 10}, {"s", "varchar(9)"}},
                         .primary_key = {"id"},
                         .indexes = {{"by_s", {"s", "x"}}, {.name = "by_x", .columns = {"x"}, .hash = true}},
                         .shard = 1});
    server.create_table({.name = "t.b", .columns = {{"y", "int8"}}, .shard = 1});
    server.create_table({.name = "t.c", .columns = {{"z", "int4"}}, .shard = 2});
    // `mid` is divided again by w, which gives p two levels. The ranges leave a gap from 20 to 30.
    // The test of the pruning records counts on both.
    Partitioning by_word = {
        Partitioning::List,
        "w",
        {{.name = "t.u", .shard = 1, .values = {"u"}}, {.name = "t.v", .shard = 2, .values = {"v"}}}};
    server.create_table({.name = "t.p",
                         .columns = {{"k", "int4"}, {"w", "text"}},
                         .primary_key = {"k", "w"},
                         .rows = 1e6,
                         .partitioning = {Partitioning::Range,
                                          "k",
                                          {{.name = "t.low", .shard = 1, .to = "10"},
                                           {.name = "t.mid", .from = "10", .to = "20", .partitioning = by_word},
                                           {.name = "t.high", .shard = 2, .from = "30", .to = "40"}}}});
    set_rel_pathlist_hook = note_relation;
    set_join_pathlist_hook = note_join;
    create_upper_paths_hook = note_stage;
  }

  // What a test puts into on_table can refer to its local variables, so it has to go before
  // another test plans a query.
  void TearDown() override { on_table = nullptr; }

  std::string plan(const std::string& sql) {
    calls.clear();
    return server.explain(sql, {{"int4", "1"}});
  }

  host::Server server;
};

TEST_F(Hooks, AreCalledInTheirOrder) {
  // Joins are noted with the outer side first. An inner join therefore comes twice, and a left
  // join comes again as a right join with its sides exchanged, while the semi and anti joins here
  // are offered one way only. Constants are folded before: x > 1 + 1 arrives as x > 2.
  std::pair<const char*, Lines> cases[] = {
      {"SELECT count(*) FROM a, b WHERE id = y AND x > 1 + 1 AND $1 = 1",
       {"a [id] (x > 2)", "b [y]", "a inner b [] (id = y) GATE ($1 = 1)", "b inner a [] (id = y) GATE ($1 = 1)",
        "GROUP [count(*)] of [] []", "FINAL [count(*)]"}},
      // The inner join may come before the left one or after it; b and c never meet alone.
      {"SELECT s FROM a LEFT JOIN b ON id = y AND y > 0 AND x > 0 JOIN c ON z = x WHERE y <> 5",
       {"a [s, id, x]", "b [y] (y > 0)", "c [z]", "a left b [s, x] ON (id = y) ON (x > 0) (y <> 5)",
        "b right a [s, x] ON (id = y) ON (x > 0) (y <> 5)", "a inner c [s, id, x] (z = x)",
        "c inner a [s, id, x] (z = x)", "a+c left b [s] ON (id = y) ON (x > 0) (y <> 5)",
        "b right a+c [s] ON (id = y) ON (x > 0) (y <> 5)", "a+b inner c [s] (z = x)", "c inner a+b [s] (z = x)",
        "FINAL [s]"}},
      {"SELECT y FROM a LEFT JOIN b ON id = y WHERE y IS NULL",
       {"a [id]", "b [y]", "a anti b [y] ON (id = y)", "FINAL [y]"}},
      {"SELECT x + 1 FROM a WHERE id IN (SELECT y FROM b)",
       {"a [x, id]", "b [y]", "a semi b [x] (id = y)", "FINAL [(x + 1)] over [x]"}},
      {"SELECT sum(id), x FROM a GROUP BY x HAVING min(s) > 'a' ORDER BY 1, x, sum(id) LIMIT 1",
       {"a [id, x, s]", "GROUP [sum(id), x] of [x, id, s] over [id, x, s] [(min(s) > 'a')]", "ORDER by 2",
        "FINAL [sum(id), x]"}},
      {"SELECT w FROM p WHERE k < 15",
       {"low child [w] (k < 15)", "u child [w] (k < 15)", "v child [w] (k < 15)", "mid parent [w] (k < 15)",
        "high dummy [w] (k < 15)", "p parent [w] (k < 15)", "FINAL [w]"}},
      {"SELECT z FROM c UNION (SELECT 1 UNION ALL SELECT 2)",
       {"c [z]", "SETOP *SELECT* 1 [z]", "SETOP *SELECT* 2 [1]", "SETOP *SELECT* 3 [2]",
        "SETOP *SELECT* 1+*SELECT* 2+*SELECT* 3 [column1]", "FINAL [column1]"}},
      // No union here is merged into the one above: the first drops duplicates, the second has another type.
      {"(SELECT 1 UNION SELECT z FROM c) UNION ALL SELECT 2 UNION ALL SELECT y FROM b",
       {"c [z]", "b [y]", "SETOP *SELECT* 1 [1]", "SETOP *SELECT* 2 [z]", "SETOP *SELECT* 1+*SELECT* 2 [column1]",
        "SETOP *SELECT* 3 [2]", "SETOP *SELECT* 1+*SELECT* 2+*SELECT* 3 [int8(column1)]", "SETOP *SELECT* 4 [y]",
        "SETOP *SELECT* 1+*SELECT* 2+*SELECT* 3+*SELECT* 4 [column1]", "FINAL [column1]"}},
  };
  for (const auto& [sql, expected] : cases) {
    plan(sql);
    EXPECT_EQ(calls, expected) << sql;
  }
}

TEST_F(Hooks, SixRelationsMeetInEveryWay) {
  plan("SELECT 1 FROM b b1, b b2, b b3, b b4, b b5, b b6");
  // 3^6 = 729 ways, less 64 with nothing on the left and 64 with nothing on the right; the one
  // with both empty was taken off twice and is added again. That leaves 602 joins, beside six
  // tables and one FINAL.
  constexpr size_t pairs_of_disjoint_sets = 729 - 2 * 64 + 1;  // each relation is left, right or absent
  EXPECT_EQ(calls.size(), 6 + pairs_of_disjoint_sets + 1);
}

TEST_F(Hooks, IndexesFindTheirClauses) {
  Lines found;
  on_table = [&](PlannerInfo* root, RelOptInfo* rel) {
    for (IndexOptInfo* index : each<IndexOptInfo>(rel->indexlist)) {
      // Matching adds to the set, so it must start out zeroed. The three calls look at the
      // conditions on the table alone, at those of joins, and at equalities kept in equivalence
      // classes, such as y + 1 = id.
      IndexClauseSet set = {};
      match_restriction_clauses_to_index(rel, index, &set);
      match_join_clauses_to_index(root, rel, index, &set, nullptr);
      match_eclass_clauses_to_index(root, index, &set);
      // "only" means that the index alone can answer the query. A semicolon and the matching
      // conditions follow for each key column, so ";;" is the index on (s, x) without any.
      std::string& line = found.emplace_back(check_index_only(root, rel, index) ? "only" : "");
      for (int column = 0; column < index->nkeycolumns; column++) line += ";" + clauses(root, set.indexclauses[column]);
    }
  };
  std::pair<const char*, Lines> cases[] = {
      // the primary key, which holds the rows, (s, x), and the hash of x
      {"SELECT id FROM a WHERE 5 < id AND id <> 7 AND id + 1 = 9", {"only; (5 < id)", ";;", ";"}},
      {"SELECT x FROM a WHERE x > 1 AND s = 'a' AND x = $1",
       {"only;", "only; (s = 'a'); (x > 1) (x = $1)", "; (x = $1)"}},
      {"SELECT 1 FROM a, b WHERE y + 1 = id AND x < id + y", {"only; ((y + 1) = id)", ";;", ";"}},
      // An outer join's condition can be looked up on its inner side only, and a later one not at all.
      {"SELECT 1 FROM a LEFT JOIN b ON id = y", {"only;", ";;", ";"}},
      {"SELECT 1 FROM b LEFT JOIN a ON id = y WHERE id > y", {"only; ON (id = y)", ";;", ";"}},
  };
  for (const auto& [sql, expected] : cases) {
    found.clear();
    plan(sql);
    EXPECT_EQ(found, expected) << sql;
  }
}

TEST_F(Hooks, AnOrderedScanSparesTheSort) {
  // Offers a scan for each index that claims the index's order, forwards only, cut down to the
  // keys that are of use to the query. The hash of x has no order to claim.
  on_table = [](PlannerInfo* root, RelOptInfo* rel) {
    for (IndexOptInfo* index : each<IndexOptInfo>(rel->indexlist)) {
      Path* path = host::create_scan_path(root, rel, nullptr);
      path->pathkeys = truncate_useless_pathkeys(root, rel, build_index_pathkeys(root, index, ForwardScanDirection));
      add_path(rel, path);
    }
  };
  // The number is 1 where a sort is needed. A left join keeps the order of its outer side, so an
  // ordered scan of `a` helps only there. DESC and NULLS FIRST differ from a forward scan, and (s,
  // x) serves neither x alone nor s, id.
  std::pair<const char*, int> cases[] = {
      {"SELECT x + 1 FROM a ORDER BY id", 0},
      {"SELECT id FROM a ORDER BY s, x LIMIT 1", 0},
      {"SELECT y FROM a LEFT JOIN b ON x = y ORDER BY id", 0},
      {"SELECT * FROM (SELECT x, id FROM a ORDER BY id LIMIT 5) s WHERE x > 1 ORDER BY id", 0},
      {"SELECT * FROM (SELECT x, id FROM a ORDER BY id LIMIT 5) s ORDER BY x", 1},
      {"SELECT y FROM b LEFT JOIN a ON x = y ORDER BY id", 1},
      {"SELECT id FROM a ORDER BY id DESC", 1},
      {"SELECT id FROM a ORDER BY id NULLS FIRST", 1},
      {"SELECT id FROM a ORDER BY x", 1},
      {"SELECT id FROM a ORDER BY s, id", 1},
      {"SELECT k FROM p ORDER BY k", 1},
  };
  for (auto [sql, sorts] : cases) EXPECT_EQ(plan(sql).find("Sort") != std::string::npos, sorts) << plan(sql);
}

TEST_F(Hooks, EstimatesFollowTheDistinctValues) {
  // Table a counts 1000 rows. x has 10 distinct values, so x = 1 keeps 100 of them, and id > 1 a
  // third of those: 33.
  std::pair<const char*, const char*> cases[] = {
      {"SELECT 1 FROM a WHERE id = 1", " rows=1 "},       {"SELECT 1 FROM a WHERE x = 1 AND id > 1", " rows=33 "},
      {"SELECT 1 FROM a, b WHERE id = y", " rows=1000 "}, {"SELECT 1 FROM a, b WHERE x = y", " rows=5000 "},
      {"SELECT x FROM a GROUP BY x", " rows=10 "},        {"SELECT x FROM a GROUP BY x, s", " rows=1000 "},
  };
  // The estimate has to stand in the first line, that of the top node. A text that isn't found
  // gives npos, the largest number, and fails as well.
  for (auto [sql, rows] : cases) EXPECT_LT(plan(sql).find(rows), plan(sql).find('\n')) << plan(sql);
}

TEST_F(Hooks, KeysNameTheirOperatorsForEveryPartition) {
  Lines found;
  on_table = [&](PlannerInfo* root, RelOptInfo* rel) {
    for (PathKey* key : each<PathKey>(root->sort_pathkeys))
      for (EquivalenceMember* member : each<EquivalenceMember>(key->pk_eclass->ec_members)) {
        if (!bms_equal(member->em_relids, rel->relids)) continue;
        // The operator is looked up by the member's type, and the varchar column s gives the one
        // for text. "<" is asked for in any case, also where the key is descending.
        Oid less =
            get_opfamily_member(key->pk_opfamily, member->em_datatype, member->em_datatype, BTLessStrategyNumber);
        found.push_back(names(root, rel->relids) + (member->em_is_child ? " child " : " ") + format_operator(less));
      }
  };
  plan("SELECT 1 FROM a, mid ORDER BY s, k::float8 DESC");
  const std::string floats = "<(double precision,double precision)";
  EXPECT_EQ(found, Lines({"a <(text,text)", "u child " + floats, "v child " + floats, "mid " + floats}));
}

TEST_F(Hooks, HashTablesAreSizedInPowersOfTwo) {
  // The memory holds 32768 * 128 bytes = 4 MB. 1e5 rows need about 3.05 times that, which is
  // rounded up to 4 batches. No rows still get 1024 buckets, and 1e30 rows stop at 2^24 for both.
  struct {
    double rows;
    int buckets, batches;
  } cases[] = {{0, 1024, 1}, {32768, 32768, 1}, {32769, 32768, 2}, {1e5, 32768, 4}, {1e30, 1 << 24, 1 << 24}};
  for (auto test : cases) {  // 32768 rows of 128 bytes fill work_mem
    size_t space;
    int buckets, batches, skew;
    ExecChooseHashTableSize(test.rows, 128, false, false, 0, &space, &buckets, &batches, &skew);
    EXPECT_EQ(std::pair(buckets, batches), std::pair(test.buckets, test.batches)) << test.rows;
  }
}

// ---- the records for pruning at run time ----

std::string numbers(const int* values, int count) {
  std::string text;
  for (int i = 0; i < count; i++) text += " " + std::to_string(values[i]);
  return text;
}

std::string describe(const PartitionedRelPruningData& level) {
  // The maps give for each partition its place among the plans of the append, or the level that
  // divides it further; -1 stands for none. "plans 0 -1 3 levels -1 1 -1" is low as plan 0, mid
  // passed on to level 1, and high as plan 3.
  std::string text =
      "plans" + numbers(level.subplan_map, level.nparts) + " levels" + numbers(level.subpart_map, level.nparts);
  for (PartitionPruneStep* step : each<PartitionPruneStep>(level.exec_pruning_steps)) {
    // The type is that of the comparison function's second argument, the value compared with the
    // key: int8 for k = y, although k is int4. Strategy 3 is equality, 0 is <>.
    auto op = if_is(PartitionPruneStepOp, step);
    text +=
        op ? " strategy " + std::to_string(op->opstrategy) + " " +
                 NameStr(host::type_row(host::function_row(linitial_oid(op->cmpfns))->proargtypes.values[1])->typname)
           : " combined";
  }
  if (!level.exec_pruning_steps) return text;
  const PartitionBoundInfoData* bounds = level.exec_context.boundinfo;
  // Ranges have one index more than bounds, for what lies beyond the last. "-1 0 1 -1 2 -1" reads:
  // nothing below -inf, low up to 10, mid up to 20, the gap, high up to 40, nothing after. A list
  // has one index for each value.
  return text + " bounds" + numbers(bounds->indexes, bounds->ndatums + (level.exec_context.strategy == 'r'));
}

TEST_F(Hooks, AppendsKeepTheRecordsForPruning) {
  // Few outer rows make a nested loop cheap that looks into p anew for each; the append is then
  // the right child of the join. Other tests share the table, so the count is put back at the end.
  server.believe_rows("b", 2);
  std::pair<const char*, Lines> cases[] = {
      // An outer row decides about the range. The bounds are -inf, 10, 20, 30 and 40.
      {"SELECT w FROM b LEFT JOIN p ON k = y",
       {"plans 0 -1 3 levels -1 1 -1 strategy 3 int8 bounds -1 0 1 -1 2 -1", "plans 1 2 levels -1 -1"}},
      // The planner has left out `low`, and the caller's parameter `u`; an init plan may leave out more.
      {"SELECT w FROM b LEFT JOIN p ON k > 12 AND w = $1 AND w <> (SELECT 'x')",
       {"plans -1 -1 1 levels -1 1 -1", "plans -1 0 levels -1 -1 strategy 3 text strategy 0 text combined bounds 0 1"}},
  };
  for (const auto& [sql, expected] : cases) {
    // ParamListInfoData ends in an array without a size of its own, so room for one entry is
    // added. Zeroed memory makes numParams start at 0.
    auto parameters = as<ParamListInfoData>(palloc0(sizeof(ParamListInfoData) + sizeof(ParamExternData)));
    parameters->params[parameters->numParams++] = {CStringGetTextDatum("v"), false, TEXTOID};
    PlanState* top;
    EState* estate =
        host::start_execution(host::plan_query(host::analyse(sql, {{"text", "v"}})), parameters, false, 0, &top);
    const PartitionPruneState* state = as<AppendState>(top->righttree)->as_prune_state;
    ASSERT_TRUE(state && state->do_exec_prune) << host::explain_plan(top, EXPLAIN_FORMAT_YAML);
    Lines levels;
    for (int i = 0; i < (*state->partprunedata)->num_partrelprunedata; i++)
      levels.push_back(describe((*state->partprunedata)->partrelprunedata[i]));
    EXPECT_EQ(levels, expected) << sql;
    host::end_execution(estate, top);
  }
  server.believe_rows("b", 1000);
}

}  // namespace
