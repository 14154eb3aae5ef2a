// Finding things in target lists.

#include "host/nodes/traversal.hpp"

using host::each;

// Searches target lists and sort or group clauses from the front, where the first match wins, and
// builds simple target lists. get_sortgrouplist_exprs resolves each clause through
// get_sortgroupref_tle, which raises an error if nothing matches, while the other two searches
// answer null. entries_for makes its list by repeated calls of append_entry.
TargetEntry* get_sortgroupref_tle(Index sortref, List* targetList) {
  for (TargetEntry* entry : each<TargetEntry>(targetList))
    if (entry->ressortgroupref == sortref) return entry;
  elog(ERROR, "ORDER/GROUP BY expression not found in targetlist");
}

SortGroupClause* get_sortgroupref_clause_noerr(Index sortref, List* clauses) {
  for (SortGroupClause* clause : each<SortGroupClause>(clauses))
    if (clause->tleSortGroupRef == sortref) return clause;
  return nullptr;
}

// The result follows the order of the clauses, not of the target list, and shares the expressions.
List* get_sortgrouplist_exprs(List* sgClauses, List* targetList) {
  List* exprs = NIL;
  for (SortGroupClause* clause : each<SortGroupClause>(sgClauses))
    exprs = lappend(exprs, get_sortgroupref_tle(clause->tleSortGroupRef, targetList)->expr);
  return exprs;
}

// An empty list counts as hashable.
bool grouping_is_hashable(List* groupClause) {
  for (SortGroupClause* clause : each<SortGroupClause>(groupClause))
    if (!clause->hashable) return false;
  return true;
}

// Only the outermost relabels are ignored; deeper ones still make a difference.
TargetEntry* tlist_member_ignore_relabel(Expr* node, List* targetlist) {
  for (TargetEntry* entry : each<TargetEntry>(targetlist))
    if (equal(host::without_relabel(entry->expr), host::without_relabel(node))) return entry;
  return nullptr;
}

List* host::append_entry(List* tlist, void* expr, const char* name) {
  // Entries are numbered from 1: an empty list gives 1, a list of three gives 4.
  auto number = static_cast<AttrNumber>(list_length(tlist) + 1);
  return lappend(tlist, makeTargetEntry(as<Expr>(expr), number, name ? pstrdup(name) : nullptr, false));
}

List* host::entries_for(List* exprs) {
  List* tlist = NIL;
  for (Expr* expr : each<Expr>(exprs)) tlist = append_entry(tlist, expr);
  return tlist;
}
