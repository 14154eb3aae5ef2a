// What an index can do for a query. The server has no index scan of its own: its storage nodes and extensions do.

#include <cmath>

#include "host/planner/stages.hpp"

using namespace host;

namespace {

// Describes the indexes of a relation and tells which clauses each can serve. The three match
// functions differ only in the clauses they offer: one loop asks index_restrictions about every
// key column and gathers the answers in the caller's clause set. A primary index of a relation
// that has a relshardid counts as holding the rows themselves, so it takes the relation's page
// count and passes the index-only check at once.
void match_to_index(const IndexOptInfo* index, List* restrictions, IndexClauseSet* clauseset) {
  for (int column = 0; column < index->nkeycolumns; column++) {
    List* matching = index_restrictions(index, column, restrictions);
    // The flag is only ever raised, so a column without a match doesn't undo what an earlier
    // column or an earlier call has found.
    clauseset->nonempty |= matching != NIL;
    clauseset->indexclauses[column] = list_concat(clauseset->indexclauses[column], matching);
  }
}

/// The join clauses that can move into a scan of the relation: those of equivalence classes, or the others.
List* movable_join_clauses(const RelOptInfo* rel, bool of_classes) {
  // Each clause is tested with its own clause_relids as the available relations, so that part of
  // the test can't fail: whatever outer relations a clause names are accepted here, and the paths
  // built on it must require them.
  List* movable = NIL;
  for (RestrictInfo* restriction : each<RestrictInfo>(rel->joininfo))
    if ((restriction->parent_ec != nullptr) == of_classes &&
        join_clause_is_movable_into(restriction, rel->relids, restriction->clause_relids))
      movable = lappend(movable, restriction);
  return movable;
}

}  // namespace

bool host::holds_the_rows(const IndexOptInfo* index) { return index->indisprimary && index->rel->relshardid; }

IndexOptInfo* host::describe_index(RelOptInfo* rel, Relation relation) {
  constexpr int entry_overhead = 16, assumed_key_width = 32;
  const FormData_pg_index* form = relation->rd_index;
  IndexOptInfo* index = makeNode(IndexOptInfo);
  index->indexoid = relation->rd_id;
  index->rel = rel;
  // Only key columns are described. A column that the index merely includes is absent from
  // indexkeys, so check_index_only treats it as not stored.
  index->ncolumns = index->nkeycolumns = form->indnkeyatts;
  index->indexkeys = allocate<int>(index->ncolumns);
  index->indexcollations = allocate<Oid>(index->ncolumns);
  int width = entry_overhead;
  for (int i = 0; i < index->ncolumns; i++) {
    // The descriptor is the index's own, so it is read by position i, while indkey gives the
    // column's number in the table.
    const FormData_pg_attribute* column = TupleDescAttr(relation->rd_att, i);
    index->indexkeys[i] = form->indkey.values[i];
    index->indexcollations[i] = column->attcollation;
    width += column->attlen > 0 ? column->attlen : assumed_key_width;
  }
  index->tuples = rel->tuples;
  // For a 4-byte key and one of variable length, an entry takes 16 + 4 + 32 = 52 bytes; 1000 of
  // them in blocks of 8192 bytes make 6.3, hence 7 pages.
  index->pages = static_cast<uint32>(std::ceil(rel->tuples * width / BLCKSZ));
  index->opfamily = relation->rd_opfamily;
  index->relam = relation->rd_rel->relam;
  index->unique = form->indisunique;
  index->indisprimary = form->indisprimary;
  // This has to follow the assignments of rel and indisprimary, which holds_the_rows reads.
  if (holds_the_rows(index)) index->pages = rel->pages;
  return index;
}

List* host::index_restrictions(const IndexOptInfo* index, int column, List* restrictions) {
  List* matching = NIL;
  for (RestrictInfo* restriction : each<RestrictInfo>(restrictions)) {
    auto comparison = as_comparison(restriction->clause, index->rel->relid,
                                    static_cast<AttrNumber>(index->indexkeys[column]), index->indexcollations[column]);
    // The strategy is 0 when the operator isn't in the column's family, so a B-tree gets no <> and
    // a hash index nothing but equality.
    if (comparison && get_op_opfamily_strategy(comparison->opno, index->opfamily[column]))
      matching = lappend(matching, restriction);
  }
  return matching;
}

void match_restriction_clauses_to_index(RelOptInfo*, IndexOptInfo* index, IndexClauseSet* clauseset) {
  match_to_index(index, index->indrestrictinfo, clauseset);
}

void match_join_clauses_to_index(PlannerInfo*, RelOptInfo* rel, IndexOptInfo* index, IndexClauseSet* clauseset,
                                 List**) {
  match_to_index(index, movable_join_clauses(rel, false), clauseset);
}

void match_eclass_clauses_to_index(PlannerInfo*, IndexOptInfo* index, IndexClauseSet* clauseset) {
  // Being copies, these clauses are not found by list_member_ptr among the originals. That is why
  // extract_nonindex_conditions also compares classes, through is_redundant_derived_clause.
  match_to_index(index, copyObject(movable_join_clauses(index->rel, true)), clauseset);
}

bool is_redundant_derived_clause(RestrictInfo* rinfo, List* clauselist) {
  for (RestrictInfo* other : each<RestrictInfo>(clauselist))
    if (rinfo->parent_ec && other->parent_ec == rinfo->parent_ec) return true;
  return false;
}

void expand_indexqual_conditions(IndexOptInfo*, List* indexclauses, List* indexclausecols, List** indexquals,
                                 List** indexqualcols) {
  *indexquals = list_copy(indexclauses);
  *indexqualcols = list_copy(indexclausecols);
}

bool check_index_only(PlannerInfo*, RelOptInfo* rel, IndexOptInfo* index) {
  if (holds_the_rows(index)) return true;
  Bitmapset* stored = nullptr;  // a hash index has only the hashes
  for (int i = 0; i < index->ncolumns && index->relam == BTREE_AM_OID; i++)
    stored = bms_add_member(stored, index->indexkeys[i]);
  // Columns of the output and of the restrictions must both be in the index. If neither names a
  // column, there is nothing to reject and even a hash index passes.
  for (Var* column : each<Var>(pull_var_clause(as<Node>(list_make2(rel->reltarget->exprs, index->indrestrictinfo)), 0)))
    if (!bms_is_member(column->varattno, stored)) return false;
  return true;
}

List* extract_nonindex_conditions(List* qual_clauses, List* indexquals) {
  List* rest = NIL;
  for (RestrictInfo* restriction : each<RestrictInfo>(qual_clauses))
    if (!restriction->pseudoconstant && !list_member_ptr(indexquals, restriction) &&
        !is_redundant_derived_clause(restriction, indexquals))
      rest = lappend(rest, restriction);
  return rest;
}
