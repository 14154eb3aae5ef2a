/*
 * Appends single values to the end of a caller's string, as JSON or as debug text, and keeps no
 * state between calls. Both forms share one path for finite floating-point numbers, which takes
 * the shortest digits from std::to_chars and places the point itself. They part on the rest: JSON
 * has no NaN or infinity and gets null, while debug text spells them out.
 */
#include "wire/text.hpp"

#include <charconv>
#include <cmath>

namespace engine::wire {

namespace {

constexpr char hex[] = "0123456789abcdef";

template <class T>
void append_integer(std::string& out, T number) {
  // The longest value, the smallest __int128, takes a sign and 39 digits, so to_chars can't run
  // out of room.
  char digits[48];
  out.append(digits, std::to_chars(digits, std::end(digits), number).ptr);
}

/// Peers print middling numbers plainly, always with a fraction, and the others as 1.5e20 or 1e-7.
template <class T>
void append_finite(std::string& out, T number) {
  // A double of 1e15 has point 16 and prints in full, 1e16 has 17 and stays 1e16. At the other end
  // 1e-5 has point -4 and becomes 0.00001, while 1e-6 has -5 and stays 1e-6.
  constexpr int largest = sizeof(T) == 4 ? 13 : 16, smallest = sizeof(T) == 4 ? -6 : -5;  // powers of ten
  // signbit also sees the sign of -0.0, which a comparison with zero would miss.
  if (std::signbit(number)) out += '-';
  if (number == 0) {
    out += "0.0";
    return;
  }
  // The shortest digits, d.ddde[+-]xx, taken apart: 0.DIGITS times ten to the power of `point`.
  char text[48];
  auto stop = std::to_chars(text, std::end(text), std::fabs(number), std::chars_format::scientific).ptr;
  std::string_view scientific(text, stop - text);
  size_t e = scientific.find('e');
  std::string digits(scientific.substr(0, e));
  if (digits.size() > 1) digits.erase(1, 1);
  int exponent = 0, count = int(digits.size());
  // from_chars accepts a minus but no plus, so a plus is skipped.
  std::from_chars(text + e + (text[e + 1] == '+' ? 2 : 1), stop, exponent);
  int point = exponent + 1;

  if (point > largest || point <= smallest) {
    out += digits[0];
    if (count > 1) out.append(1, '.').append(digits, 1);
    out += 'e';
    append_integer(out, exponent);
  } else if (point <= 0) {
    // 0.00123 has the digits 123 and point -2, so two zeros go in between.
    out.append("0.").append(-point, '0').append(digits);
  } else if (point >= count) {
    out.append(digits).append(point - count, '0').append(".0");
  } else {
    out.append(digits, 0, point).append(1, '.').append(digits, point);
  }
}

template <class T>
void append_for_debug(std::string& out, T number) {
  if (std::isfinite(number)) {
    append_finite(out, number);
  } else {
    out += std::isnan(number) ? "NaN" : number < 0 ? "-inf" : "inf";
  }
}

template <class T>
void append_or_null(std::string& out, T number) {
  if (std::isfinite(number)) {
    append_finite(out, number);
  } else {
    out += "null";
  }
}

}  // namespace

void write_string(std::string& out, std::string_view text) {
  static constexpr std::string_view special = "\"\\\b\f\n\r\t", letters = "\"\\bfnrt";
  out += '"';
  for (char c : text) {
    // Compared as unsigned, bytes of UTF-8 from 0x80 up pass through unchanged, and the last
    // branch sees nothing above 0x1f.
    if (uint8_t(c) >= 0x20 && c != '"' && c != '\\') {
      out += c;
    } else if (size_t letter = special.find(c); letter != special.npos) {
      (out += '\\') += letters[letter];
    } else {
      ((out += "\\u00") += hex[c >> 4]) += hex[c & 15];
    }
  }
  out += '"';
}

void write_number(std::string& out, int64_t number) { append_integer(out, number); }
void write_number(std::string& out, uint64_t number) { append_integer(out, number); }
void write_number(std::string& out, __int128 number) { append_integer(out, number); }
void write_number(std::string& out, float number) { append_or_null(out, number); }
void write_number(std::string& out, double number) { append_or_null(out, number); }

void debug_string(std::string& out, std::string_view text) { write_string(out, text); }
void debug_number(std::string& out, float number) { append_for_debug(out, number); }
void debug_number(std::string& out, double number) { append_for_debug(out, number); }

}  // namespace engine::wire
