#include "typ/decimal.hpp"

#include <algorithm>
#include <bit>
#include <charconv>
#include <cmath>
#include <limits>

#include "error.hpp"

namespace engine {
namespace {

static_assert(std::endian::native == std::endian::little, "binary forms are read as they lie in memory");

using uint128 = unsigned __int128;
constexpr uint64_t e8 = 100'000'000, e16 = e8 * e8;

/// Closes a number whose digits lie behind two free slots. Leading and trailing zeros are dropped here.
Decimal from_slots(int sign, int weight, uint16_t* first, uint16_t* end) {
  while (first < end && *first == 0) first++, weight--;
  while (first < end && end[-1] == 0) end--;
  if (first == end) return Decimal();
  if (weight != int16_t(weight)) throw Error::internal("decimal out of range");
  first[-2] = uint16_t(sign);
  first[-1] = uint16_t(weight);
  return Decimal::from_bytes({reinterpret_cast<char*>(first - 2), 2 * size_t(end - first) + 4});
}

// Most numbers have a few digits, and those are worked on in registers, without loops: a digit in each lane of 16 bits,
// the last digit in the lowest lane. `Lanes` is an unsigned integer, for four digits or for eight. Memory holds the
// first digit first, so the lanes are turned around on the way.

constexpr int lane_bits = 16;
template <class Lanes>
constexpr int lane_count = sizeof(Lanes) / 2;

template <class T>
T load(const char* bytes) {
  T value;
  std::memcpy(&value, bytes, sizeof value);
  return value;
}

uint64_t turn(uint64_t lanes) {
  constexpr uint64_t every_other = 0x0000'FFFF'0000'FFFF;
  lanes = lanes << 32 | lanes >> 32;
  return (lanes & every_other) << 16 | (lanes >> 16 & every_other);
}

uint128 turn(uint128 lanes) { return uint128(turn(uint64_t(lanes))) << 64 | turn(uint64_t(lanes >> 64)); }

/// The last four digits, or all where there are fewer. There must be one.
uint64_t last_four(const Decimal& x) {
  const char* end = x.bytes().data() + x.bytes().size();
  // With a single digit, eight bytes would begin before the number does.
  uint64_t lanes = turn(x.digit_count() > 1 ? load<uint64_t>(end - 8) : uint64_t(load<uint32_t>(end - 4)) << 32);
  return lanes & ~uint64_t(0) >> lane_bits * std::max(4 - x.digit_count(), 0);
}

/// All digits of a number that has no more than the lanes can hold.
template <class Lanes>
Lanes to_lanes(const Decimal& x) {
  Lanes lanes = last_four(x);
  if constexpr (lane_count < Lanes >> 4)
    if (x.digit_count() > 4)
      lanes |= Lanes(turn(load<uint64_t>(x.bytes().data() + 4))) << lane_bits * (x.digit_count() - 4);
  return lanes;
}

/// The number sign * lanes * 10000^exponent.
template <class Lanes>
Decimal from_lanes(int sign, Lanes lanes, int exponent, Scope& scope) {
  if (lanes == 0) return Decimal();
  int before = std::countl_zero(lanes) / lane_bits, behind = std::countr_zero(lanes) / lane_bits;
  int weight = exponent + lane_count<Lanes> - 1 - before;
  if (weight != int16_t(weight)) throw Error::internal("decimal out of range");
  uint32_t header = uint16_t(sign) | uint32_t(uint16_t(weight)) << 16;
  lanes = turn(Lanes(lanes << lane_bits * before));
  auto* slots = static_cast<char*>(scope.allocate(sizeof header + sizeof lanes, 2));
  std::memcpy(slots, &header, sizeof header);
  std::memcpy(slots + sizeof header, &lanes, sizeof lanes);
  return Decimal::from_bytes({slots, sizeof header + sizeof lanes - 2 * (before + behind)});
}

template <class Lanes>
constexpr Lanes every_lane(uint16_t value) {
  return ~Lanes(0) / 0xFFFF * value;
}

/// All bits of the lanes that a carry or a borrow has left, where `crossed` has the bits that it flipped above them.
template <class Lanes>
Lanes lanes_left(Lanes crossed) {
  Lanes lowest = crossed >> lane_bits & every_lane<Lanes>(1);
  return (lowest << lane_bits) - lowest;
}

// A lane overflows at 65536 but a digit at 10000. The difference is put into every lane beforehand, so that carries
// happen where they should, and taken out again where none did. The highest lane carries nothing on and may end above
// 9999.
template <class Lanes>
constexpr Lanes excess = every_lane<Lanes>(65536 - 10000);

template <class Lanes>
Lanes add_lanes(Lanes a, Lanes b) {
  a += excess<Lanes>;
  Lanes sum = a + b;
  return sum - (excess<Lanes> & ~lanes_left(sum ^ a ^ b));
}

template <class Lanes>
Lanes subtract_lanes(Lanes a, Lanes b) {
  Lanes difference = a - b;
  return difference - (excess<Lanes> & lanes_left(difference ^ a ^ b));
}

/// The integer that up to four digits make, in two halves of eight decimal places.
struct Halves {
  uint64_t high, low;
};

Halves to_halves(uint64_t lanes) {
  constexpr uint64_t every_other = 0x0000'FFFF'0000'FFFF;
  uint64_t pairs = (lanes & every_other) + (lanes >> 16 & every_other) * 10000;
  return {pairs >> 32, uint32_t(pairs)};
}

uint64_t integer_to_lanes(uint64_t integer) {
  uint64_t high = integer / e8, low = integer % e8;
  return high / 10000 << 48 | high % 10000 << 32 | low / 10000 << 16 | low % 10000;
}

std::strong_ordering compare_magnitudes(const Decimal& x, const Decimal& y) {
  if (x.weight() != y.weight()) return x.weight() <=> y.weight();
  int both = std::min(x.digit_count(), y.digit_count());
  for (int i = 0; i < both; i++)
    if (x.digit(i) != y.digit(i)) return x.digit(i) <=> y.digit(i);
  return x.digit_count() <=> y.digit_count();
}

std::span<uint16_t> copy_to_slots(const Decimal& x, Scope& scope) {
  std::span<uint16_t> slots = scope.list<uint16_t>(2 + x.digit_count());
  std::memcpy(slots.data(), x.bytes().data(), x.bytes().size());
  return slots;
}

Decimal clone_with_sign(const Decimal& x, int sign, Scope& scope) {
  std::span<uint16_t> slots = copy_to_slots(x, scope);
  slots[0] = uint16_t(sign);
  return Decimal::from_bytes({reinterpret_cast<char*>(slots.data()), x.bytes().size()});
}

int exponent(const Decimal& x) { return x.weight() - x.digit_count() + 1; }

/// The digits of a number, as if followed by zeros without end.
struct Digits {
  const Decimal& number;
  int skipped = 0;  // leading zeros, which only a foreign number can have

