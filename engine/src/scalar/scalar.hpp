#pragma once
// Expressions are trees of nodes that never change: many threads evaluate one tree at once. A node gives a value for
// one row or a column for a whole batch.

#include <memory>
#include <span>
#include <string>
#include <vector>

#include "column/column.hpp"
#include "error.hpp"
#include "wire/wire.hpp"

namespace engine {

class ScalarExecState;
class ScalarNode;

/// An expression. Copies share the tree; two expressions are equal if their trees say the same.
class Expr : public std::shared_ptr<const ScalarNode> {
 public:
  using shared_ptr::shared_ptr;
  friend bool operator==(const Expr& a, const Expr& b);
};
using ExprList = std::vector<Expr>;

class ScalarNode {
 public:
  virtual ~ScalarNode() = default;

  /// The type of the values that the node yields.
  virtual ColumnType typ() const = 0;
  /// The value for the one current row.
  virtual std::optional<MatValue> eval(const ScalarExecState& state) const = 0;
  /// A column with one entry per row of the input. The mask, if present, tells which rows are still of interest:
  /// the others may get any value, and must not fail.
  virtual Column vectorized_eval(const ScalarExecState& state, const Bitmap& mask) const = 0;

  /// Whether the node yields one value for the whole input, so that `eval` may be called once.
  virtual bool is_constant(const ScalarExecState&) const { return false; }

  /// The operands, in order: what walks over a tree descend into.
  std::span<const Expr> children() const {
    const ExprList* list = const_cast<ScalarNode*>(this)->children_mut();
    return list ? std::span(*list) : std::span<const Expr>();
  }
  /// The member that holds the operands, or null. Only for a node that nobody shares yet.
  virtual ExprList* children_mut() { return nullptr; }

  // These follow from a type's members; `ScalarType` has them.
  virtual bool equal(const ScalarNode& other) const = 0;
  virtual std::shared_ptr<ScalarNode> clone() const = 0;
  virtual wire::View wire_view() const = 0;
  static constexpr std::string_view wire_interface = "ScalarNode";
  static void wire_register(wire::Registry<ScalarNode>& types);
  std::string debug_text() const;
};

/// The base of a type `T` of nodes that lists its members with WIRE.
template <class T>
struct ScalarType : wire::Tagged<T, ScalarNode> {
  bool equal(const ScalarNode& other) const override {
    return this->wire_view().type == other.wire_view().type &&
           T::wire_equal(static_cast<const T&>(*this), static_cast<const T&>(other));
  }
  std::shared_ptr<ScalarNode> clone() const override { return std::make_shared<T>(static_cast<const T&>(*this)); }
};

/// The base of a type `T` that serves a whole family of named nodes: what differs between them stands in a row of a
/// constant table. Walks and comparisons tell them apart by the name, which is `op->name`.
template <class T, class Row>
struct ScalarFamily : ScalarType<T> {
  const Row* op;

  explicit ScalarFamily(const Row& row) : op(&row) {}
  wire::View wire_view() const override { return wire::View::of(op->name, static_cast<const T&>(*this)); }
};

/// Calls `visit(node)` for the node and everything below it, parents first.
template <class Visitor>
void scalar_tree_walk(const ScalarNode& node, Visitor&& visit) {
  visit(node);
  for (const Expr& child : node.children()) scalar_tree_walk(*child, visit);
}

/// Rebuilds a tree from the top: `replace(expr)` gives another expression for a subtree, or none to look below it.
template <class Replace>
Expr modify_scalar_tree(const Expr& expr, Replace&& replace) {
  if (Expr other = replace(expr)) return other;
  if (expr->children().empty()) return expr;
  auto copy = expr->clone();
  for (Expr& child : *copy->children_mut()) child = modify_scalar_tree(child, replace);
  return Expr(std::move(copy));
}

}  // namespace engine

template <>
struct engine::wire::Codec<engine::Expr> {
  static void read(Reader& in, Expr& value);
  static void write(std::string& out, const Expr& value) { write_tagged(out, value->wire_view()); }
  static void debug(std::string& out, const Expr& value) { debug_tagged(out, value->wire_view()); }
};
