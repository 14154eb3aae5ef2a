// Decimal numbers of any length, in digits of base 10000.

#include <algorithm>
#include <cstdio>
#include <cstdlib>

#include "host/types/values.hpp"

/// The value is the sum of digits[i] * 10000^(weight - i).
struct NumericData {
  // In bytes, header included. The number of digits isn't stored; count derives it from this.
  uint32 size;
  uint16 sign_and_scale;  // two bits of sign, 14 of the decimals to display
  // The power of 10000 that the first digit stands for. 12345.678 has the digits 1, 2345, 6780,
  // weight 1 and scale 3.
  int16 weight;
  int16 digits[];
};

namespace {

constexpr int base = 10000, digits_each = 4;
// not_a_number sets both sign bits, `negative` among them, so compare the masked sign as a whole
// instead of testing a single bit.
constexpr uint16 negative = 0x4000, not_a_number = 0xC000, sign_mask = 0xC000, scale_mask = 0x3FFF;
constexpr int powers[] = {1, 10, 100, 1000, 10000};

int count(Numeric n) { return static_cast<int>((n->size - sizeof(NumericData)) / sizeof(int16)); }
int scale(Numeric n) { return n->sign_and_scale & scale_mask; }
uint16 sign(Numeric n) { return n->sign_and_scale & sign_mask; }
int lowest_weight(Numeric n) { return n->weight - count(n) + 1; }
// Places outside the stored digits read as 0, which lets callers walk two numbers of different
// lengths by weight without aligning them.
int digit(Numeric n, int weight) {
  int i = n->weight - weight;
  return i >= 0 && i < count(n) ? n->digits[i] : 0;
}

// Builds the one normal form that other functions rely on: no zero digits at either end, and zero
// with no digits, weight 0 and no negative sign. The scale is kept apart, so 1.50 still displays
// two decimals. The digits are copied, so the caller's array may be temporary.
Numeric make(uint16 sign, int weight, const int16* digits, int ndigits, int scale) {
  while (ndigits > 0 && digits[0] == 0) digits++, ndigits--, weight--;
  while (ndigits > 0 && digits[ndigits - 1] == 0) ndigits--;
  if (ndigits == 0) weight = 0, sign = sign == not_a_number ? sign : 0;
  if (weight > INT16_MAX || scale > scale_mask)
    ereport(ERROR, (errcode(ERRCODE_NUMERIC_VALUE_OUT_OF_RANGE), errmsg("value overflows numeric format")));
  Size size = sizeof(NumericData) + ndigits * sizeof(int16);
  Numeric result = static_cast<Numeric>(palloc(size));
  result->size = static_cast<uint32>(size);
  result->sign_and_scale = static_cast<uint16>(sign | scale);
  result->weight = static_cast<int16>(weight);
  std::copy_n(digits, ndigits, result->digits);
  return result;
}

Numeric make_nan() { return make(not_a_number, 0, nullptr, 0, 0); }

// Goes from the highest weight down, and the first differing digit decides. Signs are ignored.
int compare_magnitudes(Numeric a, Numeric b) {
  int low = std::min(lowest_weight(a), lowest_weight(b));
  for (int weight = std::max(a->weight, b->weight); weight >= low; weight--)
    if (int difference = digit(a, weight) - digit(b, weight)) return difference < 0 ? -1 : 1;
  return 0;
}

/// |a| + |b|, or |a| - |b| where |a| is at least |b|.
Numeric combine_magnitudes(Numeric a, Numeric b, uint16 sign, bool subtract) {
  // One place above the higher number leaves room for a last carry; make strips it if it stays
  // zero.
  int low = std::min(lowest_weight(a), lowest_weight(b)), high = std::max(a->weight, b->weight) + 1;
  int ndigits = high - low + 1, carry = 0;
  int16* digits = static_cast<int16*>(palloc(ndigits * sizeof(int16)));
  for (int weight = low; weight <= high; weight++) {
    int sum = digit(a, weight) + (subtract ? -digit(b, weight) : digit(b, weight)) + carry;
    // The carry is -1 for a borrow. For 10000 - 1, the lowest place gives -1, which is stored as
    // 9999 with carry -1, and the next gives 1 - 0 - 1 = 0. With |a| below |b| a borrow would be
    // left over at the top.
    carry = sum < 0 ? -1 : sum >= base;
    digits[high - weight] = static_cast<int16>(sum - carry * base);
  }
  return make(sign, high, digits, ndigits, std::max(scale(a), scale(b)));
}

/// Rounds half away from zero to so many decimals. `digits` has room for one more in front.
void round(int16*& digits, int& ndigits, int& weight, int decimals) {
  // For 12345.678 and 2 decimals this is 2 * 4 + 2 = 10, so `last` is 2 and `unit` is 100. The
  // digit 6780 loses its rest of 80 and becomes 6700; as 80 is at least half of 100, 100 is added,
  // giving 6800.
  int kept = (weight + 1) * digits_each + decimals;  // decimal digits, from the first one on
  if (kept >= ndigits * digits_each) return;
  // The value is then below a tenth of the last decimal kept, so it rounds to zero.
  if (kept < 0) {
    ndigits = 0;
    return;
  }
  int last = kept / digits_each,
      unit = powers[digits_each - kept % digits_each];  // unit 10000: nothing of `last` stays
  int rest = digits[last] % unit;
  digits[last] = static_cast<int16>(digits[last] - rest);
  ndigits = last + 1;
  if (2 * rest < unit) return;
  int i = last, carry = unit;
  // The first step adds `unit` to the last digit; a digit that reaches 10000 becomes 0 and passes
  // 1 to the one before it.
  for (; carry && i >= 0; i--, carry /= base) {
    int sum = digits[i] + carry;
    carry = sum >= base ? base : 0;
    digits[i] = static_cast<int16>(sum - carry);
  }
  // Every digit overflowed, as when 9999.9 rounds to 10000. The new first digit goes into the
  // spare place in front of the array.
  if (carry) {
    *--digits = 1;
    ndigits++;
    weight++;
  }
}

/// a / b, cut off below the digit of that weight. Long division that finds each digit bit by bit.
Numeric truncated_quotient(Numeric a, Numeric b, int lowest) {
  // Zero has no digits in the normal form, so the count is enough to detect it.
  if (count(b) == 0) host::division_by_zero();
  // The quotient can't start above this weight. If `lowest` lies higher still, there are no digits
  // and the result is zero.
  int highest = a->weight - b->weight, ndigits = std::max(highest - lowest + 1, 0);
  int16* digits = static_cast<int16*>(palloc0((ndigits + 1) * sizeof(int16)));
  Numeric rest = a;
  // `rest` stays below b times the place above, so each digit is at most 9999, and the 14 bits
  // from 8192 down to 1 can form it.
  for (int i = 0; i < ndigits; i++)
    for (int16 bit = 8192; bit > 0; bit /= 2) {
      Numeric part = host::multiply_numeric(b, make(0, highest - i, &bit, 1, 0));
      // Skipping parts greater than `rest` also keeps the subtraction below valid, since it needs
      // the larger magnitude first.
      if (compare_magnitudes(part, rest) > 0) continue;
      rest = combine_magnitudes(rest, part, 0, true);
      digits[i] = static_cast<int16>(digits[i] + bit);
    }
  // Equal signs cancel out and different ones give `negative`. NaN must be handled by the caller.
  return make(sign(a) ^ sign(b), highest, digits, ndigits, 0);
}

Numeric rounded(Numeric value, int decimals) {
  int ndigits = count(value), weight = value->weight;
  int16 few[32];
  // Up to 31 digits fit on the stack beside the spare place that round may need in front. The
  // digits are copied because round changes them in place and the input must stay as it is.
  int16* room = ndigits < 32 ? few : static_cast<int16*>(palloc((ndigits + 1) * sizeof(int16)));
  int16* digits = room + 1;
  memcpy(digits, value->digits, ndigits * sizeof(int16));
  round(digits, ndigits, weight, decimals);
  return make(sign(value), weight, digits, ndigits, decimals);
}

}  // namespace

