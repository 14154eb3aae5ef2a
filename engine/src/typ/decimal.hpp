#pragma once
// Exact decimal numbers of any length.

#include <emmintrin.h>

#include <compare>
#include <cstdint>
#include <cstring>
#include <optional>
#include <string>
#include <string_view>

#include "scope.hpp"

namespace engine {

/// A number on loan: a view of its binary form, which is what columns, values and peers hold. That form is a row of
/// little-endian 16-bit numbers: the sign, the weight, then the digits in base 10000, where
///     value = sign * sum of digit(i) * 10000^(weight - i).
/// In the normal form the first and the last digit are never 0, so equal numbers have equal bytes. Zero and NaN have no
/// digits.
///
/// Whatever makes a new number puts its bytes into a scope; the number is gone with the scope's reset.
class Decimal {
 public:
  static constexpr int nan_sign = 2;  // the others are -1, 0 and 1
  static constexpr int largest_digit = 9999;

  Decimal() : Decimal(zero_form) {}
  static Decimal nan() { return Decimal(nan_form); }

  /// Views these bytes, which may lie at any address.
  static Decimal from_bytes(std::string_view bytes) {
    if (!has_sound_length(bytes)) [[unlikely]]
      bad_length();
    return Decimal(bytes);
  }
  /// Whether bytes from outside are a number: length, sign and digits. Zeros at either end are allowed.
  static bool well_formed(std::string_view bytes);
  /// Whether bytes from outside are in the normal form above, provided that no digit is too large.
  static bool has_normal_shape(std::string_view bytes) {
    if (!has_sound_length(bytes)) return false;
    Decimal number(bytes);
    if (number.digit_count_ == 0) return bytes == zero_form || bytes == nan_form;
    return std::abs(number.sign_) == 1 && number.digit(0) != 0 && number.digit(number.digit_count_ - 1) != 0;
  }
  /// A well-formed number in the normal form.
  Decimal normalised(Scope& scope) const;
  /// `from_bytes` for those who can't use NaN: it is a fault.
  static Decimal from_binary(std::string_view bytes);

  /// Reads a sign, digits and one point, or "nan". Text behind the number is ignored, a second point is an `Error`.
  static Decimal from_str(std::string_view text, Scope& scope);
  static Decimal from_int(__int128 value, Scope& scope);
  /// The shortest number that reads back as the same float; infinity is an `Error`.
  static Decimal from_f32(float value, Scope& scope);
  static Decimal from_f64(double value, Scope& scope);

  /// The number as a count of units of 10^-12, in which many are added faster. None if that would round it, and for a
  /// number that is long or large.
  std::optional<__int128> to_fixed() const;
  static Decimal from_fixed(__int128 units, Scope& scope);

  std::string_view bytes() const { return {bytes_, 4 + 2 * size_t(digit_count_)}; }
  std::string to_char_vec() const;

  int sign() const { return sign_; }
  int weight() const { return weight_; }
  int digit_count() const { return digit_count_; }
  int digit(int i) const {
    uint16_t digit;
    std::memcpy(&digit, bytes_ + 4 + 2 * i, 2);
    return digit;
  }

  /// Exact. With a NaN among the operands all four give NaN.
  static Decimal add(const Decimal& x, const Decimal& y, Scope& scope);
  static Decimal sub(const Decimal& x, const Decimal& y, Scope& scope);
  static Decimal mul(const Decimal& x, const Decimal& y, Scope& scope);
  /// At least 16 significant digits and at most 1000 places. Division by zero is an `Error`.
  static Decimal div(const Decimal& x, const Decimal& y, Scope& scope);

  /// NaN equals itself and lies above all numbers.
  std::strong_ordering operator<=>(const Decimal& other) const {
    uint64_t left = prefix(), right = other.prefix();
    return left != right ? left <=> right : compare_digits(bytes(), other.bytes());
  }
  bool operator==(const Decimal& other) const { return *this <=> other == 0; }

 private:
  static constexpr std::string_view zero_form{"\0\0\0\0", 4}, nan_form{"\2\0\0\0", 4};

  explicit Decimal(std::string_view bytes) : bytes_(bytes.data()), digit_count_(int(bytes.size() / 2) - 2) {
    std::memcpy(&sign_, bytes_, 2);
    std::memcpy(&weight_, bytes_ + 2, 2);
  }
  static bool has_sound_length(std::string_view bytes) { return bytes.size() % 2 == 0 && bytes.size() >= 4; }
  [[noreturn]] static void bad_length();

  /// The sign, the weight and the first two digits, as a number that orders like them.
  uint64_t prefix() const {
    uint64_t lanes = 0;
    if (digit_count_ > 1) {
      std::memcpy(&lanes, bytes_, 8);
    } else {
      std::memcpy(&lanes, bytes_, 4);
      if (digit_count_ == 1) lanes |= uint64_t(digit(0)) << 32;
    }
    constexpr int reversed = 0b00'01'10'11;
    lanes = _mm_cvtsi128_si64(_mm_shufflelo_epi16(_mm_cvtsi64_si128(lanes), reversed)) ^ 0x8000'8000'0000'0000;
    bool negative = !(lanes >> 63);
    return lanes ^ (negative ? ~uint64_t(0) >> 16 : 0);
  }
  /// The order of numbers with the same prefix. They are passed by their bytes, so that they need no place in memory.
  static std::strong_ordering compare_digits(std::string_view left, std::string_view right);

  const char* bytes_;
  int32_t digit_count_;
  int16_t sign_, weight_;
};

}  // namespace engine
