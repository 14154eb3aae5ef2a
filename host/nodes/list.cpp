// Lists.

#include "host/nodes.h"

namespace {

// Returns a zeroed cell at the end for the caller to fill in. The list itself is made with its
// first cell, so a list that exists is never empty, and NIL is the only empty one. The old tail
// must be linked to the cell before tail moves on.
ListCell* append_cell(List** list, NodeTag tag) {
  ListCell* cell = static_cast<ListCell*>(palloc0(sizeof(ListCell)));
  if (!*list) {
    *list = reinterpret_cast<List*>(newNode(sizeof(List), tag));
    (*list)->head = cell;
  } else {
    Assert((*list)->type == tag);
    (*list)->tail->next = cell;
  }
  (*list)->tail = cell;
  (*list)->length++;
  return cell;
}

ListCell* prepend_cell(List** list, NodeTag tag) {
  // The first cell is also the tail, which append_cell sets. In a longer list the tail stays as it
  // is.
  if (!*list) return append_cell(list, tag);
  Assert((*list)->type == tag);
  ListCell* cell = static_cast<ListCell*>(palloc0(sizeof(ListCell)));
  cell->next = (*list)->head;
  (*list)->head = cell;
  (*list)->length++;
  return cell;
}

const ListCell* nth_cell(const List* list, int n) {
  Assert(n >= 0 && n < list_length(list));
  const ListCell* cell = list->head;
  while (n-- > 0) cell = cell->next;
  return cell;
}

template <typename Match>
bool any(const List* list, Match match) {
  for (ListCell* cell = list_head(list); cell; cell = cell->next)
    if (match(cell)) return true;
  return false;
}

}  // namespace

// The caller must keep the returned pointer: for NIL the list is allocated here, otherwise the
// same list is changed in place.
List* lappend(List* list, void* datum) {
  lfirst(append_cell(&list, T_List)) = datum;
  return list;
}

List* lappend_int(List* list, int datum) {
  lfirst_int(append_cell(&list, T_IntList)) = datum;
  return list;
}

List* lappend_oid(List* list, Oid datum) {
  lfirst_oid(append_cell(&list, T_OidList)) = datum;
  return list;
}

List* lcons(void* datum, List* list) {
  lfirst(prepend_cell(&list, T_List)) = datum;
  return list;
}

List* lcons_int(int datum, List* list) {
  lfirst_int(prepend_cell(&list, T_IntList)) = datum;
  return list;
}

// Moves the cells of list2 instead of copying them. Afterwards the header of list2 still points to
// cells that list1 owns, so list2 must not be freed or changed. If one list is NIL the other is
// returned itself.
List* list_concat(List* list1, List* list2) {
  if (!list1) return list2;
  if (!list2) return list1;
  // Joining a list to itself would link its tail to its own head, and no walk would end.
  Assert(list1 != list2 && list1->type == list2->type);
  list1->tail->next = list2->head;
  list1->tail = list2->tail;
  list1->length += list2->length;
  return list1;
}

// Cuts in place without freeing the cells behind the cut. With length 2 the cell at position 1
// becomes the tail. For 0 or less the list is left untouched and NIL returned.
List* list_truncate(List* list, int length) {
  if (length <= 0) return NIL;
  if (length >= list_length(list)) return list;
  list->tail = const_cast<ListCell*>(nth_cell(list, length - 1));
  list->tail->next = nullptr;
  list->length = length;
  return list;
}

void* list_nth(const List* list, int n) { return lfirst(nth_cell(list, n)); }
int list_nth_int(const List* list, int n) { return lfirst_int(nth_cell(list, n)); }
Oid list_nth_oid(const List* list, int n) { return lfirst_oid(nth_cell(list, n)); }

bool list_member(const List* list, const void* datum) {
  return any(list, [=](ListCell* cell) { return equal(lfirst(cell), datum); });
}

bool list_member_ptr(const List* list, const void* datum) {
  return any(list, [=](ListCell* cell) { return lfirst(cell) == datum; });
}

// Removes only the first match, compared by address. The cells link forwards only, so the one
// before is remembered on the way.
List* list_delete_ptr(List* list, void* datum) {
  ListCell* previous = nullptr;
  for (ListCell* cell = list_head(list); cell; previous = cell, cell = cell->next)
    if (lfirst(cell) == datum) return list_delete_cell(list, cell, previous);
  return list;
}

List* list_delete_cell(List* list, ListCell* cell, ListCell* previous) {
  Assert(previous ? previous->next == cell : list->head == cell);
  // The header goes together with the last cell, since an empty list has to be NIL.
  if (list->length == 1) {
    list_free(list);
    return NIL;
  }
  (previous ? previous->next : list->head) = cell->next;
  // With more than one cell the tail can't be the head, so previous isn't null here.
  if (list->tail == cell) list->tail = previous;
  list->length--;
  pfree(cell);
  return list;
}

// Keeps the order and the duplicates of list1. The new list shares its elements with list1, and
// every element is compared with list2 by equal.
List* list_difference(const List* list1, const List* list2) {
  List* result = NIL;
  for (ListCell* cell = list_head(list1); cell; cell = cell->next)
    if (!list_member(list2, lfirst(cell))) result = lappend(result, lfirst(cell));
  return result;
}

List* list_copy(const List* list) {
  List* result = NIL;
  // Copies the whole data member, so it serves all three kinds of list; pointers stay shared.
  for (ListCell* cell = list_head(list); cell; cell = cell->next) append_cell(&result, list->type)->data = cell->data;
  return result;
}

void list_free(List* list) {
  for (ListCell *cell = list_head(list), *next; cell; cell = next) {
    // Must be read before the cell is freed.
    next = cell->next;
    pfree(cell);
  }
  if (list) pfree(list);
}

void list_free_deep(List* list) {
  // Frees each element's own allocation, not what it points to. An element that occurs twice would
  // be freed twice.
  for (ListCell* cell = list_head(list); cell; cell = cell->next) pfree(lfirst(cell));
  list_free(list);
}
