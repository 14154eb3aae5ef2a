// The operators: a row for each name and pair of types, and how this server computes them.

#include <cmath>
#include <string_view>
#include <vector>

#include "host/catalog/entries.hpp"
#include "host/types/values.hpp"

namespace host {
namespace {

constexpr Oid first_id = 10001;

using Types = std::initializer_list<Oid>;
using Evaluate = decltype(OperatorRow::evaluate);

/// Every name with every pair of a left and a right type.
struct Group {
  std::initializer_list<const char*> names;
  Types left, right;
  Oid result;  // 0: the wider side
  Evaluate evaluate;
};

Timestamp timestamp(Oid type, Datum value) {
  return type == DATEOID ? date_to_timestamp(DatumGetInt32(value)) : DatumGetInt64(value);
}

int compare_floats(double a, double b) {  // not-a-number equals itself and is above all else
  if (std::isnan(a) || std::isnan(b)) return std::isnan(a) - std::isnan(b);
  return compare(a, b);
}

int compare_texts(Oid type, Datum left, Datum right, Oid collation) {
  if (collation != default_collation)
    ereport(ERROR,
            (errcode(ERRCODE_FEATURE_NOT_SUPPORTED), errmsg("this server doesn't compare texts under collation \"%s\"",
                                                            collation ? get_collation_name(collation) : "")));
  auto view = [type](Datum value) {
    std::string_view text(VARDATA(value), VARSIZE_ANY_EXHDR(value));
    while (type == BPCHAROID && text.ends_with(' ')) text.remove_suffix(1);
    return text;
  };
  return compare(view(left).compare(view(right)), 0);
}

int compare_values(const OperatorRow& op, Datum left, Datum right, Oid collation) {
  switch (op.oprleft) {
    case BOOLOID:
      return compare(DatumGetBool(left), DatumGetBool(right));
    case INT2OID:
    case INT4OID:
    case INT8OID:
      return compare(integer(op.oprleft, left), integer(op.oprright, right));
    case FLOAT4OID:
    case FLOAT8OID:
      return compare_floats(real(op.oprleft, left), real(op.oprright, right));
    case NUMERICOID:
      return compare_numeric(DatumGetNumeric(left), DatumGetNumeric(right));
    case INTERVALOID:
      return compare_intervals(DatumGetIntervalP(left), DatumGetIntervalP(right));
    case TEXTOID:
    case BPCHAROID:
      return compare_texts(op.oprleft, left, right, collation);
    default:
      return compare(timestamp(op.oprleft, left), timestamp(op.oprright, right));
  }
}

Datum comparison(const OperatorRow& op, Datum left, Datum right, Oid collation) {
  int order = compare_values(op, left, right, collation);
  std::string_view name = NameStr(op.oprname);
  if (name == "<>") return BoolGetDatum(order != 0);
  return BoolGetDatum((order < 0 && name[0] == '<') || (order > 0 && name[0] == '>') ||
                      (order == 0 && name.ends_with('=')));
}

[[noreturn]] void division_by_zero() {
  ereport(ERROR, (errcode(ERRCODE_DIVISION_BY_ZERO), errmsg("division by zero")));
}

template <typename Number>
Number compute(char op, Number a, Number b) {
  if (op == '/' && b == 0) division_by_zero();
  return op == '+' ? a + b : op == '-' ? a - b : op == '*' ? a * b : a / b;
}

Datum integer_arithmetic(const OperatorRow& op, Datum left, Datum right, Oid) {
  __int128 a = integer(op.oprleft, left), b = integer(op.oprright, right);
  char name = NameStr(op.oprname)[0];
  return fit_integer(op.oprresult, name == '%' ? a - b * compute('/', a, b) : compute(name, a, b));
}

Datum float_arithmetic(const OperatorRow& op, Datum left, Datum right, Oid) {
  double a = real(op.oprleft, left), b = real(op.oprright, right);
  double result = compute(NameStr(op.oprname)[0], a, b);
  if (op.oprresult == FLOAT4OID) result = static_cast<float>(result);
  if (std::isinf(result) && !std::isinf(a) && !std::isinf(b)) out_of_range(op.oprresult);
  return op.oprresult == FLOAT4OID ? Float4GetDatum(static_cast<float>(result)) : Float8GetDatum(result);
}

Datum numeric_arithmetic(const OperatorRow& op, Datum left, Datum right, Oid) {
  Numeric a = DatumGetNumeric(left), b = DatumGetNumeric(right);
  char name = NameStr(op.oprname)[0];
  return NumericGetDatum(name == '*' ? multiply_numeric(a, b) : add_numeric(a, b, name == '-'));
}

Datum move_date(const OperatorRow& op, Datum left, Datum right, Oid) {
  int64 days = DatumGetInt32(left) + (NameStr(op.oprname)[0] == '-' ? -1L : 1L) * DatumGetInt32(right);
  if (days != static_cast<int32>(days)) out_of_range(DATEOID);
  return Int32GetDatum(static_cast<int32>(days));
}

Datum days_between(const OperatorRow&, Datum left, Datum right, Oid) {
  return Int32GetDatum(DatumGetInt32(left) - DatumGetInt32(right));
}

Datum move_timestamp(const OperatorRow& op, Datum left, Datum right, Oid) {
  return Int64GetDatum(
      add_interval(timestamp(op.oprleft, left), DatumGetIntervalP(right), NameStr(op.oprname)[0] == '-' ? -1 : 1));
}

Datum concatenate(const OperatorRow&, Datum left, Datum right, Oid) {
  Size first = VARSIZE_ANY_EXHDR(left), second = VARSIZE_ANY_EXHDR(right);
  text* result = static_cast<text*>(palloc(VARHDRSZ + first + second));
  SET_VARSIZE(result, static_cast<uint32>(VARHDRSZ + first + second));
  memcpy(result->data, VARDATA(left), first);
  memcpy(result->data + first, VARDATA(right), second);
  return PointerGetDatum(result);
}

const Types integers = {INT2OID, INT4OID, INT8OID}, floats = {FLOAT4OID, FLOAT8OID};
const std::initializer_list<const char*> comparisons = {"<", "<=", "=", ">=", ">", "<>"};

const Group groups[] = {
    {comparisons, integers, integers, BOOLOID, comparison},
    {comparisons, floats, floats, BOOLOID, comparison},
    {comparisons, {NUMERICOID}, {NUMERICOID}, BOOLOID, comparison},
    {comparisons, {TEXTOID}, {TEXTOID}, BOOLOID, comparison},
    {comparisons, {BPCHAROID}, {BPCHAROID}, BOOLOID, comparison},
    {comparisons, {DATEOID, TIMESTAMPOID}, {DATEOID, TIMESTAMPOID}, BOOLOID, comparison},
    {comparisons, {TIMESTAMPTZOID}, {TIMESTAMPTZOID}, BOOLOID, comparison},
    {comparisons, {TIMEOID}, {TIMEOID}, BOOLOID, comparison},
    {comparisons, {INTERVALOID}, {INTERVALOID}, BOOLOID, comparison},
    {comparisons, {BOOLOID}, {BOOLOID}, BOOLOID, comparison},
    {{"+", "-", "*", "/", "%"}, integers, integers, 0, integer_arithmetic},
    {{"+", "-", "*", "/"}, floats, floats, 0, float_arithmetic},
    {{"+", "-", "*"}, {NUMERICOID}, {NUMERICOID}, NUMERICOID, numeric_arithmetic},
    {{"/", "%"}, {NUMERICOID}, {NUMERICOID}, NUMERICOID, nullptr},
    {{"+", "-"}, {DATEOID}, {INT4OID}, DATEOID, move_date},
    {{"-"}, {DATEOID}, {DATEOID}, INT4OID, days_between},
    {{"+", "-"}, {DATEOID, TIMESTAMPOID}, {INTERVALOID}, TIMESTAMPOID, move_timestamp},
    {{"+", "-"}, {TIMESTAMPTZOID}, {INTERVALOID}, TIMESTAMPTZOID, move_timestamp},
    {{"+"}, {DATEOID}, {TIMEOID}, TIMESTAMPOID, nullptr},
    {{"+"}, {TIMEOID}, {DATEOID}, TIMESTAMPOID, nullptr},
    {{"+", "-"}, {TIMEOID}, {INTERVALOID}, TIMEOID, nullptr},
    {{"-"}, {TIMEOID}, {TIMEOID}, INTERVALOID, nullptr},
    {{"-"}, {TIMESTAMPOID}, {TIMESTAMPOID}, INTERVALOID, nullptr},
    {{"-"}, {TIMESTAMPTZOID}, {TIMESTAMPTZOID}, INTERVALOID, nullptr},
    {{"||"}, {TEXTOID}, {TEXTOID}, TEXTOID, concatenate},
    {{"||"}, {BYTEAOID}, {BYTEAOID}, BYTEAOID, concatenate},
};

const char* counterpart(std::string_view name, bool negated) {
  struct {
    const char *name, *commuted, *negated;
  } pairs[] = {{"<", ">", ">="}, {"<=", ">=", ">"}, {"=", "=", "<>"},    {">=", "<=", "<"},
               {">", "<", "<="}, {"<>", "<>", "="}, {"+", "+", nullptr}, {"*", "*", nullptr}};
  for (const auto& pair : pairs)
    if (name == pair.name) return negated ? pair.negated : pair.commuted;
  return nullptr;
}

using Rows = std::vector<OperatorRow>;

const OperatorRow* find(const Rows& rows, std::string_view name, Oid left, Oid right) {
  for (const OperatorRow& row : rows)
    if (row.oprleft == left && row.oprright == right && name == NameStr(row.oprname)) return &row;
  return nullptr;
}

Rows build() {
  Rows rows;
  for (const Group& group : groups)
    for (Oid left : group.left)
      for (Oid right : group.right)
        for (const char* name : group.names) {
          OperatorRow row{};
          row.oid = first_id + static_cast<Oid>(rows.size());
          strcpy(NameStr(row.oprname), name);
          row.oprleft = left;
          row.oprright = right;
          // In both families the wider type is the longer one.
          bool left_wins = type_row(left)->typlen >= type_row(right)->typlen;
          row.oprresult = group.result ? group.result : left_wins ? left : right;
          row.evaluate = group.evaluate;
          rows.push_back(row);
        }
  for (OperatorRow& row : rows) {
    const char *commuted = counterpart(NameStr(row.oprname), false), *negated = counterpart(NameStr(row.oprname), true);
    const OperatorRow* commutator = commuted ? find(rows, commuted, row.oprright, row.oprleft) : nullptr;
    const OperatorRow* negator = negated ? find(rows, negated, row.oprleft, row.oprright) : nullptr;
    row.oprcom = commutator ? commutator->oid : InvalidOid;
    row.oprnegate = negator ? negator->oid : InvalidOid;
  }
  return rows;
}

const Rows& rows() {
  static const Rows all = build();
  return all;
}

}  // namespace

const OperatorRow* operator_row(Oid id) {
  return id >= first_id && id - first_id < rows().size() ? &rows()[id - first_id] : nullptr;
}

const OperatorRow* find_operator(const char* name, Oid left, Oid right) { return find(rows(), name, left, right); }

}  // namespace host
