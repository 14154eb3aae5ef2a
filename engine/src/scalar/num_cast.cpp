/*
 * Casts between integers, floats and decimals, driven by one table with an entry for each
 * supported cast. An entry holds its names, its two types and the function that converts a column.
 * Both forms of evaluation run that function, the row form on a column of one row. The wire
 * registry, the cast signatures and the casts that bring two sides of a hash clause to one type
 * all draw on the same table.
 */
#include "scalar/num_cast.hpp"

#include <cmath>
#include <limits>

#include "scalar/scalar_state.hpp"
#include "scalar/wanted_rows.hpp"

namespace engine {

// C++ leaves the conversion of a float outside the integer's range undefined, so such values are
// clamped first. For int16_t `above` is 32768: 40000.0 gives 32767 and -40000.0 gives -32768. NaN
// fails both comparisons and becomes 0.
template <class To, class From>
static To convert(From value) {
  if constexpr (std::is_floating_point_v<To> || std::is_integral_v<From>) {
    return To(value);
  } else {
    // The first float above the integer's range; the largest integer itself may not be a float.
    constexpr From above = From(uint64_t(1) << (sizeof(To) * 8 - 1));
    if (value >= above) return std::numeric_limits<To>::max();
    if (value < -above) return std::numeric_limits<To>::min();
    return std::isnan(value) ? To(0) : To(value);
  }
}

// The mask is ignored: null and unwanted rows are converted too, so `convert` has to cope with
// whatever they hold.
template <class From, class To, ColumnType target>
static Column convert_rows(const Column& from, const Bitmap&) {
  auto rows = from.typed_array<From>();
  Buffer values(rows.size() * sizeof(To));
  auto* out = values.as<To>();
  for (size_t i = 0; i < rows.size(); i++) out[i] = convert<To>(rows[i]);
  return Column::of_values(target, std::move(values), from.validity());
}

template <class From>
static Column convert_to_decimals(const Column& from, const Bitmap& mask) {
  auto rows = from.typed_array<From>();
  return make_decimals(rows.size(), from.validity(), mask, [&](size_t i, Scope& scope) {
    if constexpr (std::is_same_v<From, float>)
      return Decimal::from_f32(rows[i], scope);
    else if constexpr (std::is_same_v<From, double>)
      return Decimal::from_f64(rows[i], scope);
    else
      return Decimal::from_int(rows[i], scope);
  });
}

// The constructors registered below keep references to the entries, so the table must neither
// change nor go away once it is built.
static const std::vector<NumCastOp>& num_casts() {
  static const auto& table = *new std::vector<NumCastOp>([] {
    std::vector<NumCastOp> ops;
    auto from_each = [&]<class From>(ColumnType source, std::string code, std::string host, std::string decimal) {
      auto to = [&]<class To, ColumnType target>(std::string target_code, std::string target_host) {
        // Integers skip only the cast to their own type. Floats skip FLOAT4 as a target: FLOAT4 to
        // FLOAT8 is in the table, and so is FLOAT8 to itself, but FLOAT8 to FLOAT4 is not.
        if (std::is_floating_point_v<From> ? target == ColumnType::FLOAT4 : source == target) return;
        // From INT2 to INT4 this makes the name "Casti2toi4" and the signature "int4(int2)".
        ops.push_back({"Cast" + code + "to" + target_code, target_host + "(" + host + ")", source, target,
                       convert_rows<From, To, target>});
      };
      to.template operator()<int16_t, ColumnType::INT2>("i2", "int2");
      to.template operator()<int32_t, ColumnType::INT4>("i4", "int4");
      to.template operator()<int64_t, ColumnType::INT8>("i8", "int8");
      to.template operator()<float, ColumnType::FLOAT4>("f4", "float4");
      to.template operator()<double, ColumnType::FLOAT8>("f8", "float8");
      ops.push_back(
          {"DecimalFrom" + decimal, "numeric(" + host + ")", source, ColumnType::DECIMAL, convert_to_decimals<From>});
    };
    from_each.operator()<int16_t>(ColumnType::INT2, "i2", "int2", "Int2");
    from_each.operator()<int32_t>(ColumnType::INT4, "i4", "int4", "Int4");
    from_each.operator()<int64_t>(ColumnType::INT8, "i8", "int8", "Int8");
    from_each.operator()<float>(ColumnType::FLOAT4, "f4", "float4", "F32");
    from_each.operator()<double>(ColumnType::FLOAT8, "f8", "float8", "F64");
    return ops;
  }());
  return table;
}

static const Expr& operand(const ExprList& input) {
  if (input.empty()) fault("cast without an operand");
  return input[0];
}

std::optional<MatValue> NumCast::eval(const ScalarExecState& state) const {
  auto value = operand(input)->eval(state);
  if (!value) return std::nullopt;
  if (value->type != op->source) unexpected_value(lend(*value), op->source);
  // The result is materialized because the converted column is a temporary that ends with this
  // statement.
  return materialize(op->convert(repeated(op->source, lend(*value), 1), {}).row(0));
}

Column NumCast::vectorized_eval(const ScalarExecState& state, const Bitmap& mask) const {
  // typ_ needn't be the entry's target: a constructor from the cast table sets it to the type it
  // is asked for.
  return op->convert(operand(input)->vectorized_eval(state, mask), mask).as_type(typ_);
}

Expr cast_expr(Expr expr, ColumnType target) {
  ColumnType source = expr->typ();
  for (const NumCastOp& op : num_casts()) {
    // The entry from FLOAT8 to itself is passed over, so a cast to the same type ends in the fault
    // below.
    if (op.source != source || op.target != target || source == target) continue;
    auto cast = std::make_shared<NumCast>(op);
    cast->input.push_back(std::move(expr));
    return Expr(std::move(cast));
  }
  fault("not implemented: cast " + std::string(name_of(source)) + " to " + std::string(name_of(target)));
}

std::pair<Expr, Expr> cast_hashclause(Expr left, Expr right) {
  ColumnType a = left->typ(), b = right->typ();
  if (a == b) return {left, right};
  // This and the comparison below rely on the order of ColumnType: the side with the lower type is
  // cast to the higher one. With INT2 on the left and FLOAT8 on the right, the left side becomes
  // FLOAT8.
  auto is_number = [](ColumnType type) { return type >= ColumnType::INT2 && type <= ColumnType::FLOAT8; };
  if (!is_number(a) || !is_number(b))
    throw Error::internal("Cannot cast hashclause '" + left->debug_text() + "' to '" + right->debug_text() +
                          "' to a same type ");
  if (a < b) return {cast_expr(left, b), right};
  return {left, cast_expr(right, a)};
}

void register_num_casts(wire::Registry<ScalarNode>& types) {
  for (const NumCastOp& op : num_casts()) types.add<NumCast>(op.name, op);
}

void register_num_casts(FunctionMap& casts) {
  for (const NumCastOp& op : num_casts())
    casts.add(op.signature, [&op](ExprList input, ColumnType type, std::string) {
      auto cast = std::make_shared<NumCast>(op);
      cast->input = std::move(input);
      cast->typ_ = type;
      return Expr(std::move(cast));
    });
}

}  // namespace engine
