#pragma once
// The host's lists and nodes, as C++ can use them. Nothing here owns anything: an ERROR may jump over it.
//
//   for (Path* path : each<Path>(rel->pathlist)) ...

#include "host/host.h"

template <class T, T (*read)(ListCell*)>
struct ListItems {
  const List* list;
  ListCell* cell;

  ListItems begin() const { return *this; }
  ListItems end() const { return {list, nullptr}; }
  T operator*() const { return read(cell); }
  void operator++() { cell = next_cell(list, cell); }
  bool operator==(const ListItems&) const = default;
};

template <class T>
T* pointer_in(ListCell* cell) {
  return static_cast<T*>(lfirst(cell));
}
inline int int_in(ListCell* cell) { return lfirst_int(cell); }

template <class T>
ListItems<T*, pointer_in<T>> each(const List* list) {
  return {list, list_head(list)};
}
inline ListItems<int, int_in> each_int(const List* list) { return {list, list_head(list)}; }

/// Every node and list begins with its tag.
template <class T>
Node* as_node(T* node) {
  return reinterpret_cast<Node*>(node);
}

/// A copy that shares all that the node refers to.
template <class T>
T* flat_copy(const T* node) {
  return static_cast<T*>(memcpy(palloc(sizeof(T)), node, sizeof(T)));
}

/// Whether a list of sets has an equal one.
inline bool has_set(List* sets, Relids set) {
  for (Bitmapset* member : each<Bitmapset>(sets))
    if (bms_equal(member, set)) return true;
  return false;
}
