#pragma once
// The operators over two values of fixed width: comparisons and arithmetic of numbers, dates and times. They are one
// type of node; what differs between them stands in a row of the catalogue.

#include "scalar/function_register.hpp"
#include "scalar/scalar.hpp"

namespace engine {

/// Which operands are columns. The other one is a single value.
enum class Shape : uint8_t { ColumnConstant, ConstantColumn, Columns };

/// What an operator runs over: plain arrays, or one element for a constant.
struct BinaryRows {
  Shape shape;
  const void *left, *right;
  void* result;  // BOOL: one bit per row, in whole words
  size_t count;
  // Only a row that is valid and asked for may fail.
  const Bitmap &validity, &mask;
};

/// Comparisons, arithmetic and divisions check constants and columns in different orders. Peers see it in which fault
/// comes first when several things are wrong.
enum class CheckOrder : uint8_t { Comparison, Arithmetic, Division };

struct BinaryOp {
  std::string name, signature;
  ColumnType left, right, result;
  CheckOrder order;
  void (*run)(const BinaryRows&);
};

struct BinaryOperator final : ScalarFamily<BinaryOperator, BinaryOp> {
  ExprList inputs;
  WIRE(BinaryOperator, inputs)

  using ScalarFamily::ScalarFamily;

  ColumnType typ() const override { return op->result; }
  ExprList* children_mut() override { return &inputs; }
  std::optional<MatValue> eval(const ScalarExecState& state) const override;
  Column vectorized_eval(const ScalarExecState& state, const Bitmap& mask) const override;
};

void register_binary_operators(wire::Registry<ScalarNode>& types);
void register_binary_operators(FunctionMap& operators);

// The parts of the catalogue.
void add_comparisons(std::vector<BinaryOp>& ops);
void add_arithmetic(std::vector<BinaryOp>& ops);

}  // namespace engine
