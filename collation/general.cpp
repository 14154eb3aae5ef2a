// utf8mb4_general_ci: each character has one weight, the capital of its base letter. From the first ill-formed byte on,
// texts are compared as bytes. Trailing spaces don't count.

#include <algorithm>

#include "collation/common_start.hpp"
#include "collation/handlers.hpp"
#include "collation/tables.hpp"
#include "collation/utf8.hpp"

namespace collation {
namespace {

// All characters above U+FFFF weigh 0xFFFD and so equal each other, which also keeps the table
// index within 16 bits.
unsigned weight_of(char32_t code) { return code > 0xFFFF ? 0xFFFD : tables::general_weights[code]; }

struct Bytes {
  const uint8_t *at, *end;

  explicit Bytes(std::string_view text) : at(reinterpret_cast<const uint8_t*>(text.data())), end(at + text.size()) {}
  size_t left() const { return size_t(end - at); }
  std::string_view rest() const { return {reinterpret_cast<const char*>(at), left()}; }
};

int my_strnncollsp_utf8mb4(const CHARSET_INFO&, std::string_view text_a, std::string_view text_b) {
  Bytes a(text_a), b(text_b);
  auto skip = [&](size_t length) {
    a.at += length;
    b.at += length;
  };
  while (true) {
    skip(equal_letters(a.at, b.at, std::min(a.left(), b.left())));
    if (a.at == a.end || b.at == b.end) break;
    if (*a.at == *b.at) {  // a character outside ASCII, perhaps the first of many that are the same
      size_t same = equal_bytes(a.at, b.at, std::min(a.left(), b.left()));
      if (same == a.left() && same == b.left()) return 0;
      // Equal bytes may stop inside a character: "é" is C3 A9 and "è" is C3 A8, so one byte is
      // alike but no character. Skipping only whole characters lets `mb_wc` start at C3 in both.
      skip(well_formed_length(a.at, same));
    }
    if (a.at == a.end || b.at == b.end) break;
    char32_t x = 0, y = 0;
    int x_length = mb_wc(x, a.at, a.end), y_length = mb_wc(y, b.at, b.end);
    if (x_length <= 0 || y_length <= 0) return a.rest().compare(b.rest());
    int order = int(weight_of(x)) - int(weight_of(y));
    if (order) return order;
    a.at += x_length;
    b.at += y_length;
  }
  // One text has ended here. The rest of `b` is judged from the other side, hence the minus; "a"
  // and "a  " give 0.
  return a.at < a.end ? compare_with_spaces(a.rest()) : -compare_with_spaces(b.rest());
}

void store(uint8_t* out, unsigned weight) {
  out[0] = uint8_t(weight >> 8);
  out[1] = uint8_t(weight);
}

size_t my_strnxfrm_unicode(const CHARSET_INFO&, uint8_t* key, size_t capacity, uint32_t num_codepoints,
                           std::string_view source, uint32_t flags) {
  uint8_t *out = key, *end = key + capacity;
  Bytes text(source);
  char32_t code;
  int length;
  for (; end - out >= 2 && num_codepoints > 0 && (length = mb_wc(code, text.at, text.end)) > 0; num_codepoints--) {
    store(out, weight_of(code));
    out += 2;
    text.at += length;
  }
  // The last byte of an odd capacity takes the high byte of the next weight.
  if (end - out == 1 && num_codepoints > 0 && mb_wc(code, text.at, text.end) > 0)
    *out++ = uint8_t(weight_of(code) >> 8);
  // `num_codepoints` has been counted down by now: for "ab" with 3 characters and a capacity of
  // 10, 4 bytes are written and min(6, 2 * 1) = 2 are padded, 6 in all.
  size_t padding =
      flags & pad_to_max_length ? size_t(end - out) : std::min(size_t(end - out), 2 * size_t(num_codepoints));
  for (size_t i = 0; i < padding; i++) out[i] = i % 2 ? ' ' : 0;
  return size_t(out - key) + padding;
}

// Reckons with four bytes to a character, rounded up: 5 bytes ask for (5 + 3) / 4 * 2 = 4.
size_t my_strnxfrmlen_utf8mb4(const CHARSET_INFO&, size_t length) { return (length + 3) / 4 * 2; }

// Trailing spaces are stripped only from what this call appends; what `key` held before stays.
void append_equality_key(const CHARSET_INFO&, std::string_view source, std::string& key) {
  Bytes text(source);
  size_t start = key.size(), end = start;
  // A character takes at least one byte and gives two, so the loop can't write past this size. The
  // excess is cut off after it.
  key.resize(start + 2 * source.size());
  char32_t code;
  for (int length; (length = mb_wc(code, text.at, text.end)) > 0; text.at += length, end += 2) {
    store(reinterpret_cast<uint8_t*>(&key[end]), weight_of(code));
  }
  key.resize(end);
  if (text.at < text.end) {
    // No character weighs as much as this one, which isn't well-formed itself.
    constexpr std::string_view bytes_follow("\xD8\0", 2);
    key.append(bytes_follow).append(text.rest());
  } else {
    while (key.size() > start && key.ends_with(std::string_view("\0 ", 2))) key.resize(key.size() - 2);
  }
}

}  // namespace

const CollationHandlerTable my_collation_utf8mb4_general_ci_handler = {
    nullptr, my_strnncollsp_utf8mb4, my_strnxfrm_unicode, my_strnxfrmlen_utf8mb4, append_equality_key};

}  // namespace collation
