// What paths deliver.

#include <algorithm>

#include "host/planner/stages.hpp"

using namespace host;

namespace {

/// The target's references, in an array with room for so many.
Index* copy_references(const PathTarget* target, int room) {
  // `room` may exceed the number of columns. Entries that aren't copied have to come zeroed from
  // `allocate`, as 0 means no reference.
  Index* references = allocate<Index>(room);
  if (target->sortgrouprefs) std::copy_n(target->sortgrouprefs, list_length(target->exprs), references);
  return references;
}

}  // namespace

PathTarget* create_empty_pathtarget() { return makeNode(PathTarget); }

PathTarget* copy_pathtarget(PathTarget* src) {
  PathTarget* copy = create_empty_pathtarget();
  *copy = *src;
  // The assignment above shares the list and the array with the source. Without copies of their
  // own, adding a column to one target could change the other. The expressions themselves stay
  // shared.
  copy->exprs = list_copy(src->exprs);
  if (src->sortgrouprefs) copy->sortgrouprefs = copy_references(src, list_length(src->exprs));
  return copy;
}

void add_column_to_pathtarget(PathTarget* target, Expr* expr, Index sortgroupref) {
  int position = list_length(target->exprs);
  // The array exists only once a column has a reference. Adding a third column with reference 1 to
  // two without any makes it 0, 0, 1. This must happen before the list grows, since its length
  // says how many to copy.
  if (target->sortgrouprefs || sortgroupref) {
    target->sortgrouprefs = copy_references(target, position + 1);
    target->sortgrouprefs[position] = sortgroupref;
  }
  target->exprs = lappend(target->exprs, expr);
}

void add_new_column_to_pathtarget(PathTarget* target, Expr* expr) {
  // Compares by structure, so an equal expression counts as present whatever its reference.
  if (!list_member(target->exprs, expr)) add_column_to_pathtarget(target, expr, 0);
}

PathTarget* set_pathtarget_cost_width(PlannerInfo* root, PathTarget* target) {
  constexpr int assumed_width = 32;  // of a value with a length of its own
  cost_qual_eval(&target->cost, target->exprs, root);
  target->width = 0;
  for (Expr* expr : each<Expr>(target->exprs)) {
    int16 length;
    bool byval;
    get_typlenbyval(type_of(expr), &length, &byval);
    // Types of variable length report a negative one. An int4 and a text add up to 4 + 32 = 36.
    target->width += length > 0 ? length : assumed_width;
  }
  return target;
}

List* make_tlist_from_pathtarget(PathTarget* target) {
  List* tlist = NIL;
  for (Expr* expr : each<Expr>(target->exprs)) {
    tlist = append_entry(tlist, expr);
    // The new entry is already in the list, so its position from 0 is the length less one.
    as<TargetEntry>(llast(tlist))->ressortgroupref = get_pathtarget_sortgroupref(target, list_length(tlist) - 1);
  }
  return tlist;
}

PathTarget* host::make_target(List* tlist) {
  PathTarget* target = create_empty_pathtarget();
  for (TargetEntry* entry : each<TargetEntry>(tlist))
    add_column_to_pathtarget(target, entry->expr, entry->ressortgroupref);
  return set_pathtarget_cost_width(nullptr, target);
}
