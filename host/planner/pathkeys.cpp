// The orders in which paths deliver their rows. Only ORDER BY makes keys: no other order is of any use to this server.

#include "host/catalog/entries.hpp"
#include "host/catalog/tables.hpp"
#include "host/planner/stages.hpp"
#include "host/sql/coercion.hpp"

using namespace host;

namespace {

// Makes the sort keys of a query level and finds out which paths deliver them. make_sort_pathkeys
// creates the key objects once, and the functions for indexes and subqueries look up those same
// objects instead of making new ones, so orders can be compared by address. Each key has a class
// of expressions that stand for the same value, to which add_partition_members adds the
// translations for partitions. The keys must therefore exist before paths are built, and a
// partition's members before its own paths look for a key.
void add_member(EquivalenceClass* eclass, Expr* expr, bool is_child) {
  EquivalenceMember* member = makeNode(EquivalenceMember);
  *member = {T_EquivalenceMember, expr, referenced_relations(expr), false, is_child, type_of(expr)};
  eclass->ec_members = lappend(eclass->ec_members, member);
}

bool has_value(const PathKey* key, const void* expr) {
  // Relabelling changes a value's type but not its bits, so a key coerced to another type this way
  // still matches the bare column.
  for (EquivalenceMember* member : each<EquivalenceMember>(key->pk_eclass->ec_members))
    if (equal(without_relabel(member->em_expr), without_relabel(expr))) return true;
  return false;
}

/// The query's key for that order of the expression, or null.
PathKey* find_key(const PlannerInfo* root, const void* expr, int strategy, bool nulls_first) {
  for (PathKey* key : each<PathKey>(root->sort_pathkeys))
    if (has_value(key, expr) && key->pk_strategy == strategy && key->pk_nulls_first == nulls_first) return key;
  return nullptr;
}

// An aggregate is returned as an item of its own, so count(*) varies although it names no column.
bool varies(const Expr* expr) { return pull_var_clause(as<Node>(expr), PVC_INCLUDE_AGGREGATES) != NIL; }

}  // namespace

List* host::make_sort_pathkeys(PlannerInfo* root) {
  List *keys = NIL, *seen = NIL;
  for (SortGroupClause* clause : each<SortGroupClause>(root->parse->sortClause)) {
    Expr* expr = get_sortgroupref_tle(clause->tleSortGroupRef, root->parse->targetList)->expr;
    expr = coerce(expr, operand_type(type_of(expr)));
    // What doesn't vary orders nothing, and neither does a repeated expression: ORDER BY a, b, a
    // DESC needs only a and b, as rows that tie on both have equal a already.
    if (!varies(expr) || list_member(seen, expr)) continue;
    seen = lappend(seen, expr);
    EquivalenceClass* eclass = makeNode(EquivalenceClass);
    *eclass = {T_EquivalenceClass, NIL, collation_of(expr), false, clause->tleSortGroupRef};
    add_member(eclass, expr, false);
    PathKey* key = makeNode(PathKey);
    *key = {T_PathKey, eclass, operator_family(BTREE_AM_OID, type_of(expr)), order_strategy(clause->sortop),
            clause->nulls_first};
    keys = lappend(keys, key);
  }
  return keys;
}

TargetEntry* host::find_key_entry(const PathKey* key, List* tlist) {
  for (TargetEntry* entry : each<TargetEntry>(tlist))
    if (has_value(key, entry->expr)) return entry;
  return nullptr;
}

void host::add_partition_members(PlannerInfo* root, const RelOptInfo* parent, const RelOptInfo* partition) {
  // The member list is copied because add_member appends to it during the loop. Only expressions
  // over exactly the parent's relations are translated, so one that spans two tables is passed
  // over. For partitions of partitions, the upper level has to come first, since its members are
  // the ones matched here.
  for (PathKey* key : each<PathKey>(root->sort_pathkeys))
    for (EquivalenceMember* member : each<EquivalenceMember>(list_copy(key->pk_eclass->ec_members)))
      if (bms_equal(member->em_relids, parent->relids))
        add_member(key->pk_eclass, as<Expr>(for_partition(root, partition, member->em_expr)), true);
}

