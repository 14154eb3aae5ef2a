#include "scalar/num_cast.hpp"

#include <cmath>
#include <limits>

#include "column/mutable_column.hpp"
#include "scalar/scalar_state.hpp"

namespace engine {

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

static const std::vector<NumCastOp>& num_casts() {
  static const auto& table = *new std::vector<NumCastOp>([] {
    std::vector<NumCastOp> ops;
    auto add = [&]<class From, class To>(ColumnType source, std::string from, std::string from_host, ColumnType target,
                                         std::string to, std::string to_host) {
      ops.push_back({"Cast" + from + "to" + to, to_host + "(" + from_host + ")", source, target,
                     [](const void* from, void* to, size_t count) {
                       auto* in = static_cast<const From*>(from);
                       auto* out = static_cast<To*>(to);
                       for (size_t i = 0; i < count; i++) out[i] = convert<To>(in[i]);
                     }});
    };
    auto to_each = [&]<class From>(ColumnType source, std::string from, std::string host) {
      if (source != ColumnType::INT2)
        add.template operator()<From, int16_t>(source, from, host, ColumnType::INT2, "i2", "int2");
      if (source != ColumnType::INT4)
        add.template operator()<From, int32_t>(source, from, host, ColumnType::INT4, "i4", "int4");
      if (source != ColumnType::INT8)
        add.template operator()<From, int64_t>(source, from, host, ColumnType::INT8, "i8", "int8");
      if constexpr (!std::is_floating_point_v<From>)
        add.template operator()<From, float>(source, from, host, ColumnType::FLOAT4, "f4", "float4");
      add.template operator()<From, double>(source, from, host, ColumnType::FLOAT8, "f8", "float8");
    };
    to_each.operator()<int16_t>(ColumnType::INT2, "i2", "int2");
    to_each.operator()<int32_t>(ColumnType::INT4, "i4", "int4");
    to_each.operator()<int64_t>(ColumnType::INT8, "i8", "int8");
    to_each.operator()<float>(ColumnType::FLOAT4, "f4", "float4");
    to_each.operator()<double>(ColumnType::FLOAT8, "f8", "float8");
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
  return visit(kind_of(op->source), [&]<class From>() {
    From from = unwrap<From>(lend(*value), op->source);
    return visit(kind_of(op->target), [&]<class To>() {
      To to{};
      op->convert(&from, &to, 1);
      return std::optional(materialize(Value{op->target, to}));
    });
  });
}

Column NumCast::vectorized_eval(const ScalarExecState& state, const Bitmap& mask) const {
  Column from = operand(input)->vectorized_eval(state, mask);
  if (kind_of(typ_) != kind_of(op->target))
    fault("a cast to " + std::string(name_of(op->target)) + " made for another type");
  Buffer values(from.len() * width_of(op->target));
  op->convert(from.elements(op->source), values.data(), from.len());
  return Column::of_values(typ_, std::move(values), from.validity());
}

Expr cast_expr(Expr expr, ColumnType target) {
  ColumnType source = expr->typ();
  for (const NumCastOp& op : num_casts()) {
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
