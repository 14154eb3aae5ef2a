/*
 * Evaluates AND, OR and NOT with SQL's three truth values, for a single row or for a whole column.
 * The row form stops at the operand that settles the result. The column form folds the operands
 * from left to right into one result column, 64 rows at a time, and asks each further operand only
 * for the rows that are still undecided.
 */
#include "scalar/boolexpr.hpp"

namespace engine {

std::optional<MatValue> ScalarBool::eval(const ScalarExecState& state) const {
  bool null_seen = false;
  for (const Expr& operand : input) {
    auto value = operand->eval(state);
    if (!value) {
      null_seen = true;
      continue;
    }
    if (value->type != ColumnType::BOOL) continue;
    bool truth = std::get<bool>(value->payload);
    if (ty == BoolType::NOT) return MatValue{ColumnType::BOOL, !truth};
    // True settles OR and false settles AND, even after a null: null OR true is true.
    if (truth == (ty == BoolType::OR)) return value;
  }
  if (null_seen) return std::nullopt;
  return MatValue{ColumnType::BOOL, ty == BoolType::AND};
}

/// The truth of up to 64 rows. Rows that are neither true nor false are null.
struct Truths {
  uint64_t yes, no;

  // With valid 011 and bits 101, yes is 001 and no is 010; the third row is null, whatever its bit
  // says.
  Truths(const Column& column, const Bitmap& bits, size_t word) {
    uint64_t valid = word_or_ones(column.validity(), word);
    yes = valid & bits.word(word);
    no = valid & ~yes;
  }
};

Column ScalarBool::vectorized_eval(const ScalarExecState& state, const Bitmap& mask) const {
  if (input.empty()) fault("boolean expression without an operand");
  Column result = input[0]->vectorized_eval(state, mask);
  Bitmap bits = result.typed_array<bool>();
  if (ty == BoolType::NOT) {
    if (input.size() > 1) {
      input[1]->vectorized_eval(state, mask);
      throw Error::internal("NOT cannot have multi arguments");
    }
    return Column::of_bits(make_bitmap(bits.size(), [&](size_t i) { return ~bits.word(i); }), result.validity());
  }

  // One true operand settles OR, one false operand settles AND. Later operands are asked for the other rows only, and
  // not at all if there are none.
  for (size_t k = 1; k < input.size(); k++) {
    Bitmap open = make_bitmap(bits.size(), [&](size_t i) {
      Truths left(result, bits, i);
      return word_or_ones(mask, i) & ~(ty == BoolType::OR ? left.yes : left.no);
    });
    if (open.unset() == open.size()) break;

    Column next = input[k]->vectorized_eval(state, open);
    Bitmap next_bits = next.typed_array<bool>();
    if (next_bits.size() != bits.size()) fault("operands of different length");
    // In a settled row the left side alone decides, so it doesn't matter what the next operand
    // holds there.
    Bitmap yes = make_bitmap(bits.size(), [&](size_t i) {
      Truths left(result, bits, i), right(next, next_bits, i);
      return ty == BoolType::OR ? left.yes | right.yes : left.yes & right.yes;
    });
    Bitmap validity;
    if (result.null_count() + next.null_count() > 0)
      validity = make_bitmap(bits.size(), [&](size_t i) {
        Truths left(result, bits, i), right(next, next_bits, i);
        return yes.word(i) | (ty == BoolType::OR ? left.no & right.no : left.no | right.no);
      });
    result = Column::of_bits(yes, std::move(validity));
    // Truths reads these bits together with the validity of `result`, so both have to move on in
    // step.
    bits = std::move(yes);
  }
  return result;
}

}  // namespace engine
