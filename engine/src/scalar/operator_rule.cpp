/*
 * Runs a rule's loop over two operands: it picks the loop by which side is constant and wraps the
 * filled buffer as a column.
 */
#include "scalar/operator_rule.hpp"

namespace engine {

static const void* elements(const Operand& operand) {
  if (auto* column = std::get_if<Column>(&operand)) return column->elements(column->atttype);
  // The pointer leads into the operand itself, which must outlive the loop.
  return std::visit([](const auto& payload) -> const void* { return &payload; }, std::get<MatValue>(operand).payload);
}

Column run_loop(const Operand& left, const Operand& right, const BinaryInput& input, ColumnType type,
                void (*const (&loops)[3])(const Elements&)) {
  // Two constants are two columns of one row.
  bool left_constant = std::holds_alternative<MatValue>(left), right_constant = std::holds_alternative<MatValue>(right);
  // The order must match the list in `run_rule`. Two constants have one element each, so `rows`
  // must then be 1.
  auto* loop = loops[left_constant == right_constant ? 0 : right_constant ? 1 : 2];
  bool bits = type == ColumnType::BOOL;
  // Truths are written in whole words of 64 bits: 65 rows take 16 bytes.
  Buffer result(bits ? (input.rows + 63) / 64 * 8 : input.rows * width_of(type));
  loop({elements(left), elements(right), input.rows, input.validity, input.mask, result.data()});
  if (bits) return Column::of_bits(Bitmap(share(std::move(result)), 0, input.rows), input.validity);
  return Column::of_values(type, std::move(result), input.validity);
}

}  // namespace engine
