#pragma once
// Lists and expression trees for the server's own code: loops and lambdas in place of cells and callbacks. Nothing here
// has a destructor, so an ERROR may jump over it.

#include <type_traits>

#include "host/nodes.h"

namespace host {

/// The node as what it is known to be.
template <typename T>
T* as(const void* node) {
  return static_cast<T*>(const_cast<void*>(node));
}

/// The node if it is of that type, else null.
#define if_is(Type, node) (IsA(node, Type) ? host::as<Type>(node) : nullptr)

template <typename T>
struct ListRange {
  ListRange begin() const { return *this; }
  std::nullptr_t end() const { return nullptr; }
  bool operator==(std::nullptr_t) const { return !cell; }
  void operator++() { cell = lnext(cell); }
  auto operator*() const {
    if constexpr (std::is_integral_v<T>)
      return static_cast<T>(lfirst_int(cell));
    else
      return static_cast<T*>(lfirst(cell));
  }

  const ListCell* cell;
};

/// `for (Path* path : each<Path>(list))`, and `each<int>` for numbers.
template <typename T>
ListRange<T> each(const List* list) {
  return {list_head(list)};
}

struct SetRange {
  SetRange begin() const { return *this; }
  std::nullptr_t end() const { return nullptr; }
  bool operator==(std::nullptr_t) const { return current < 0; }
  void operator++() { current = bms_next_member(set, current); }
  int operator*() const { return current; }

  const Bitmapset* set;
  int current;
};

/// `for (int member : members(set))`, in ascending order.
inline SetRange members(const Bitmapset* set) { return {set, bms_next_member(set, -1)}; }

/// The set of 0 to `count` - 1.
inline Bitmapset* first_numbers(int count) {
  return count > 0 ? bms_add_member(first_numbers(count - 1), count - 1) : nullptr;
}

/// Both lists in a new one.
inline List* joined(const List* first, const List* second) { return list_concat(list_copy(first), list_copy(second)); }

/// So many zeroed elements in the current context.
template <typename T>
T* allocate(size_t count = 1) {
  return static_cast<T*>(palloc0(count * sizeof(T)));
}

/// Shows the nodes of the tree to `enter`, from the top. It answers whether it wants to see a node's children.
template <typename Enter>
void walk(const void* tree, Enter enter) {
  if (!tree || !enter(as<Node>(tree))) return;
  auto descend = [](Node* child, void* context) {
    walk(child, *static_cast<Enter*>(context));
    return false;
  };
  expression_tree_walker(as<Node>(tree), descend, &enter);
}

/// A copy of the tree in which `replace` has had its way, from the top. It answers null for a node that stays.
template <typename T, typename Replace>
T* rewrite(T* tree, Replace replace) {
  if (!tree) return nullptr;
  if (void* replacement = replace(as<Node>(tree))) return as<T>(replacement);
  auto descend = [](Node* child, void* context) { return rewrite(child, *static_cast<Replace*>(context)); };
  return as<T>(expression_tree_mutator(as<Node>(tree), descend, &replace));
}

inline Oid type_of(const void* expr) { return exprType(as<Node>(expr)); }
inline int32 typmod_of(const void* expr) { return exprTypmod(as<Node>(expr)); }
inline Oid collation_of(const void* expr) { return exprCollation(as<Node>(expr)); }

inline Expr* without_relabel(const void* expr) {
  return IsA(expr, RelabelType) ? without_relabel(as<RelabelType>(expr)->arg) : as<Expr>(expr);
}

inline bool is_grouped(const Query* query) { return query->hasAggs || query->groupClause || query->havingQual; }

/// The range-table indexes in a join tree, or among the leaves of a set operation.
Relids relations_in(const Node* tree);
/// The list with an entry for the expression at its end.
List* append_entry(List* tlist, void* expr, const char* name = nullptr);
List* entries_for(List* exprs);
Param* make_param(ParamKind kind, int id, Oid type, int32 typmod, Oid collation);

}  // namespace host
