#include "utf8.hpp"

#include <cstdint>

namespace engine {

namespace {

/// How many bytes the character needs by its first one, and which its second one may be. The narrower ranges keep out
/// longer forms of short characters, surrogates, and what lies beyond U+10FFFF.
struct Form {
  size_t length;
  uint8_t low = 0x80, high = 0xBF;
};

Form form_of(uint8_t lead) {
  if (lead < 0x80) return {1};
  if (lead >= 0xC2 && lead <= 0xDF) return {2};
  if (lead >= 0xE0 && lead <= 0xEF)
    return {3, uint8_t(lead == 0xE0 ? 0xA0 : 0x80), uint8_t(lead == 0xED ? 0x9F : 0xBF)};
  if (lead >= 0xF0 && lead <= 0xF4)
    return {4, uint8_t(lead == 0xF0 ? 0x90 : 0x80), uint8_t(lead == 0xF4 ? 0x8F : 0xBF)};
  return {0};
}

/// The bytes of the first character that are right.
size_t right_bytes(std::string_view text, Form form) {
  if (form.length == 0) return 0;
  size_t count = 1;
  for (; count < form.length && count < text.size(); count++) {
    uint8_t byte = text[count];
    if (byte < (count == 1 ? form.low : 0x80) || byte > (count == 1 ? form.high : 0xBF)) break;
  }
  return count;
}

}  // namespace

size_t utf8_length(std::string_view text) {
  Form form = form_of(text[0]);
  return right_bytes(text, form) == form.length ? form.length : 0;
}

std::optional<std::string> utf8_error(std::string_view text) {
  for (size_t index = 0; index < text.size();) {
    std::string_view rest = text.substr(index);
    if (size_t length = utf8_length(rest)) {
      index += length;
      continue;
    }
    size_t right = right_bytes(rest, form_of(rest[0]));
    if (right == rest.size()) return "incomplete utf-8 byte sequence from index " + std::to_string(index);
    return "invalid utf-8 sequence of " + std::to_string(right ? right : 1) + " bytes from index " +
           std::to_string(index);
  }
  return std::nullopt;
}

}  // namespace engine
