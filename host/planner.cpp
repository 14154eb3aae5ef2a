// Planning functions that PostgreSQL 15 has no more, or keeps to itself.

#include "host/host.h"

// Assigns clauses to index columns, decides what an index scan can leave out, and estimates the
// cost of aggregates. The three functions that match restriction, join and equivalence clauses
// differ only in where their clauses come from: all end in match_clauses, which adds to the
// caller's IndexClauseSet, so their results can pile up in one set. The cost functions at the end
// adapt their arguments and leave most of the arithmetic to overloads with other parameters.
void assertion_failed(const char* condition, const char* file, int line) {
  ereport(ERROR, (errcode(ERRCODE_INTERNAL_ERROR), errmsg("assertion failed: %s", condition),
                  errcontext("%s:%d", file, line)));
  // An ERROR never returns; this tells the compiler so.
  pg_unreachable();
}

// ---- the clauses that an index can answer ----

/// Whether the clause compares the index's column with something else, by an operator that the index has.
static bool matches(IndexOptInfo* index, int column, const RestrictInfo* restriction) {
  const OpExpr* clause = reinterpret_cast<OpExpr*>(restriction->clause);
  // The type is tested before the arguments are read, since the cast above proves nothing.
  if (restriction->pseudoconstant || !IsA(clause, OpExpr) || list_length(clause->args) != 2) return false;
  Oid collation = index->indexcollations[column];
  // A column with a collation is ordered by it, so a comparison under another one can't use the
  // index. A column without one takes any clause.
  if (OidIsValid(collation) && clause->inputcollid != collation) return false;
  Node *left = static_cast<Node*>(linitial(clause->args)), *right = static_cast<Node*>(lsecond(clause->args));
  // The other side must have one value for the whole scan: it may not read a column of the indexed
  // table or call a volatile function.
  auto compares = [&](Node* key, Node* other, Relids relations_of_other, Oid op) {
    return OidIsValid(op) && match_index_to_operand(key, column, index) &&
           !bms_is_member(int(index->rel->relid), relations_of_other) && !contain_volatile_functions(other) &&
           op_in_opfamily(op, index->opfamily[column]);
  };
  // The second try is for a key on the right: 5 < a is checked as a > 5. An operator without a
  // commutator gives an invalid Oid, which fails the first test. The clause itself isn't turned
  // round.
  return compares(left, right, restriction->right_relids, clause->opno) ||
         compares(right, left, restriction->left_relids, get_commutator(clause->opno));
}

static void match_clauses(IndexOptInfo* index, List* restrictions, IndexClauseSet* clauseset) {
  ListCell* cell;
  foreach (cell, restrictions) {
    for (int column = 0; column < index->nkeycolumns; column++) {
      if (!matches(index, column, lfirst_node(RestrictInfo, cell))) continue;
      // Compared by address, so that a clause offered again isn't listed twice.
      clauseset->indexclauses[column] = list_append_unique_ptr(clauseset->indexclauses[column], lfirst(cell));
      clauseset->nonempty = true;
      // A clause goes to the first column that it fits, and to no other.
      break;
    }
  }
}

void match_restriction_clauses_to_index(RelOptInfo*, IndexOptInfo* index, IndexClauseSet* clauseset) {
  match_clauses(index, index->indrestrictinfo, clauseset);
}

void match_join_clauses_to_index(PlannerInfo*, RelOptInfo* rel, IndexOptInfo* index, IndexClauseSet* clauseset,
                                 List**) {
  List* movable = NIL;
  ListCell* cell;
  // The other clauses can't be checked while this relation is scanned, even with values from outer
  // relations.
  foreach (cell, rel->joininfo)
    if (join_clause_is_movable_to(lfirst_node(RestrictInfo, cell), rel)) movable = lappend(movable, lfirst(cell));
  match_clauses(index, movable, clauseset);
}

// What is_column needs to know, passed through its untyped context pointer.
struct IndexColumn {
  IndexOptInfo* index;
  int column;
};

// The callback by which generate_implied_equalities_for_column recognises the members that are the
// index's column.
static bool is_column(PlannerInfo*, RelOptInfo*, EquivalenceClass* equals, EquivalenceMember* member, void* context) {
  auto [index, column] = *static_cast<IndexColumn*>(context);
  Oid collation = index->indexcollations[column];
  // The families of an equivalence class are those of B-trees, so the test would turn away every
  // hash index. For these the operator is checked later, in matches.
  return (index->relam != BTREE_AM_OID || list_member_oid(equals->ec_opfamilies, index->opfamily[column])) &&
         (!OidIsValid(collation) || equals->ec_collation == collation) &&
         match_index_to_operand(reinterpret_cast<Node*>(member->em_expr), column, index);
}

void match_eclass_clauses_to_index(PlannerInfo* root, IndexOptInfo* index, IndexClauseSet* clauseset) {
  RelOptInfo* rel = index->rel;
  // Without joins from equivalence classes the loop doesn't run at all.
  for (int column = 0; column < index->nkeycolumns && rel->has_eclass_joins; column++) {
    IndexColumn key = {index, column};
    // The clauses made for one column are matched against all columns again, from the first.
    // Relations with lateral references to this one are excluded, as they can't supply values to
    // it.
    match_clauses(index, generate_implied_equalities_for_column(root, rel, is_column, &key, rel->lateral_referencers),
                  clauseset);
  }
}

