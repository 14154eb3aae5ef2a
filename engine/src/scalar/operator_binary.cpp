#include "scalar/operator_rule.hpp"
#include "scalar/scalar_state.hpp"

namespace engine {

static const std::vector<BinaryOp>& binary_ops() {
  static const auto& catalogue = *new std::vector<BinaryOp>([] {
    std::vector<BinaryOp> ops;
    add_comparisons(ops);
    add_arithmetic(ops);
    return ops;
  }());
  return catalogue;
}

/// The host calls these types by the same names in small letters.
std::string signature_of(std::string_view symbol, ColumnType left, ColumnType right) {
  std::string signature =
      std::string(symbol) + "(" + std::string(name_of(left)) + "," + std::string(name_of(right)) + ")";
  for (char& c : signature) c = char(std::tolower(c));
  return signature;
}

static const ScalarNode& operand(const ExprList& inputs, size_t i) {
  if (inputs.size() < 2) {
    std::string len = std::to_string(inputs.size());
    fault("index out of bounds: the len is " + len + " but the index is " + len);
  }
  return *inputs[i];
}

static void check_type(const std::optional<MatValue>& value, ColumnType type) {
  if (value && value->type != type) unexpected_value(lend(*value), type);
}

static std::optional<MatValue> constant(const ScalarNode& node, ColumnType type, const ScalarExecState& state) {
  auto value = node.eval(state);
  check_type(value, type);
  return value;
}

static const void* element(const MatValue& value) {
  return std::visit([](const auto& payload) -> const void* { return &payload; }, value.payload);
}

static Column run(const BinaryOp& op, Shape shape, const void* left, const void* right, size_t count, Bitmap validity,
                  const Bitmap& mask) {
  bool bits = op.result == ColumnType::BOOL;
  Buffer result(bits ? (count + 63) / 64 * 8 : count * width_of(op.result));
  op.run({shape, left, right, result.data(), count, validity, mask});
  if (bits) return Column::of_bits(Bitmap(share(std::move(result)), 0, count), std::move(validity));
  return Column::of_values(op.result, std::move(result), std::move(validity));
}

std::optional<MatValue> BinaryOperator::eval(const ScalarExecState& state) const {
  auto left = operand(inputs, 0).eval(state);
  auto right = operand(inputs, 1).eval(state);
  if (!left || !right) return std::nullopt;
  check_type(left, op->left);
  check_type(right, op->right);
  return materialize(run(*op, Shape::Columns, element(*left), element(*right), 1, {}, {}).row(0));
}

Column BinaryOperator::vectorized_eval(const ScalarExecState& state, const Bitmap& mask) const {
  const ScalarNode &left = operand(inputs, 0), &right = operand(inputs, 1);

  if (right.is_constant(state)) {
    Column column = left.vectorized_eval(state, mask);
    if (op->order != CheckOrder::Arithmetic) column.elements(op->left);
    auto value = constant(right, op->right, state);
    const void* rows = column.elements(op->left);
    if (!value) return repeated(op->result, std::nullopt, column.len());
    return run(*op, Shape::ColumnConstant, rows, element(*value), column.len(), column.validity(), mask);
  }

  if (left.is_constant(state)) {
    std::optional<MatValue> value;
    if (op->order != CheckOrder::Comparison) value = constant(left, op->left, state);
    Column column = right.vectorized_eval(state, mask);
    const void* rows = column.elements(op->right);
    if (op->order == CheckOrder::Comparison) value = constant(left, op->left, state);
    if (!value) return repeated(op->result, std::nullopt, column.len());
    return run(*op, Shape::ConstantColumn, element(*value), rows, column.len(), column.validity(), mask);
  }

  Column a = left.vectorized_eval(state, mask), b = right.vectorized_eval(state, mask);
  const void *left_rows = a.elements(op->left), *right_rows = b.elements(op->right);
  size_t count = std::min(a.len(), b.len());
  Bitmap validity = both_set(a.validity(), b.validity());
  if (validity.size() > count) validity = validity.slice(0, count);
  return run(*op, Shape::Columns, left_rows, right_rows, count, std::move(validity), mask);
}

void register_binary_operators(wire::Registry<ScalarNode>& types) {
  for (const BinaryOp& op : binary_ops()) types.add<BinaryOperator>(op.name, op);
}

void register_binary_operators(FunctionMap& operators) {
  for (const BinaryOp& op : binary_ops())
    operators.add(op.signature, [&op](ExprList inputs, ColumnType, std::string) {
      auto node = std::make_shared<BinaryOperator>(op);
      node->inputs = std::move(inputs);
      return Expr(std::move(node));
    });
}

}  // namespace engine