  explicit Digits(const Decimal& number) : number(number) {
    while (skipped < number.digit_count() && number.digit(skipped) == 0) skipped++;
  }
  int count() const { return number.digit_count() - skipped; }
  int weight() const { return number.weight() - skipped; }
  uint32_t operator[](int i) const { return i < count() ? number.digit(skipped + i) : 0; }
  /// The integer that some digits make, at most four.
  uint64_t integer(int first, int length) const {
    uint64_t value = 0;
    for (int i = 0; i < length; i++) value = value * 10000 + (*this)[first + i];
    return value;
  }
};

/// By value, however the two are written.
bool lesser_magnitude(const Digits& x, const Digits& y) {
  if (x.count() == 0 || y.count() == 0) return y.count() > 0;
  if (x.weight() != y.weight()) return x.weight() < y.weight();
  for (int i = 0; i < std::max(x.count(), y.count()); i++)
    if (x[i] != y[i]) return x[i] < y[i];
  return false;
}

/// x + y for any number of digits, with another sign for y.
Decimal add_long(const Decimal& x, const Decimal& y, int y_sign, int top, int bottom, Scope& scope) {
  bool subtract = x.sign() != y_sign, swap = subtract && lesser_magnitude(Digits(x), Digits(y));
  const Decimal &greater = swap ? y : x, &lesser = swap ? x : y;

  // Two slots for the header and one for a carry, then the digits from `top` to `bottom`.
  std::span<uint16_t> slots = scope.list<uint16_t>(3 + top - bottom + 1);
  std::fill(slots.begin(), slots.end(), 0);
  uint16_t* digits = slots.data() + 3;
  std::memcpy(digits + top - greater.weight(), greater.bytes().data() + 4, 2 * greater.digit_count());

  int carry = 0, position = top - exponent(lesser);
  for (int i = lesser.digit_count() - 1; position >= -1 && (i >= 0 || carry); i--, position--) {
    int digit = i < 0 ? 0 : lesser.digit(i);
    int sum = digits[position] + carry + (subtract ? -digit : digit);
    carry = sum < 0 ? -1 : sum >= 10000;
    digits[position] = uint16_t(sum - 10000 * carry);
  }
  return from_slots(swap ? y_sign : x.sign(), top + 1, digits - 1, slots.data() + slots.size());
}

/// The same for digits that fit into the lanes; nothing where the sum doesn't.
template <class Lanes>
std::optional<Decimal> add_short(const Decimal& x, const Decimal& y, int y_sign, int bottom, Scope& scope) {
  Lanes a = to_lanes<Lanes>(x) << lane_bits * (exponent(x) - bottom);
  Lanes b = to_lanes<Lanes>(y) << lane_bits * (exponent(y) - bottom);
  if (x.sign() == y_sign) {
    Lanes sum = add_lanes(a, b);
    if (sum >= Lanes(10000) << lane_bits * (lane_count<Lanes> - 1)) [[unlikely]]
      return std::nullopt;
    return from_lanes(y_sign, sum, bottom, scope);
  }
  if (a < b) return from_lanes(y_sign, subtract_lanes(b, a), bottom, scope);
  return from_lanes(x.sign(), subtract_lanes(a, b), bottom, scope);
}

Decimal add_signed(const Decimal& x, const Decimal& y, int y_sign, Scope& scope) {
  if (x.sign() == Decimal::nan_sign || y.sign() == Decimal::nan_sign) return Decimal::nan();
  if (x.digit_count() == 0) return clone_with_sign(y, y_sign, scope);
  if (y.digit_count() == 0) return clone_with_sign(x, x.sign(), scope);

  int top = std::max(x.weight(), y.weight()), bottom = std::min(exponent(x), exponent(y)), digits = top - bottom + 1;
  if (digits <= lane_count<uint64_t>)
    if (auto sum = add_short<uint64_t>(x, y, y_sign, bottom, scope)) return *sum;
  if (digits <= lane_count<uint128>)
    if (auto sum = add_short<uint128>(x, y, y_sign, bottom, scope)) return *sum;
  return add_long(x, y, y_sign, top, bottom, scope);
}

/// The number sign * magnitude * 10000^exponent.
Decimal from_integer(int sign, uint128 magnitude, int exponent, Scope& scope) {
  if (magnitude <= std::numeric_limits<uint64_t>::max()) {
    uint64_t integer = uint64_t(magnitude);
    return from_lanes(sign, uint128(integer_to_lanes(integer / e16)) << 64 | integer_to_lanes(integer % e16), exponent,
                      scope);
  }
  std::span<uint16_t> slots = scope.list<uint16_t>(2 + 10);
  uint16_t *end = slots.data() + slots.size(), *first = end;
  for (; magnitude != 0; magnitude /= 10000) *--first = uint16_t(magnitude % 10000);
  return from_slots(sign, exponent + int(end - first) - 1, first, end);
}

template <class Float>
Decimal from_float(Float value, Scope& scope) {
  if (std::isnan(value)) return Decimal::nan();
  if (std::isinf(value)) throw Error::internal("cannot convert infinity to numeric");

  // "1.25e-07": all digits make one integer, and the point only changes the exponent.
  char text[32];
  const char* end = std::to_chars(text, text + sizeof text, std::abs(value), std::chars_format::scientific).ptr;
  uint64_t digits = 0;
  int places = 0, exponent = 0;
  const char* p = text;
  for (bool behind_point = false; *p != 'e'; p++) {
    if (*p == '.') {
      behind_point = true;
    } else {
      digits = digits * 10 + (*p - '0');
      places += behind_point;
    }
  }
  std::from_chars(p[1] == '+' ? p + 2 : p + 1, end, exponent);
  exponent -= places;

  int groups = (exponent + 4000) / 4 - 1000;  // rounded down
  constexpr int powers[] = {1, 10, 100, 1000};
  return from_integer(std::signbit(value) ? -1 : 1, uint128(digits) * powers[exponent - 4 * groups], groups, scope);
}

/// Division by up to four digits, with four digits of the quotient at a time. Writes up to three more than asked for.
void divide_by_integer(const Digits& dividend, const Digits& divisor, uint16_t* quotient, int length) {
  int used = divisor.count() - 1;
  uint64_t integer = divisor.integer(0, divisor.count()), rest = dividend.integer(0, used);
  for (int i = 0; i < length; i += 4) {
    uint128 part = uint128(rest) * e16 + dividend.integer(used + i, 4);
    uint64_t digits = uint64_t(part / integer);
    rest = uint64_t(part - uint128(digits) * integer);
    uint64_t lanes = turn(integer_to_lanes(digits));
    std::memcpy(quotient + i, &lanes, 8);
  }
}

/// Long division as in Knuth, The Art of Computer Programming, volume 2, 4.3.1, algorithm D.
void divide_long(const Digits& dividend, const Digits& divisor, uint16_t* quotient, int length, Scope& scope) {
  // Both sides are multiplied so that the divisor's first digit is at least 5000: the estimates are off by two at most.
  uint32_t factor = std::max(1u, 10000 / (divisor[0] + 1));
  auto scaled = [&](const Digits& digits, int length, int headroom) {
    std::span<uint32_t> result = scope.list<uint32_t>(headroom + length);
    uint32_t carry = 0;
    for (int i = length - 1; i >= 0; i--) {
      uint32_t product = digits[i] * factor + carry;
      result[headroom + i] = product % 10000;
      carry = product / 10000;
    }
    if (headroom)
      result[0] = carry;
    else if (carry)  // a foreign number with digits above 9999
      fault("assertion failed: carry == 0");
    return result;
  };
  int n = divisor.count();
  std::span<uint32_t> v = scaled(divisor, n, 0), u = scaled(dividend, n + length - 1, 1);

  for (int i = 0; i < length; i++) {
    uint64_t top = u[i] * uint64_t(10000) + u[i + 1];
    uint64_t digit = std::min<uint64_t>(top / v[0], 9999), rest = top - digit * v[0];
    while (rest < 10000 && digit * v[1] > rest * 10000 + u[i + 2]) digit--, rest += v[0];

    uint64_t borrow = 0;
    for (int k = n - 1; k >= 0; k--) {
      uint64_t product = digit * v[k] + borrow;
      uint32_t part = product % 10000;
      borrow = product / 10000 + (u[i + 1 + k] < part);
      u[i + 1 + k] += (u[i + 1 + k] < part ? 10000 : 0) - part;
    }
    if (u[i] < borrow) {  // the estimate was one too high after all
      digit--;
      uint32_t carry = 0;
      for (int k = n - 1; k >= 0; k--) {
        uint32_t sum = u[i + 1 + k] + v[k] + carry;
        carry = sum >= 10000;
        u[i + 1 + k] = sum - 10000 * carry;
      }
    }
    quotient[i] = uint16_t(digit);
  }
}

}  // namespace

void Decimal::bad_length() { fault("assertion failed: s.len().is_even() && s.len() >= 2"); }

bool Decimal::well_formed(std::string_view bytes) {
  if (!has_sound_length(bytes)) return false;
  Decimal number(bytes);
  for (int i = 0; i < number.digit_count(); i++)
    if (number.digit(i) > largest_digit) return false;
  return std::abs(number.sign()) == 1 ||
         (number.digit_count() == 0 && (number.sign() == 0 || number.sign() == nan_sign));
}

Decimal Decimal::normalised(Scope& scope) const {
  if (sign_ == nan_sign) return nan();
  std::span<uint16_t> slots = copy_to_slots(*this, scope);
  return from_slots(sign_, weight_, slots.data() + 2, slots.data() + slots.size());
}

Decimal Decimal::from_binary(std::string_view bytes) {
  Decimal number = from_bytes(bytes);
  if (number.sign() == nan_sign) fault("assertion failed: sign != NUMERIC_NAN");
  return number;
}

Decimal Decimal::from_str(std::string_view text, Scope& scope) {
  if (text.size() == 3 && (text[0] | 32) == 'n' && (text[1] | 32) == 'a' && (text[2] | 32) == 'n') return nan();
  size_t start = !text.empty() && (text[0] == '+' || text[0] == '-');
  size_t end = start, point = text.npos;
  for (; end < text.size(); end++) {
    if (text[end] == '.') {
      if (point != text.npos) throw Error::internal("invalid input syntax for type decimal: " + std::string(text));
      point = end;
    } else if (text[end] < '0' || text[end] > '9') {
      break;
    }
  }

  // Groups of four decimal places begin at the point, so the first and the last group may be filled up with zeros.
  int integer_places = int(std::min(point, end) - start), places = int(end - start) - (point != text.npos);
  int filled = (4 - integer_places % 4) % 4;
  std::span<uint16_t> slots = scope.list<uint16_t>(2 + (filled + places + 3) / 4);
  uint16_t *first = slots.data() + 2, *last = first;
  int digit = 0;
  for (size_t i = start; i < end; i++) {
    if (i == point) continue;
    digit = digit * 10 + (text[i] - '0');
    if (++filled == 4) {
      *last++ = uint16_t(digit);
      digit = filled = 0;
    }
  }
  if (filled > 0) {
    for (; filled < 4; filled++) digit *= 10;
    *last++ = uint16_t(digit);
  }
  return from_slots(text.starts_with('-') ? -1 : 1, (integer_places + 3) / 4 - 1, first, last);
}

/// The exponent of the unit of fixed numbers.
static constexpr int fixed_exponent = -3;

std::optional<__int128> Decimal::to_fixed() const {
  static constexpr int64_t powers[] = {1, 10'000, e8, e8 * 10'000, e16};
  if (digit_count_ == 0) return sign_ == nan_sign ? std::nullopt : std::optional<__int128>(0);
  size_t shift = exponent(*this) - fixed_exponent;
  if (digit_count_ > lane_count<uint64_t> || shift >= std::size(powers) || sign_ == nan_sign) return std::nullopt;
  Halves halves = to_halves(last_four(*this));
  return __int128(sign_ * int64_t(halves.high * e8 + halves.low)) * powers[shift];
}

Decimal Decimal::from_fixed(__int128 units, Scope& scope) {
  return from_integer(units < 0 ? -1 : 1, units < 0 ? -uint128(units) : units, fixed_exponent, scope);
}

Decimal Decimal::from_int(__int128 value, Scope& scope) {
  return from_integer(value < 0 ? -1 : 1, value < 0 ? -uint128(value) : uint128(value), 0, scope);
}

Decimal Decimal::from_f32(float value, Scope& scope) { return from_float(value, scope); }
Decimal Decimal::from_f64(double value, Scope& scope) { return from_float(value, scope); }

std::string Decimal::to_char_vec() const {
  if (sign_ == nan_sign) return "NaN";
  std::string text;
  auto append_group = [&](int digit) {
    for (int power : {1000, 100, 10, 1}) text += char('0' + digit / power % 10);
  };
  if (sign_ < 0) text = "-";
  text += std::to_string(weight_ < 0 || digit_count_ == 0 ? 0 : digit(0));
  for (int i = 1; i <= weight_; i++) append_group(i < digit_count_ ? digit(i) : 0);
  if (digit_count_ > weight_ + 1) {
    text += '.';
    text.append(4 * std::max(-weight_ - 1, 0), '0');
    for (int i = std::max(weight_ + 1, 0); i < digit_count_; i++) append_group(digit(i));
    text.erase(text.find_last_not_of('0') + 1);
    if (text.back() == '.') text.pop_back();  // a foreign number may end in zeros
  }
  return text;
}

Decimal Decimal::add(const Decimal& x, const Decimal& y, Scope& scope) { return add_signed(x, y, y.sign_, scope); }
Decimal Decimal::sub(const Decimal& x, const Decimal& y, Scope& scope) { return add_signed(x, y, -y.sign_, scope); }

Decimal Decimal::mul(const Decimal& x, const Decimal& y, Scope& scope) {
  if (x.sign_ == nan_sign || y.sign_ == nan_sign) return nan();
  if (x.digit_count_ == 0 || y.digit_count_ == 0) return Decimal();
  int sign = x.sign_ * y.sign_;

  if (x.digit_count_ <= 4 && y.digit_count_ <= 4) {
    Halves a = to_halves(last_four(x)), b = to_halves(last_four(y));
    uint64_t middle = a.high * b.low + a.low * b.high;
    uint64_t low = a.low * b.low + middle % e8 * e8, high = a.high * b.high + middle / e8;
    if (low >= e16) low -= e16, high++;
    return from_lanes(sign, uint128(integer_to_lanes(high)) << 64 | integer_to_lanes(low), exponent(x) + exponent(y),
                      scope);
  }

  // Each digit of the product gathers all pairs that add to it before anything is carried on.
  int top = x.digit_count_ + y.digit_count_ - 1;
  std::span<uint16_t> slots = scope.list<uint16_t>(2 + top + 1);
  uint64_t sum = 0;
  for (int k = top; k >= 0; k--) {
    for (int i = std::max(0, k - y.digit_count_); i < std::min(k, x.digit_count_); i++)
      sum += uint64_t(x.digit(i)) * y.digit(k - 1 - i);
    slots[2 + k] = uint16_t(sum % 10000);
    sum /= 10000;
  }
  return from_slots(sign, x.weight_ + y.weight_ + 1, slots.data() + 2, slots.data() + slots.size());
}

Decimal Decimal::div(const Decimal& x, const Decimal& y, Scope& scope) {
  if (x.sign_ == nan_sign || y.sign_ == nan_sign) return nan();
  Digits dividend(x), divisor(y);
  if (divisor.count() == 0) throw Error::internal("division by zero");
  if (dividend.count() == 0) return Decimal();

  // At least 16 significant digits, and not fewer places than the operands have.
  int weight = dividend.weight() - divisor.weight();
  int first_place = weight - (dividend[0] <= divisor[0]);
  int places = std::min(1000, std::max({16 - 4 * first_place, 4 * (x.digit_count_ - x.weight_ + 1),
                                        4 * (y.digit_count_ - y.weight_ + 1), 0}));
  int length = weight + (places + 3) / 4 + 1;
  if (length < 0) return Decimal();  // too small for a thousand places

  // The header, a slot for a carry, the quotient, the digit that decides on rounding, and room for another three.
  std::span<uint16_t> slots = scope.list<uint16_t>(3 + length + 1 + 3);
  uint16_t* quotient = slots.data() + 3;
  if (divisor.count() <= 4)
    divide_by_integer(dividend, divisor, quotient, length + 1);
  else
    divide_long(dividend, divisor, quotient, length + 1, scope);

  quotient[-1] = 0;
  if (quotient[length] > 5000) {
    int i = length - 1;
    for (; quotient[i] == 9999; i--) quotient[i] = 0;
    quotient[i]++;
  }
  return from_slots(x.sign_ * y.sign_, weight + 1, quotient - 1, quotient + length);
}

std::strong_ordering Decimal::compare_digits(std::string_view left, std::string_view right) {
  Decimal x = from_bytes(left), y = from_bytes(right);
  return x.sign_ < 0 ? compare_magnitudes(y, x) : compare_magnitudes(x, y);
}

}  // namespace engine