Datum numeric(FunctionCallInfo fcinfo) {
  Numeric value = DatumGetNumeric(fcinfo->arg[0]);
  int32 typmod = DatumGetInt32(fcinfo->arg[1]);
  // Without a modifier there is nothing to fit, and NaN has no digits to limit.
  if (typmod < VARHDRSZ || sign(value) == not_a_number) return PointerGetDatum(value);
  // Above the VARHDRSZ offset, the modifier holds the precision in its upper half and the decimals
  // in the lower 16 bits.
  int precision = (typmod - VARHDRSZ) >> 16, decimals = host::numeric_decimals(typmod);
  Numeric result = rounded(value, decimals);
  // The check comes after rounding because rounding can add a digit: 999.96 with precision 4 and 1
  // decimal becomes 1000.0, whose 4 whole digits exceed the 3 allowed. Zero always fits.
  if (count(result) > 0) {
    int whole = result->weight * digits_each;
    for (int first = result->digits[0]; first > 0; first /= 10) whole++;
    if (whole > precision - decimals)
      ereport(ERROR, (errcode(ERRCODE_NUMERIC_VALUE_OUT_OF_RANGE), errmsg("numeric field overflow"),
                      errdetail("A field with precision %d, scale %d must round to an absolute value less than 10^%d.",
                                precision, decimals, precision - decimals)));
  }
  return NumericGetDatum(result);
}

