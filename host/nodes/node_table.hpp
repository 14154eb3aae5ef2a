#pragma once
// What is known of every kind of node: copying, comparing, walking and printing follow from it.

#include <span>

#include "host/planner.h"

namespace host {

enum class FieldKind { Scalar, Number, Text, Set, Node };

struct Field {
  const char* name;
  FieldKind kind;
  uint16 offset, size;

  template <typename T>
  T& in(const void* node) const {
    return *reinterpret_cast<T*>(const_cast<char*>(static_cast<const char*>(node)) + offset);
  }
};

/// A field that isn't listed is copied as it is and takes no part in comparisons: a position in the query text, a
/// table of methods, a cached estimate.
struct NodeType {
  const char* name;
  uint16 size;
  bool expression;  // its nodes are the children that expression walkers visit
  std::span<const Field> inherited, own;

  template <typename Visit>  // until one answers true
  bool any_field(Visit visit) const {
    for (const Field& field : inherited)
      if (visit(field)) return true;
    for (const Field& field : own)
      if (visit(field)) return true;
    return false;
  }
};

inline bool is_list(const void* node) { return IsA(node, List) || IsA(node, IntList) || IsA(node, OidList); }

/// An ERROR for a node that can't be copied or compared: paths, planner records and running plans.
const NodeType& node_type(const void* node);

}  // namespace host
