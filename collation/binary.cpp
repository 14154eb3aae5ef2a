// Collations that order by code point, which is the order of the bytes: utf8mb4_bin, where trailing spaces don't count,
// and utf8mb4_0900_bin, where they do.

#include <algorithm>

#include "collation/handlers.hpp"
#include "collation/utf8.hpp"

namespace collation {
namespace {

// Bytes decide over the common length. After that, the rest of the longer text is compared with
// spaces, as if the shorter one were filled up with them, so "a" equals "a  ".
int my_strnncollsp_mb_bin(const CHARSET_INFO&, std::string_view a, std::string_view b) {
  size_t common = std::min(a.size(), b.size());
  if (int order = a.substr(0, common).compare(b.substr(0, common))) return order;
  return a.size() > b.size() ? compare_with_spaces(a.substr(common)) : -compare_with_spaces(b.substr(common));
}

/// Three bytes for each code point.
size_t my_strnxfrm_unicode_full_bin(const CHARSET_INFO&, uint8_t* key, size_t capacity, uint32_t num_codepoints,
                                    std::string_view text, uint32_t flags) {
  uint8_t *out = key, *end = key + capacity;
  // The highest byte goes first, so that comparing keys bytewise compares code points: U+20AC
  // becomes 00 20 AC. Each byte is checked by itself, as the capacity may end within a code point.
  auto put = [&](char32_t code) {
    if (out < end) *out++ = uint8_t(code >> 16);
    if (out < end) *out++ = uint8_t(code >> 8);
    if (out < end) *out++ = uint8_t(code);
  };
  auto at = reinterpret_cast<const uint8_t*>(text.data()), text_end = at + text.size();
  char32_t code;
  // Also stops at the end of the text or at bytes that `mb_wc` can't decode; what follows those
  // isn't part of the key.
  for (int length; out < end && num_codepoints > 0 && (length = mb_wc(code, at, text_end)) > 0; num_codepoints--) {
    put(code);
    at += length;
  }
  // Fills up with spaces for the code points not used, and with `pad_to_max_length` to the end of
  // the buffer. The step stops at 0, since the unsigned count would wrap around.
  for (; out < end && (num_codepoints > 0 || flags & pad_to_max_length); num_codepoints -= num_codepoints > 0) put(' ');
  return size_t(out - key);
}

// Assumes four bytes to a code point and rounds up: a length of 10 gives 3 code points, so 9
// bytes.
size_t my_strnxfrmlen_unicode_full_bin(const CHARSET_INFO&, size_t length) { return (length + 3) / 4 * 3; }

void append_without_spaces(const CHARSET_INFO&, std::string_view text, std::string& key) {
  // For a text of nothing but spaces the search returns `npos`, and adding 1 wraps to 0, so
  // nothing is appended.
  key.append(text.substr(0, text.find_last_not_of(' ') + 1));
}

int my_strnncollsp_utf8mb4_0900_bin(const CHARSET_INFO&, std::string_view a, std::string_view b) {
  return a.compare(b);
}

size_t my_strnxfrm_utf8mb4_0900_bin(const CHARSET_INFO&, uint8_t* key, size_t capacity, uint32_t, std::string_view text,
                                    uint32_t flags) {
  // The bytes are the key, cut at the capacity; the number of code points isn't looked at. Padding
  // is with zeros, not spaces, because spaces count here.
  uint8_t* out = std::copy_n(text.data(), std::min(capacity, text.size()), key);
  if (flags & pad_to_max_length) out = std::fill_n(out, key + capacity - out, 0);
  return size_t(out - key);
}

void append_text(const CHARSET_INFO&, std::string_view text, std::string& key) { key.append(text); }

}  // namespace

size_t my_strnxfrmlen_simple(const CHARSET_INFO& collation, size_t length) {
  // A multiplier of 0 counts as 1, so that the key has room for the text itself.
  return length * std::max<size_t>(collation.sort_key_multiplier, 1);
}

const CollationHandlerTable my_collation_utf8mb4_bin_handler = {nullptr, my_strnncollsp_mb_bin,
                                                                my_strnxfrm_unicode_full_bin,
                                                                my_strnxfrmlen_unicode_full_bin, append_without_spaces};
const CollationHandlerTable my_collation_utf8mb4_0900_bin_handler = {
    nullptr, my_strnncollsp_utf8mb4_0900_bin, my_strnxfrm_utf8mb4_0900_bin, my_strnxfrmlen_simple, append_text};

}  // namespace collation
