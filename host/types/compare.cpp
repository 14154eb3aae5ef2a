// The order of values.

#include <cmath>
#include <string_view>

#include "collation/ctype_lib.hpp"
#include "host/catalog/entries.hpp"
#include "host/types/values.hpp"

namespace host {
namespace {

// Subtracting the two test results gives the order: 1 - 0 puts a lone NaN on the left above the
// right, 0 - 1 puts it below, and two NaNs give 0. Without this step compare would return 0 for
// NaN against any number.
int compare_floats(double a, double b) {  // not-a-number equals itself and is above all else
  if (std::isnan(a) || std::isnan(b)) return std::isnan(a) - std::isnan(b);
  return compare(a, b);
}

// The view points into the value and copies nothing, so the value must outlive it. Trailing blanks
// of a fixed-length text don't count: "ab  " compares like "ab".
std::string_view characters(Oid type, Datum value) {
  std::string_view text(VARDATA(value), VARSIZE_ANY_EXHDR(value));
  while (type == BPCHAROID && text.ends_with(' ')) text.remove_suffix(1);
  return text;
}

int compare_texts(std::string_view left, std::string_view right, Oid collation) {
  // Without a collation, or with the default one, the bytes decide, and a prefix comes before the
  // longer text.
  if (!collation || collation == default_collation) return compare(left.compare(right), 0);
  const collation::CHARSET_INFO* rules = collation::get_collation_by_name(collation_name(collation));
  if (!rules)
    ereport(ERROR,
            (errcode(ERRCODE_UNDEFINED_OBJECT), errmsg("collation \"%s\" does not exist", collation_name(collation))));
  return compare(collation::my_strnncoll(rules, left, right), 0);
}

}  // namespace

int compare_values(Oid left_type, Datum left, Oid right_type, Datum right, Oid collation) {
  // The left type alone picks the branch, so the right one must belong to the same family. Each
  // side is still read by its own type, which lets an INT2 meet an INT8.
  switch (left_type) {
    case BOOLOID:
      return compare(DatumGetBool(left), DatumGetBool(right));
    case INT2OID:
    case INT4OID:
    case INT8OID:
      return compare(integer(left_type, left), integer(right_type, right));
    case FLOAT4OID:
    case FLOAT8OID:
      return compare_floats(real(left_type, left), real(right_type, right));
    case NUMERICOID:
      return compare_numeric(DatumGetNumeric(left), DatumGetNumeric(right));
    case INTERVALOID:
      return compare_intervals(DatumGetIntervalP(left), DatumGetIntervalP(right));
    case TEXTOID:
    case VARCHAROID:
    case BPCHAROID:
    case BYTEAOID:
      return compare_texts(characters(left_type, left), characters(right_type, right), collation);
    default:
      // A date becomes its midnight in microseconds here, so it can be compared with a timestamp.
      return compare(microseconds(left_type, left), microseconds(right_type, right));
  }
}

}  // namespace host