/// The clauses that match are comparisons already.
void expand_indexqual_conditions(IndexOptInfo*, List* indexclauses, List* indexclausecols, List** indexquals,
                                 List** indexqualcols) {
  *indexquals = list_copy(indexclauses);
  *indexqualcols = list_copy(indexclausecols);
}

bool check_index_only(PlannerInfo*, RelOptInfo* rel, IndexOptInfo* index) {
  if (index->indisprimary) return true;            // storage nodes keep the rows there
  if (index->relam != BTREE_AM_OID) return false;  // a hash index has only the hashes
  // Both sets number columns from FirstLowInvalidHeapAttributeNumber, as pull_varattnos does,
  // because system columns are negative and a set can't hold them. With -7, column 1 is member 8.
  Bitmapset *needed = nullptr, *stored = nullptr;
  pull_varattnos(reinterpret_cast<Node*>(rel->reltarget->exprs), rel->relid, &needed);
  ListCell* cell;
  foreach (cell, index->indrestrictinfo)
    pull_varattnos(reinterpret_cast<Node*>(lfirst_node(RestrictInfo, cell)->clause), rel->relid, &needed);
  // A key of 0 stands for an expression, which stores no plain column and is passed over.
  for (int i = 0; i < index->nkeycolumns; i++)  // storage nodes leave out the included columns
    if (index->indexkeys[i] != 0)
      stored = bms_add_member(stored, index->indexkeys[i] - FirstLowInvalidHeapAttributeNumber);
  // A reference to the whole row has column number 0, which is never among the stored, so it rules
  // the index out. If nothing is needed, as for a bare count(*), the answer is true.
  return bms_is_subset(needed, stored);
}

List* extract_nonindex_conditions(List* qual_clauses, List* indexquals) {
  List* rest = NIL;
  ListCell* cell;
  foreach (cell, qual_clauses) {
    RestrictInfo* restriction = lfirst_node(RestrictInfo, cell);
    // The first test finds the very same restriction by its address, the second a different one
    // that was derived from the same equivalence class.
    if (!restriction->pseudoconstant && !list_member_ptr(indexquals, restriction) &&
        !is_redundant_derived_clause(restriction, indexquals))
      rest = lappend(rest, restriction);
  }
  return rest;
}

// ---- target lists and costs ----

static Node* without_relabelling(void* expr) {
  while (IsA(expr, RelabelType)) expr = static_cast<RelabelType*>(expr)->arg;
  return static_cast<Node*>(expr);
}

TargetEntry* tlist_member_ignore_relabel(Expr* node, List* targetlist) {
  ListCell* cell;
  foreach (cell, targetlist) {
    TargetEntry* entry = lfirst_node(TargetEntry, cell);
    if (equal(without_relabelling(node), without_relabelling(entry->expr))) return entry;
  }
  return nullptr;
}

/// The planner has looked into all aggregates of the query before. These are the costs of one of them.
void get_agg_clause_costs(PlannerInfo* root, Node* aggregate, AggSplit aggsplit, AggClauseCosts* costs) {
  const Aggref* one = reinterpret_cast<Aggref*>(aggregate);
  // A shallow copy, so that the lists can be replaced without touching the planner's own. The
  // overload called below adds up whatever is in them, here just one aggregate.
  PlannerInfo root_of_one = *root;
  // The numbers in the Aggref are positions from 0 and must have been assigned already: an aggno
  // of 2 picks the third record.
  root_of_one.agginfos = list_make1(list_nth(root->agginfos, one->aggno));
  root_of_one.aggtransinfos = list_make1(list_nth(root->aggtransinfos, one->aggtransno));
  get_agg_clause_costs(&root_of_one, aggsplit, costs);
}

void cost_agg(Path* path, PlannerInfo* root, AggStrategy aggstrategy, const AggClauseCosts* aggcosts, int numGroupCols,
              double numGroups, List* quals, Cost input_startup_cost, Cost input_total_cost, double input_tuples) {
  bool hashed = aggstrategy == AGG_HASHED;
  // Sorted input costs the same, but for the spilling, and for when the first group comes.
  cost_agg(path, root, hashed ? AGG_SORTED : aggstrategy, aggcosts, numGroupCols, numGroups, quals, input_startup_cost,
           input_total_cost, input_tuples, 0);
  if (!hashed) return;
  QualCost having;
  cost_qual_eval(&having, quals, root);
  // Hashing gives no group before all input is read, so only the work for each group comes after
  // the start. With a total of 100, 1000 groups and 0.02 for each, the startup cost is 100 - 20 =
  // 80.
  path->startup_cost =
      path->total_cost - (aggcosts->finalCost.per_tuple + cpu_tuple_cost + having.per_tuple) * numGroups;
  // When hashing is switched off, the path stays possible but loses to nearly any other. Both
  // costs rise by the same amount, so the difference between them remains.
  if (enable_hashagg) return;
  path->startup_cost += disable_cost;
  path->total_cost += disable_cost;
}
