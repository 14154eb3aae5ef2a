// The operators: a row for each name and pair of types, and how this server computes them.

#include <cmath>
#include <string_view>
#include <vector>

#include "host/catalog/entries.hpp"
#include "host/types/values.hpp"

namespace host {
namespace {

// Ids count up from here in the order of the groups: int2 < int2 is 10001, and int2 < int4, after
// six names, is 10007.
constexpr Oid first_id = 10001;

using Types = std::initializer_list<Oid>;
using Evaluate = decltype(OperatorRow::evaluate);

/// Every name with every pair of a left and a right type.
struct Group {
  std::initializer_list<const char*> names;
  Types left, right;
  Oid result;  // 0: the wider side
  // Shared by all rows of the group, so it reads the name and the types from the row it is given.
  Evaluate evaluate;
};

Datum comparison(const OperatorRow& op, Datum left, Datum right, Oid collation) {
  int order = compare_values(op.oprleft, left, op.oprright, right, collation);
  std::string_view name = NameStr(op.oprname);
  // This has to come first, as the tests below would take "<>" for a kind of "<" by its first
  // character.
  if (name == "<>") return BoolGetDatum(order != 0);
  return BoolGetDatum((order < 0 && name[0] == '<') || (order > 0 && name[0] == '>') ||
                      (order == 0 && name.ends_with('=')));
}

template <typename Number>
Number compute(char op, Number a, Number b) {
  // Covers all number types, floats included, so a float division by zero is an error and not an
  // infinity. Any character but +, - and * counts as division below.
  if (op == '/' && b == 0) division_by_zero();
  return op == '+' ? a + b : op == '-' ? a - b : op == '*' ? a * b : a / b;
}

Datum integer_arithmetic(const OperatorRow& op, Datum left, Datum right, Oid) {
  // In 128 bits no result of two int64 values overflows, not even the lowest int64 divided by -1,
  // so one check of the range at the end is enough.
  __int128 a = integer(op.oprleft, left), b = integer(op.oprright, right);
  char name = NameStr(op.oprname)[0];
  // The remainder goes through the division, which also catches a zero on the right. It takes the
  // sign of the left side: -7 % 3 is -7 - 3 * -2 = -1.
  return fit_integer(op.oprresult, name == '%' ? a - b * compute('/', a, b) : compute(name, a, b));
}

Datum float_arithmetic(const OperatorRow& op, Datum left, Datum right, Oid) {
  double a = real(op.oprleft, left), b = real(op.oprright, right);
  double result = compute(NameStr(op.oprname)[0], a, b);
  // Narrowing comes before the check, so that 3e38 * 10 is noticed: it is finite as a double but
  // infinite as a float4. An infinity that came in as an operand may go out again.
  if (op.oprresult == FLOAT4OID) result = static_cast<float>(result);
  if (std::isinf(result) && !std::isinf(a) && !std::isinf(b)) out_of_range(op.oprresult);
  return op.oprresult == FLOAT4OID ? Float4GetDatum(static_cast<float>(result)) : Float8GetDatum(result);
}

Datum numeric_arithmetic(const OperatorRow& op, Datum left, Datum right, Oid) {
  Numeric a = DatumGetNumeric(left), b = DatumGetNumeric(right);
  char name = NameStr(op.oprname)[0];
  if (name == '/' || name == '%') return NumericGetDatum(name == '/' ? divide_numeric(a, b) : numeric_remainder(a, b));
  // A subtraction is an addition with the flag set.
  return NumericGetDatum(name == '*' ? multiply_numeric(a, b) : add_numeric(a, b, name == '-'));
}

Datum move_date(const OperatorRow& op, Datum left, Datum right, Oid) {
  // The factor is a long, which keeps the sum from overflowing an int32 before the next line can
  // check it.
  int64 days = DatumGetInt32(left) + (NameStr(op.oprname)[0] == '-' ? -1L : 1L) * DatumGetInt32(right);
  if (days != static_cast<int32>(days)) out_of_range(DATEOID);
  return Int32GetDatum(static_cast<int32>(days));
}

Datum days_between(const OperatorRow&, Datum left, Datum right, Oid) {
  return Int32GetDatum(DatumGetInt32(left) - DatumGetInt32(right));
}

Datum move_timestamp(const OperatorRow& op, Datum left, Datum right, Oid) {
  // A date on the left counts as its midnight, which is why date plus interval gives a timestamp.
  return Int64GetDatum(
      add_interval(microseconds(op.oprleft, left), DatumGetIntervalP(right), NameStr(op.oprname)[0] == '-' ? -1 : 1));
}

Datum date_at_time(const OperatorRow& op, Datum left, Datum right, Oid) {
  // Each side is converted by its own type, so the same function serves date + time and time +
  // date.
  return Int64GetDatum(microseconds(op.oprleft, left) + microseconds(op.oprright, right));
}

/// Round the clock; days and months make no difference.
Datum move_time(const OperatorRow& op, Datum left, Datum right, Oid) {
  // The remainder lies less than a day from zero, on either side, so the sum may fall below
  // midnight by less than a day.
  int64 time =
      compute(NameStr(op.oprname)[0], DatumGetInt64(left), DatumGetIntervalP(right)->time % microseconds_per_day);
  // Adding a day first makes a negative time positive: 01:00 minus 3 hours is -2 hours, then 22,
  // and so 22:00.
  return Int64GetDatum((time + microseconds_per_day) % microseconds_per_day);
}

Datum time_between(const OperatorRow& op, Datum left, Datum right, Oid) {
  int64 time;
  if (__builtin_sub_overflow(DatumGetInt64(left), DatumGetInt64(right), &time)) out_of_range(INTERVALOID);
  // The difference of two times stays in microseconds; that of timestamps is split into days and a
  // rest. Division towards zero gives both parts the same sign: 49 hours are 2 days and 1 hour,
  // -25 hours are -1 day and -1 hour. Months are always 0.
  auto days = static_cast<int32>(op.oprleft == TIMEOID ? 0 : time / microseconds_per_day);
  auto result = static_cast<Interval*>(palloc(sizeof(Interval)));
  *result = {time - days * microseconds_per_day, days, 0};
  return IntervalPGetDatum(result);
}

Datum concatenate(const OperatorRow&, Datum left, Datum right, Oid) {
  // Both lengths are without headers, and the result gets a single new one. Only bytes are moved,
  // so text and bytea can share this.
  Size first = VARSIZE_ANY_EXHDR(left), second = VARSIZE_ANY_EXHDR(right);
  text* result = static_cast<text*>(palloc(VARHDRSZ + first + second));
  SET_VARSIZE(result, static_cast<uint32>(VARHDRSZ + first + second));
  memcpy(result->data, VARDATA(left), first);
  memcpy(result->data + first, VARDATA(right), second);
  return PointerGetDatum(result);
}

// An initializer_list doesn't own its elements, and the copies in the groups point to these
// arrays. They must therefore live as long as the groups and be defined before them.
const Types integers = {INT2OID, INT4OID, INT8OID}, floats = {FLOAT4OID, FLOAT8OID};
const std::initializer_list<const char*> comparisons = {"<", "<=", "=", ">=", ">", "<>"};

// The order decides the ids, so a group put in anywhere but at the end renumbers those after it.
// Varchar is absent: callers turn it into text with operand_type before they look for an operator.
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
    {comparisons, {BYTEAOID}, {BYTEAOID}, BOOLOID, comparison},
    {comparisons, {BOOLOID}, {BOOLOID}, BOOLOID, comparison},
    {{"+", "-", "*", "/", "%"}, integers, integers, 0, integer_arithmetic},
    {{"+", "-", "*", "/"}, floats, floats, 0, float_arithmetic},
    {{"+", "-", "*", "/", "%"}, {NUMERICOID}, {NUMERICOID}, NUMERICOID, numeric_arithmetic},
    {{"+", "-"}, {DATEOID}, {INT4OID}, DATEOID, move_date},
    {{"-"}, {DATEOID}, {DATEOID}, INT4OID, days_between},
    {{"+", "-"}, {DATEOID, TIMESTAMPOID}, {INTERVALOID}, TIMESTAMPOID, move_timestamp},
    {{"+", "-"}, {TIMESTAMPTZOID}, {INTERVALOID}, TIMESTAMPTZOID, move_timestamp},
    {{"+"}, {DATEOID}, {TIMEOID}, TIMESTAMPOID, date_at_time},
    {{"+"}, {TIMEOID}, {DATEOID}, TIMESTAMPOID, date_at_time},
    {{"+", "-"}, {TIMEOID}, {INTERVALOID}, TIMEOID, move_time},
    {{"-"}, {TIMEOID}, {TIMEOID}, INTERVALOID, time_between},
    {{"-"}, {TIMESTAMPOID}, {TIMESTAMPOID}, INTERVALOID, time_between},
    {{"-"}, {TIMESTAMPTZOID}, {TIMESTAMPTZOID}, INTERVALOID, time_between},
    {{"||"}, {TEXTOID}, {TEXTOID}, TEXTOID, concatenate},
    {{"||"}, {BYTEAOID}, {BYTEAOID}, BYTEAOID, concatenate},
};

/// The operator that gives the same with its sides exchanged; empty where there is none.
std::string_view commuted(std::string_view name) {
  constexpr std::string_view pairs[][2] = {{"<", ">"}, {"<=", ">="}, {"=", "="}, {"<>", "<>"}, {"+", "+"}, {"*", "*"}};
  for (auto [one, other] : pairs)
    if (name == one || name == other) return name == one ? other : one;
  // No operator has an empty name, so the search in build() finds nothing and oprcom stays 0, as
  // for "-" or "||".
  return "";
}

using Rows = std::vector<OperatorRow>;

// Types must match exactly; nothing is widened here.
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
          // A result set by the group wins. Otherwise int2 + int8 has lengths 2 and 8 and gives
          // int8, and equal lengths mean equal types, so either side would do.
          row.oprresult = group.result ? group.result : left_wins ? left : right;
          row.evaluate = group.evaluate;
          rows.push_back(row);
        }
  // A second pass, because a commutator may come later than its operator: that of int2 < int4,
  // 10007, is int4 > int2, 10023. The search takes the local rows, as rows() is still waiting for
  // this function.
  for (OperatorRow& row : rows)
    if (const OperatorRow* commutator = find(rows, commuted(NameStr(row.oprname)), row.oprright, row.oprleft))
      row.oprcom = commutator->oid;
  return rows;
}

const Rows& rows() {
  static const Rows all = build();
  return all;
}

}  // namespace

const OperatorRow* operator_row(Oid id) {
  // An id below the first is ruled out before the subtraction, which would wrap. The pointer stays
  // valid, as the vector no longer changes.
  return id >= first_id && id - first_id < rows().size() ? &rows()[id - first_id] : nullptr;
}

const OperatorRow* find_operator(const char* name, Oid left, Oid right) { return find(rows(), name, left, right); }

}  // namespace host
