#pragma once
// What a path or plan keeps for its kind must be a list of nodes, which the host can copy. A kind says it as a record:
//
//   struct LimitPrivate {
//     Node *offset, *limit;
//     auto cells() { return std::tie(offset, limit); }
//   };

#include <tuple>
#include <type_traits>

#include "cshim/lists.h"

/// One cell for each member: a node or list as it is, anything else as an integer.
template <class Record>
List* encode_private(Record record) {
  List* list = NIL;
  auto put = [&]<class T>(T member) {
    if constexpr (std::is_pointer_v<T>)
      list = lappend(list, member);
    else
      list = lappend(list, makeInteger(static_cast<int>(member)));
  };
  std::apply([&](auto... members) { (put(members), ...); }, record.cells());
  return list;
}

template <class Record>
Record decode_private(const List* list) {
  Record record = {};
  ListCell* cell = list_head(list);
  auto get = [&]<class T>(T& member) {
    if constexpr (std::is_pointer_v<T>)
      member = static_cast<T>(lfirst(cell));
    else
      member = static_cast<T>(intVal(lfirst(cell)));
    cell = next_cell(list, cell);
  };
  std::apply([&](auto&... members) { (get(members), ...); }, record.cells());
  return record;
}
