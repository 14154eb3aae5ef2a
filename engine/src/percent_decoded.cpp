/*
 * Copies the text byte by byte, with one byte in place of each '%' and its two digits.
 */
#include "percent_decoded.hpp"

#include <charconv>

namespace engine {

std::optional<std::string> percent_decoded(std::string_view text) {
  std::string decoded;
  for (size_t i = 0; i < text.size(); i++) {
    uint8_t byte = text[i];
    if (byte == '%') {
      const char* digits = text.data() + i + 1;
      // The length is checked before the digits are read; from_chars stops early at anything but a
      // digit, as in "%4x".
      if (text.size() - i < 3 || std::from_chars(digits, digits + 2, byte, 16).ptr != digits + 2) return std::nullopt;
      i += 2;
    }
    decoded += char(byte);
  }
  return decoded;
}

}  // namespace engine