Datum numeric_out(FunctionCallInfo fcinfo) {
  Numeric value = DatumGetNumeric(fcinfo->arg[0]);
  if (sign(value) == not_a_number) return CStringGetDatum(pstrdup("NaN"));
  StringInfoData out;
  initStringInfo(&out);
  if (sign(value) == negative) appendStringInfoChar(&out, '-');
  // Starting no lower than weight 0 prints a leading 0 for fractions such as 0.5.
  int highest = std::max<int>(value->weight, 0);
  // Later groups are padded to four places; otherwise the digits 1 and 45 would print as 145
  // instead of 10045.
  for (int weight = highest; weight >= 0; weight--)
    appendStringInfo(&out, weight == highest ? "%d" : "%04d", digit(value, weight));
  if (scale(value) > 0) {
    appendStringInfoChar(&out, '.');
    // Decimals come in groups of four and are then cut to the scale: 6800 with scale 2 leaves
    // "68".
    int end = out.len + scale(value);
    for (int weight = -1; out.len < end; weight--) appendStringInfo(&out, "%04d", digit(value, weight));
    out.data[out.len = end] = '\0';
  }
  return CStringGetDatum(out.data);
}

namespace host {

Numeric parse_numeric(const char* text) {
  const char* in = text;
  while (*in == ' ') in++;
  if (!strcasecmp(in, "NaN")) return make_nan();
  uint16 sign = *in == '-' ? negative : 0;
  if (*in == '-' || *in == '+') in++;
  // The decimal digits without the point, and how many of them stand before it.
  char* decimals = static_cast<char*>(palloc(strlen(in) + 1));
  int total = 0, before_point = -1;
  // A second point ends the loop and is then refused as leftover text.
  for (; (*in >= '0' && *in <= '9') || (*in == '.' && before_point < 0); in++) {
    if (*in == '.')
      before_point = total;
    else
      decimals[total++] = static_cast<char>(*in - '0');
  }
  if (before_point < 0) before_point = total;
  bool valid = total > 0;
  if (valid && (*in == 'e' || *in == 'E')) {
    char* end;
    // The exponent merely moves the point: "1.5e3" keeps the decimals 1 and 5 while `before_point`
    // goes from 1 to 4.
    long exponent = strtol(in + 1, &end, 10);
    valid = end != in + 1 && labs(exponent) < 10000;
    before_point += static_cast<int>(exponent);
    in = end;
  }
  while (*in == ' ') in++;
  if (!valid || *in) invalid_input("numeric", text);
  // Groups of four count from the point, so the first one may begin before the first digit.
  int whole_groups = before_point > 0 ? (before_point + digits_each - 1) / digits_each : before_point / digits_each;
  // Zero or negative; places before the first decimal read as 0. For "12345.678", `before_point`
  // is 5, there are 2 whole groups and `start` is -3, which yields 0001, 2345 and 6780.
  int start = before_point - whole_groups * digits_each;
  int ndigits = (total - start + digits_each - 1) / digits_each;
  int16* digits = static_cast<int16*>(palloc0((ndigits + 1) * sizeof(int16)));
  for (int i = 0; i < ndigits; i++)
    for (int j = 0; j < digits_each; j++) {
      int position = start + i * digits_each + j;
      digits[i] = static_cast<int16>(digits[i] * 10 + (position >= 0 && position < total ? decimals[position] : 0));
    }
  return make(sign, whole_groups - 1, digits, ndigits, std::max(total - before_point, 0));
}

int compare_numeric(Numeric a, Numeric b) {
  bool a_nan = sign(a) == not_a_number, b_nan = sign(b) == not_a_number;  // equal to itself, above all else
  if (a_nan || b_nan) return a_nan - b_nan;
  // make never leaves a negative zero, so different signs settle the order.
  if (sign(a) != sign(b)) return sign(a) == negative ? -1 : 1;
  // Of two negative numbers, the one with the larger magnitude is smaller, hence the swap.
  return sign(a) == negative ? compare_magnitudes(b, a) : compare_magnitudes(a, b);
}

Numeric add_numeric(Numeric a, Numeric b, bool subtract) {
  if (sign(a) == not_a_number || sign(b) == not_a_number) return make_nan();
  // Subtraction is addition with b's sign flipped. Equal signs add magnitudes; otherwise the
  // smaller is taken from the larger, whose sign wins. 3 - 5 becomes 5 - 3 with b's flipped sign,
  // so -2.
  uint16 b_sign = subtract ? sign(b) ^ negative : sign(b);
  if (sign(a) == b_sign) return combine_magnitudes(a, b, b_sign, false);
  return compare_magnitudes(a, b) >= 0 ? combine_magnitudes(a, b, sign(a), true)
                                       : combine_magnitudes(b, a, b_sign, true);
}

Numeric multiply_numeric(Numeric a, Numeric b) {
  if (sign(a) == not_a_number || sign(b) == not_a_number) return make_nan();
  int ndigits = count(a) + count(b);
  int64* sums = static_cast<int64*>(palloc0((ndigits + 1) * sizeof(int64)));
  // Products are summed without carrying, in 64 bits because many of nearly 10^8 can meet in one
  // place. Place 0 stays free for the carry, which is why the result's weight is one above the sum
  // of the weights.
  for (int i = 0; i < count(a); i++)
    for (int j = 0; j < count(b); j++) sums[i + j + 1] += a->digits[i] * b->digits[j];
  int16* digits = static_cast<int16*>(palloc((ndigits + 1) * sizeof(int16)));
  // Carries run from the last place to the first: 9999 * 9999 = 99980001 becomes 9998 and 1.
  for (int i = ndigits - 1; i >= 0; i--) {
    if (i > 0) sums[i - 1] += sums[i] / base;
    digits[i] = static_cast<int16>(sums[i] % base);
  }
  return make(sign(a) ^ sign(b), a->weight + b->weight + 1, digits, ndigits, scale(a) + scale(b));
}

Numeric divide_numeric(Numeric a, Numeric b) {
  constexpr int significant_digits = 16, most_decimals = 1000;
  if (sign(a) == not_a_number || sign(b) == not_a_number) return make_nan();
  // If a's first digit isn't greater than b's, the quotient may start one place lower. For 1 / 3
  // this gives -1, so 16 + 4 = 20 decimals.
  int weight = a->weight - b->weight - (digit(a, a->weight) <= digit(b, b->weight));  // of the quotient, about
  int decimals = std::min(std::max({significant_digits - weight * digits_each, scale(a), scale(b)}), most_decimals);
  // The quotient is cut at least one decimal beyond those kept. That suffices for rounding, as the
  // first dropped decimal alone decides whether half is reached.
  return rounded(truncated_quotient(a, b, -(decimals / digits_each + 1)), decimals);
}

Numeric numeric_remainder(Numeric a, Numeric b) {
  if (sign(a) == not_a_number || sign(b) == not_a_number) return make_nan();
  // The quotient is cut toward zero, so the remainder takes a's sign: -7 and 2 give -7 - (-6) =
  // -1.
  return add_numeric(a, multiply_numeric(truncated_quotient(a, b, 0), b), true);
}

}  // namespace host