PathKeysComparison compare_pathkeys(List* keys1, List* keys2) {
  ListCell *in1, *in2;
  forboth(in1, keys1, in2, keys2) {
    // Keys are compared by address, which works because the same key is one object throughout a
    // query level.
    if (lfirst(in1) != lfirst(in2)) return PATHKEYS_DIFFERENT;
  }
  // All shared positions agree here, so the longer list is the better one: a, b against a gives
  // PATHKEYS_BETTER1.
  int difference = list_length(keys1) - list_length(keys2);
  return difference > 0 ? PATHKEYS_BETTER1 : difference < 0 ? PATHKEYS_BETTER2 : PATHKEYS_EQUAL;
}

// True when keys1 is a leading part of keys2: rows in order of a, b are also in order of a. An
// empty keys1 is contained in any order.
bool pathkeys_contained_in(List* keys1, List* keys2) {
  PathKeysComparison comparison = compare_pathkeys(keys1, keys2);
  return comparison == PATHKEYS_EQUAL || comparison == PATHKEYS_BETTER2;
}

bool has_useful_pathkeys(PlannerInfo* root, RelOptInfo*) { return root->query_pathkeys != NIL; }

List* truncate_useless_pathkeys(PlannerInfo* root, RelOptInfo*, List* pathkeys) {
  // An order is kept whole or not at all: if a, b is wanted, rows sorted by a alone count as
  // unsorted.
  return pathkeys_contained_in(root->query_pathkeys, pathkeys) ? root->query_pathkeys : NIL;
}

/// An index has its nulls at its end.
List* build_index_pathkeys(PlannerInfo* root, IndexOptInfo* index, ScanDirection scandir) {
  if (index->relam != BTREE_AM_OID) return NIL;
  // Read backward, the same index gives descending values with the nulls first, so the direction
  // settles both the strategy and the place of the nulls.
  bool backward = scandir == BackwardScanDirection;
  TupleDesc columns = RelationGetDescr(table(planner_rt_fetch(index->rel->relid, root)->relid));
  List* keys = NIL;
  for (int i = 0; i < index->nkeycolumns; i++) {
    // Column numbers start at 1, positions in the descriptor at 0.
    const FormData_pg_attribute* column = TupleDescAttr(columns, index->indexkeys[i] - 1);
    Var* var = makeVar(index->rel->relid, column->attnum, column->atttypid, column->atttypmod, column->attcollation, 0);
    PathKey* key = find_key(root, var, backward ? BTGreaterStrategyNumber : BTLessStrategyNumber, backward);
    // Later columns are in order only among rows equal in the earlier ones, so an index on a, c, b
    // gives just a for ORDER BY a, b. An index on b, a gives both keys in the wrong order, which
    // compare_pathkeys rejects later.
    if (!key) break;
    keys = lappend(keys, key);
  }
  return keys;
}

List* build_join_pathkeys(PlannerInfo* root, RelOptInfo* joinrel, JoinType jointype, List* outer_pathkeys) {
  // Right and full joins also deliver inner rows without a match, which have no place in the order
  // of the outer side.
  return jointype == JOIN_RIGHT || jointype == JOIN_FULL ? NIL
                                                         : truncate_useless_pathkeys(root, joinrel, outer_pathkeys);
}

List* convert_subquery_pathkeys(PlannerInfo* root, RelOptInfo* rel, List* subquery_pathkeys, List* subquery_tlist) {
  List* keys = NIL;
  for (PathKey* inner : each<PathKey>(subquery_pathkeys)) {
    // A key of the subquery is traced to its output column, and that column to a key of this
    // level. The first that fails ends the list: a subquery sorted by x, y that doesn't output y
    // gives at most x.
    TargetEntry* entry = find_key_entry(inner, subquery_tlist);
    PathKey* key =
        entry ? find_key(root, makeVarFromTargetEntry(rel->relid, entry), inner->pk_strategy, inner->pk_nulls_first)
              : nullptr;
    if (!key) break;
    keys = lappend(keys, key);
  }
  return keys;
}
