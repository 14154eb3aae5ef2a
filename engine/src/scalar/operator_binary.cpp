/*
 * Joins the parts of the operator catalogue, registers their rows and evaluates the nodes made
 * from them. Nodes are found by name in the wire registry and by signature in the function map.
 * Evaluation gets both operands, checks them against the types in the row and hands them to its
 * `run`. A single value takes the same path as a column of one row, so both ways share one set of
 * rules.
 */
#include "scalar/operator_binary.hpp"

#include "scalar/scalar_state.hpp"

namespace engine {

static const std::vector<BinaryOp>& binary_ops() {
  // The list is never destroyed, so the references to its rows that the factories below capture
  // hold until the process ends. It must not grow later, which could move the rows.
  static const auto& catalogue = *new std::vector<BinaryOp>([] {
    std::vector<BinaryOp> ops;
    add_comparisons(ops);
    add_arithmetic(ops);
    add_decimal_operators(ops);
    return ops;
  }());
  return catalogue;
}

std::string signature_of(std::string_view symbol, ColumnType left, ColumnType right) {
  auto host_name = [](ColumnType type) {
    std::string name(type == ColumnType::DECIMAL ? "numeric" : name_of(type));
    for (char& c : name) c = char(std::tolower(c));
    return name;
  };
  return std::string(symbol) + "(" + host_name(left) + "," + host_name(right) + ")";
}

// The index reported is the first one missing, which equals the length: one input gives "the len
// is 1 but the index is 1". Inputs after the second are ignored.
static void check_count(std::span<const Expr> inputs) {
  if (inputs.size() >= 2) return;
  std::string len = std::to_string(inputs.size());
  fault("index out of bounds: the len is " + len + " but the index is " + len);
}

// A null passes, whatever type was expected.
static void check_type(const std::optional<MatValue>& value, ColumnType type) {
  if (!value || value->type == type) return;
  if (type == ColumnType::DECIMAL) fault("cannot convert " + debug_text(lend(*value)) + " to decimal");
  unexpected_value(lend(*value), type);
}

std::optional<MatValue> eval_binary(const BinaryOp& op, std::span<const Expr> inputs, const ScalarExecState& state) {
  check_count(inputs);
  // The right side is evaluated even if the left is null, so its faults still show. Types are
  // checked only when neither is null.
  auto left = inputs[0]->eval(state), right = inputs[1]->eval(state);
  if (!left || !right) return std::nullopt;
  check_type(left, op.left);
  check_type(right, op.right);
  return materialize(op.run({std::move(*left), std::move(*right), 1, {}, {}}).row(0));
}

Column vectorized_eval_binary(const BinaryOp& op, std::span<const Expr> inputs, const ScalarExecState& state,
                              const Bitmap& mask) {
  check_count(inputs);
  const ScalarNode &left = *inputs[0], &right = *inputs[1];

  // If both sides are constant, the right one counts as the constant and the left is evaluated as
  // a column.
  bool constant_right = right.is_constant(state);
  if (constant_right || left.is_constant(state)) {
    std::optional<MatValue> value;
    // The order of the steps decides which fault shows. A constant left of a sum or quotient is
    // evaluated and checked before the column. One right of a sum comes between the column's
    // evaluation and the check of its kind. In all other cases it comes last.
    auto get_value = [&] {
      value = (constant_right ? right : left).eval(state);
      check_type(value, constant_right ? op.right : op.left);
    };
    Kind kind = kind_of(constant_right ? op.left : op.right);
    bool value_first = !constant_right && op.order != CheckOrder::Comparison;
    if (value_first) get_value();
    Column column = (constant_right ? left : right).vectorized_eval(state, mask);
    if (!constant_right || op.order != CheckOrder::Sum) column.check_kind(kind);
    if (!value_first) get_value();
    column.check_kind(kind);

    size_t rows = column.len();
    // A null constant makes every row null, but only after the column has had its chance to fail.
    if (!value) return repeated(op.result, std::nullopt, rows);
    // The validity must be taken before the column is moved away.
    Bitmap validity = column.validity();
    Operand a = std::move(column), b = std::move(*value);
    // `a` holds the column so far; `run` needs the operands on their own sides.
    if (!constant_right) std::swap(a, b);
    return op.run({std::move(a), std::move(b), rows, std::move(validity), mask});
  }

  Column a = left.vectorized_eval(state, mask), b = right.vectorized_eval(state, mask);
  a.check_kind(kind_of(op.left));
  b.check_kind(kind_of(op.right));
  // The shorter column sets the number of rows, and a longer validity is cut to match.
  size_t rows = std::min(a.len(), b.len());
  Bitmap validity = both_set(a.validity(), b.validity());
  if (validity.size() > rows) validity = validity.slice(0, rows);
  return op.run({std::move(a), std::move(b), rows, std::move(validity), mask});
}

void register_binary_operators(wire::Registry<ScalarNode>& types) {
  for (const BinaryOp& op : binary_ops()) {
    // The left type is enough to tell: rows with a decimal have decimals on both sides.
    if (op.left == ColumnType::DECIMAL)
      types.add<DecimalOperator>(op.name, op);
    else
      types.add<BinaryOperator>(op.name, op);
  }
}

// The two node types name their operands differently, so these are set through `children_mut`.
template <class Node>
static Expr make(const BinaryOp& op, ExprList inputs) {
  auto node = std::make_shared<Node>(op);
  *node->children_mut() = std::move(inputs);
  return Expr(std::move(node));
}

void register_binary_operators(FunctionMap& operators) {
  for (const BinaryOp& op : binary_ops())
    operators.add(op.signature, [&op](ExprList inputs, ColumnType, std::string) {
      return op.left == ColumnType::DECIMAL ? make<DecimalOperator>(op, std::move(inputs))
                                            : make<BinaryOperator>(op, std::move(inputs));
    });
}

}  // namespace engine
