#pragma once
// The operators over two numbers, dates or times: comparisons and arithmetic. They are one kind of node; what differs
// between them stands in a row of the catalogue.

#include <variant>

#include "scalar/function_register.hpp"
#include "scalar/scalar.hpp"

namespace engine {

/// An evaluated operand: one value per row, or one for all rows.
using Operand = std::variant<Column, MatValue>;

struct BinaryInput {
  Operand left, right;
  size_t rows;
  Bitmap validity;     // of the result
  const Bitmap& mask;  // only a row that is valid and asked for may fail
};

/// Comparisons, sums and quotients check constants and columns in different orders. It shows in which fault comes first
/// when several things are wrong.
enum class CheckOrder : uint8_t { Comparison, Sum, Quotient };

struct BinaryOp {
  std::string name, signature;
  ColumnType left, right, result;
  CheckOrder order;
  Column (*run)(const BinaryInput&);
};

/// "<(int2,int4)"
std::string signature_of(std::string_view symbol, ColumnType left, ColumnType right);

// The parts of the catalogue.
void add_comparisons(std::vector<BinaryOp>& ops);
void add_arithmetic(std::vector<BinaryOp>& ops);
void add_decimal_operators(std::vector<BinaryOp>& ops);

std::optional<MatValue> eval_binary(const BinaryOp& op, std::span<const Expr> inputs, const ScalarExecState& state);
Column vectorized_eval_binary(const BinaryOp& op, std::span<const Expr> inputs, const ScalarExecState& state,
                              const Bitmap& mask);

template <class T>
struct BinaryNode : ScalarFamily<T, BinaryOp> {
  using ScalarFamily<T, BinaryOp>::ScalarFamily;

  ColumnType typ() const override { return this->op->result; }
  std::optional<MatValue> eval(const ScalarExecState& state) const override {
    return eval_binary(*this->op, this->children(), state);
  }
  Column vectorized_eval(const ScalarExecState& state, const Bitmap& mask) const override {
    return vectorized_eval_binary(*this->op, this->children(), state, mask);
  }
};

struct BinaryOperator final : BinaryNode<BinaryOperator> {
  ExprList inputs;
  WIRE(BinaryOperator, inputs)

  using BinaryNode::BinaryNode;
  ExprList* children_mut() override { return &inputs; }
};

/// Peers know the operands of decimal operators under another name.
struct DecimalOperator final : BinaryNode<DecimalOperator> {
  ExprList input;
  WIRE(DecimalOperator, input)

  using BinaryNode::BinaryNode;
  ExprList* children_mut() override { return &input; }
};

void register_binary_operators(wire::Registry<ScalarNode>& types);
void register_binary_operators(FunctionMap& operators);

}  // namespace engine
