/*
 * Compares texts under the collation that a node names. `my_strnncoll` gives the order of two
 * texts, and the comparison in the node's catalogue row turns it into a truth value. Evaluation by
 * column first takes a COALESCE apart, then tells apart two constants, one constant and two
 * columns, so that a constant is evaluated only once.
 */
#include "scalar/operator_string_cmp.hpp"

#include "collation/ctype_lib.hpp"
#include "scalar/coalesce.hpp"
#include "scalar/scalar_state.hpp"
#include "scalar/wanted_rows.hpp"

namespace engine {

static const std::vector<StringCmpOp>& string_comparisons() {
  // Never destroyed, because the factories registered below keep references to the rows.
  static const auto& catalogue = *new std::vector<StringCmpOp>([] {
    std::vector<StringCmpOp> ops;
    // The three types are evaluated alike; their rows differ in name and signature only.
    for (std::string type : {"Text", "Bpchar", "Varchar"})
      for (const Comparison& comparison : comparisons) {
        std::string_view name = comparison.name;
        // The registered names depart from the shared table: NE becomes "TextNEq", and EQ becomes
        // "TextEqr" and "VarcharEqr" but "BpcharEq".
        if (name == "NE") name = "NEq";
        if (name == "EQ") name = type == "Bpchar" ? "Eq" : "Eqr";
        std::string host_name = char(std::tolower(type[0])) + type.substr(1);
        ops.push_back(
            {type + std::string(name), comparison.symbol + ("(" + host_name + "," + host_name + ")"), comparison});
      }
    return ops;
  }());
  return catalogue;
}

// The check covers both operands, so asking for the first already faults if the second is missing.
static const ScalarNode& operand(const ExprList& input, size_t i) {
  if (input.size() < 2) fault("comparison of " + std::to_string(input.size()) + " texts");
  return *input[i];
}

// `missing` is the start of the message, which the two ways of evaluation word differently. The
// result is never null.
static const collation::CHARSET_INFO* find_collation(const std::string& name, const char* missing) {
  const auto* collation = collation::get_collation_by_name(name);
  if (!collation) throw Error::internal(missing + name);
  return collation;
}

std::optional<MatValue> StringCmp::eval(const ScalarExecState& state) const {
  auto left = operand(input, 0).eval(state), right = operand(input, 1).eval(state);
  // A null side ends the evaluation before types and collation are looked at, so an unknown
  // collation goes unnoticed here.
  if (!left || !right) return std::nullopt;
  if (left->type != ColumnType::BINARY || right->type != ColumnType::BINARY)
    throw Error::internal(op->name + "'s arguments should be SLICE.");
  int order = collation::my_strnncoll(find_collation(collation, "invalid  collation:  "),
                                      std::get<std::string>(left->payload), std::get<std::string>(right->payload));
  return MatValue{ColumnType::BOOL, op->comparison(order)};
}

/// A comparison with COALESCE as the COALESCE of comparisons with its operands, which is the same. No row then needs a
/// copy of its text, and one that all rows get may be long. Null if neither side is a COALESCE.
static Expr by_operand(const StringCmp& comparison) {
  // COALESCE(a, b) = 'x' becomes COALESCE(a = 'x', b = 'x'). Where a is null, so is its
  // comparison, and b decides. If both sides are a COALESCE, the left is taken apart first, and
  // the right when a part is itself evaluated as a column.
  for (size_t side : {0, 1}) {
    auto* texts = dynamic_cast<const ScalarCoalesce*>(&operand(comparison.input, side));
    if (!texts) continue;
    ExprList comparisons;
    for (const Expr& text : texts->input) {
      // The copy keeps the row, the collation and the other side; only this side is replaced.
      auto part = std::make_shared<StringCmp>(comparison);
      part->input[side] = text;
      comparisons.push_back(std::move(part));
    }
    return std::make_shared<ScalarCoalesce>(std::move(comparisons));
  }
  return nullptr;
}

Column StringCmp::vectorized_eval(const ScalarExecState& state, const Bitmap& mask) const {
  if (Expr comparisons = by_operand(*this)) return comparisons->vectorized_eval(state, mask);
  const ScalarNode &left = operand(input, 0), &right = operand(input, 1);
  // Looked up before any operand is evaluated, so here an unknown collation fails even if all
  // texts are null.
  const auto* collation = find_collation(this->collation, "Invalid collation ");
  auto compare = [&](size_t rows, const Bitmap& validity, auto left, auto right) {
    return make_truths(rows, validity, mask,
                       [&](size_t i) { return op->comparison(collation::my_strnncoll(collation, left(i), right(i))); });
  };

  bool left_constant = left.is_constant(state), right_constant = right.is_constant(state);
  // Evaluated once, and the result, null or not, stands for all rows.
  if (left_constant && right_constant) return repeated(ColumnType::BOOL, lend(eval(state)), state.tuples());
  if (left_constant || right_constant) {
    auto value = (left_constant ? left : right).eval(state);
    // A null constant settles all rows, and the column is not evaluated at all.
    if (!value || value->type != ColumnType::BINARY) return repeated(ColumnType::BOOL, std::nullopt, state.tuples());
    Column column = (left_constant ? right : left).vectorized_eval(state, mask);
    auto rows = column.typed_array<std::string_view>();
    auto row = [&](size_t i) { return rows[i]; };
    // The view points into `value`, as `rows` point into `column`. Both live until `compare` has
    // returned its own column.
    auto constant = [text = std::string_view(std::get<std::string>(value->payload))](size_t) { return text; };
    // The constant stays on its side, since exchanging the texts would reverse the order that the
    // comparison reads.
    return left_constant ? compare(rows.size(), column.validity(), constant, row)
                         : compare(rows.size(), column.validity(), row, constant);
  }

  Column a = left.vectorized_eval(state, mask), b = right.vectorized_eval(state, mask);
  auto a_rows = a.typed_array<std::string_view>(), b_rows = b.typed_array<std::string_view>();
  // Each row reads both arrays at the same index, so columns of different lengths are a fault and
  // are not cut to the shorter one.
  if (a.len() != b.len()) fault("columns of " + std::to_string(a.len()) + " and " + std::to_string(b.len()) + " texts");
  return compare(
      a.len(), both_set(a.validity(), b.validity()), [&](size_t i) { return a_rows[i]; },
      [&](size_t i) { return b_rows[i]; });
}

void register_string_comparisons(wire::Registry<ScalarNode>& types) {
  for (const StringCmpOp& op : string_comparisons()) types.add<StringCmp>(op.name, op);
}

// The catalogue row gives the comparison, while result type and collation come from the caller.
// The collation is kept as a name, so an unknown one fails only at evaluation.
void register_string_comparisons(FunctionMap& operators) {
  for (const StringCmpOp& op : string_comparisons())
    operators.add(op.signature, [&op](ExprList input, ColumnType type, std::string collation) {
      auto node = std::make_shared<StringCmp>(op);
      node->input = std::move(input);
      node->typ_ = type;
      node->collation = std::move(collation);
      return Expr(std::move(node));
    });
}

}  // namespace engine
