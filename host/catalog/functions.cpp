// The functions: casts between numbers, a few others, and the aggregates.

#include <algorithm>
#include <cmath>
#include <string>
#include <vector>

#include "host/catalog/entries.hpp"
#include "host/types/values.hpp"

Datum DirectFunctionCall1Coll(PGFunction function, Oid collation, Datum arg1) {
  return DirectFunctionCall2Coll(function, collation, arg1, 0);
}

/// None of the functions that can be called so minds a collation.
Datum DirectFunctionCall2Coll(PGFunction function, Oid, Datum arg1, Datum arg2) {
  // Both arguments travel in a struct on the stack, so the called function must not keep a pointer
  // to it.
  FunctionCallInfoData info = {{arg1, arg2}};
  return function(&info);
}

namespace host {
namespace {

// A row's id is this plus its place in the vector, so a row added in the middle of build() shifts
// the ids of all after it.
constexpr Oid first_id = 20001;

// For a function without arguments this is 0, as add() starts from a zeroed row.
Oid argument_type(const FunctionRow& function) { return function.proargtypes.values[0]; }

// ---- functions ----

/// The ways to and from numeric lead over the text.
Datum convert_number(Oid source, Oid target, Datum value) {
  // Sums need this: float4 and numeric are added up in their own type.
  if (source == target) return value;
  if (source == NUMERICOID) {
    // A precision of 1000 and a scale of 0, packed as parse_type packs them. It takes the fraction
    // off before the text is read as an integer.
    constexpr int32 whole_number = (1000 << 16) + VARHDRSZ;
    if (!is_float(target)) value = fit_to_typmod(source, whole_number, value);
    return input_value(target, -1, output_value(source, value));
  }
  if (is_float(source)) {
    double number = real(source, value);
    if (target == FLOAT8OID) return Float8GetDatum(number);
    if (target == FLOAT4OID) {
      // A finite double such as 1e300 becomes infinite as a float and is refused, while a value
      // that was infinite already passes.
      if (std::isinf(static_cast<float>(number)) && !std::isinf(number)) out_of_range(target);
      return Float4GetDatum(static_cast<float>(number));
    }
    // Only the digits that the type can vouch for are written: the float4 nearest to 0.1 is
    // 0.10000000149 as a double, but six digits give 0.1.
    const char* digits = source == FLOAT4OID ? "%.6g" : "%.15g";
    if (target == NUMERICOID) return NumericGetDatum(parse_numeric(psprintf(digits, number)));
    // Under the usual rounding mode halves go to the even neighbour: 2.5 becomes 2 and 3.5 becomes
    // 4.
    number = std::rint(number);
    // Written as a negation so that NaN, for which both comparisons are false, is refused too. The
    // upper end is excluded because 2^63 itself is no int64. This must precede the cast, which is
    // undefined outside that range.
    if (!(number >= -0x1p63 && number < 0x1p63)) out_of_range(target);
    return fit_integer(target, static_cast<int64>(number));
  }
  int64 number = integer(source, value);
  switch (target) {
    case FLOAT4OID:
      return Float4GetDatum(static_cast<float>(number));
    case FLOAT8OID:
      return Float8GetDatum(static_cast<double>(number));
    case NUMERICOID:
      return NumericGetDatum(parse_numeric(psprintf("%ld", number)));
    default:
      return fit_integer(target, number);
  }
}

Datum cast_number(const FunctionRow& cast, Datum value) {
  return convert_number(argument_type(cast), cast.prorettype, value);
}

Datum midnight(const FunctionRow&, Datum date) { return Int64GetDatum(microseconds(DATEOID, date)); }

Datum text_length(const FunctionRow&, Datum value) {
  // Counts characters and not bytes, with the header left out of the length.
  return Int32GetDatum(pg_mbstrlen_with_len(VARDATA(value), VARSIZE_ANY_EXHDR(value)));
}

// ---- aggregates ----

using Values = std::span<const Datum>;

Datum count(const FunctionRow&, Values values, Oid) { return Int64GetDatum(std::ssize(values)); }

// Needs at least one value, as do the aggregates below; only count can take an empty span.
Datum any(const FunctionRow&, Values values, Oid) { return values[0]; }

Datum extreme(const FunctionRow& function, Values values, Oid collation) {
  Oid type = function.prorettype;
  // The result is one of the arguments itself, so for a type passed by reference it points to the
  // argument's memory. One scan finds both ends, and the row's name picks which is returned.
  auto [least, greatest] =
      std::ranges::minmax(values, [=](Datum a, Datum b) { return compare_values(type, a, type, b, collation) < 0; });
  return strcmp(NameStr(function.proname), "min") == 0 ? least : greatest;
}

Datum sum(const FunctionRow& function, Values values, Oid) {
  Oid type = function.prorettype;
  const OperatorRow* plus = find_operator("+", type, type);
  // Starting from the first value spares a zero of each type. Arguments are widened before they
  // are added: two int4 values of 2000000000 make 4000000000, which only the int8 total can hold.
  Datum total = convert_number(argument_type(function), type, values[0]);
  for (Datum value : values.subspan(1))
    total = plus->evaluate(*plus, total, convert_number(argument_type(function), type, value), InvalidOid);
  return total;
}

Datum average(const FunctionRow& function, Values values, Oid) {
  const OperatorRow* divide = find_operator("/", function.prorettype, function.prorettype);
  // The sum is given the row of avg, so it adds up in the type of the average and not in that of
  // sum. For the int4 values 1 and 2 that is numeric 3, divided by the count as numeric 2.
  Datum divisor = convert_number(INT8OID, function.prorettype, count(function, values, InvalidOid));
  return divide->evaluate(*divide, sum(function, values, InvalidOid), divisor, InvalidOid);
}

// ---- the rows ----

constexpr Oid numbers[] = {INT2OID, INT4OID, INT8OID, FLOAT4OID, FLOAT8OID, NUMERICOID};
constexpr Oid ordered_types[] = {BOOLOID,    INT2OID,      INT4OID,        INT8OID,    FLOAT4OID, FLOAT8OID,
                                 NUMERICOID, TEXTOID,      BPCHAROID,      VARCHAROID, BYTEAOID,  DATEOID,
                                 TIMEOID,    TIMESTAMPOID, TIMESTAMPTZOID, INTERVALOID};

const char* name_of(Oid type) { return NameStr(type_row(type)->typname); }

std::vector<FunctionRow> build() {
  std::vector<FunctionRow> rows;
  auto add = [&rows](const std::string& name, std::initializer_list<Oid> arguments, Oid result) -> FunctionRow& {
    // Zeroing matters beyond the arguments: a null aggregate is how is_aggregate tells a plain
    // function.
    FunctionRow row{};
    row.oid = first_id + static_cast<Oid>(rows.size());
    strcpy(NameStr(row.proname), name.c_str());
    row.pronargs = static_cast<int16>(arguments.size());
    std::ranges::copy(arguments, row.proargtypes.values);
    row.prorettype = result;
    // The reference holds only until the next add() makes the vector grow, so callers set the
    // pointer in the same statement.
    return rows.emplace_back(row);
  };
  // Six types make 30 pairs of different ones, and float8 to itself is the 31st row. The casts
  // thus have the ids 20001 to 20031, and timestamp follows with 20032.
  for (Oid target : numbers)
    for (Oid source : numbers)
      if (source != target || target == FLOAT8OID) add(name_of(target), {source}, target).evaluate = cast_number;
  add("timestamp", {DATEOID}, TIMESTAMPOID).evaluate = midnight;
  add("length", {TEXTOID}, INT4OID).evaluate = text_length;

  add("count", {}, INT8OID).aggregate = count;
  for (Oid type : ordered_types) {
    add("count", {type}, INT8OID).aggregate = count;
    add("min", {type}, type).aggregate = extreme;
    add("max", {type}, type).aggregate = extreme;
    add("any", {type}, type).aggregate = any;
  }
  for (Oid type : numbers) {
    // Integers are summed in a wider type: int2 and int4 in int8, int8 in numeric. The others keep
    // their own.
    Oid total = type == INT2OID || type == INT4OID ? Oid{INT8OID} : type == INT8OID ? Oid{NUMERICOID} : type;
    add("sum", {type}, total).aggregate = sum;
    add("avg", {type}, is_float(type) ? FLOAT8OID : NUMERICOID).aggregate = average;
  }

  // These and the comparisons below have neither evaluate nor aggregate, as they serve only to be
  // named. Their two arguments keep them out of find_function.
  for (Oid type : {INT2OID, INT4OID, INT8OID})
    add(std::string("hash") + name_of(type) + "extended", {type, INT8OID}, INT8OID);
  // A pair gets a comparison just where the operators know "<" for it. This builds the operator
  // rows if they don't exist yet, so building those must never ask for functions in turn.
  for (Oid left : ordered_types)
    for (Oid right : ordered_types)
      if (find_operator("<", left, right)) add("compare", {left, right}, INT4OID);
  return rows;
}

const std::vector<FunctionRow>& rows() {
  // Built on first use and never changed afterwards, so pointers to rows stay valid.
  static const std::vector<FunctionRow> all = build();
  return all;
}

}  // namespace

const FunctionRow* function_row(Oid id) {
  return id >= first_id && id - first_id < rows().size() ? &rows()[id - first_id] : nullptr;
}

const FunctionRow* find_function(const char* name, Oid argument) {
  for (const FunctionRow& row : rows())
    if (row.pronargs <= 1 && argument_type(row) == argument && !strcmp(NameStr(row.proname), name)) return &row;
  return nullptr;
}

bool is_aggregate(const char* name) {
  const FunctionRow* row = find_function(name, INT4OID);  // every one takes that
  return row && row->aggregate;
}

Oid partition_support_function(char strategy, Oid key, Oid value) {
  bool hash = strategy == PARTITION_STRATEGY_HASH;
  for (const FunctionRow& row : rows()) {
    // Two-argument rows are either hash functions or comparisons, and the prefix of the name
    // separates them. Hashing looks only at the type of the value: int4 finds hashint4extended. A
    // comparison must match both types.
    if (row.pronargs != 2 || std::string_view(NameStr(row.proname)).starts_with("hash") != hash) continue;
    if (hash ? argument_type(row) == value : argument_type(row) == key && row.proargtypes.values[1] == value)
      return row.oid;
  }
  ereport(ERROR,
          (errcode(ERRCODE_FEATURE_NOT_SUPPORTED), errmsg("can't partition so by a key of type %s", name_of(key))));
}

}  // namespace host
