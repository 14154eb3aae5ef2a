#include <algorithm>
#include <cstring>
#include <span>

#include "collation/common_start.hpp"
#include "collation/tailoring.hpp"
#include "collation/uca.hpp"
#include "collation/weight_scanner.hpp"

namespace collation {
namespace {

/// Writes weights with their high bytes first.
void store(uint8_t* __restrict out, const uint16_t* __restrict weights, size_t count) {
  for (size_t i = 0; i < count; i++) {
    uint16_t high_byte_first = uint16_t(weights[i] << 8 | weights[i] >> 8);
    std::memcpy(out + 2 * i, &high_byte_first, 2);
  }
}

/// A key of limited size. What doesn't fit is cut off, even in the middle of a weight.
class SizedKey {
 public:
  SizedKey(uint8_t* key, size_t capacity) : start_(key), out_(key), end_(key + capacity) {}

  void add(const uint16_t* weights, size_t count) {
    size_t fitting = std::min(count, room() / 2);
    store(out_, weights, fitting);
    out_ += 2 * fitting;
    if (fitting < count && room() > 0) *out_++ = uint8_t(weights[fitting] >> 8);
  }
  bool full() const { return out_ == end_; }

  size_t size() const { return size_t(out_ - start_); }
  size_t room() const { return size_t(end_ - out_); }

 private:
  uint8_t *start_, *out_, *end_;
};

/// A key of any size, at the end of other bytes.
class EqualityKey {
 public:
  explicit EqualityKey(std::string& key) : key_(key) {}

  void add(const uint16_t* weights, size_t count) {
    key_.resize(key_.size() + 2 * count);
    store(reinterpret_cast<uint8_t*>(key_.data() + key_.size()) - 2 * count, weights, count);
  }
  static bool full() { return false; }
  static size_t room() { return SIZE_MAX; }

 private:
  std::string& key_;
};

bool is_printable_ascii(std::string_view text) {
  uint8_t bits = 0;  // of each byte, and of its distances to the first and the last printable one
  for (char c : text) bits |= uint8_t(c | (c - ' ') | (c + (0x7F - '~')));
  return bits < 0x80;
}

/// How many characters are weighed before their weights go to a key together.
constexpr size_t portion = 32;

/// A text of printable ASCII under a collation with `simple_ascii`.
class AsciiText {
 public:
  AsciiText(const MY_UCA_INFO& info, std::string_view text) : info_(info), text_(text) {}

  template <Level level, class Key>
  void add_level(Key& key) {
    uint16_t capital = info_.tertiary_weights[capital_tertiary], usual = info_.tertiary_weights[usual_tertiary];
    for (size_t at = 0; at < text_.size() && !key.full(); at += portion) {
      uint16_t weights[portion];
      size_t count = 0;
      for (char c : text_.substr(at, portion)) {
        bool is_capital = c >= 'A' && c <= 'Z';
        weights[count++] = level == Primary     ? info_.single_primary[uint8_t(c)]
                           : level == Secondary ? 0x20
                           : is_capital         ? capital
                                                : usual;
      }
      key.add(weights, count);
    }
  }

 private:
  const MY_UCA_INFO& info_;
  std::string_view text_;
};

/// Any text. Its characters are kept for the later levels if they aren't too many.
class Text {
 public:
  /// Reads up to `at_once` characters at a time.
  Text(const MY_UCA_INFO& info, std::string_view text, size_t at_once)
      : info_(info), scanner_(info, text), at_once_(std::min(at_once, std::size(units_))) {
    count_ = scanner_.read(units_, at_once_);
    keeps_all_ = count_ < at_once_ && !scanner_.starts_behind_end();
  }

  template <Level level, class Key>
  void add_level(Key& key) {
    if (level != Primary && !keeps_all_) {
      scanner_.next_level();
      count_ = scanner_.read(units_, at_once_);
    }
    add_units<level>(key);
    while (count_ == at_once_ && !key.full()) {
      count_ = scanner_.read(units_, at_once_);
      add_units<level>(key);
    }
  }

 private:
  template <Level level, class Key>
  void add_units(Key& key) {
    for (std::span<const Unit> rest(units_, count_); !rest.empty() && !key.full();) {
      std::span<const Unit> some = rest.first(std::min(portion, rest.size()));
      rest = rest.subspan(some.size());
      uint16_t weights[portion * longest_unit];
      size_t count = 0;
      for (const Unit& unit : some) count += weigh<level>(info_, unit, weights + count);
      key.add(weights, count);
    }
  }

  const MY_UCA_INFO& info_;
  WeightScanner scanner_;
  Unit units_[256];
  size_t at_once_, count_;
  bool keeps_all_;
};

/// Levels are separated by a weight of 0.
template <class Characters, class Key>
void add_levels(Characters&& text, int levels, Key& key) {
  const uint16_t end_of_level = 0;
  text.template add_level<Primary>(key);
  if (levels > 1) {
    key.add(&end_of_level, 1);
    text.template add_level<Secondary>(key);
  }
  if (levels > 2) {
    key.add(&end_of_level, 1);
    text.template add_level<Tertiary>(key);
  }
  if (levels > 3) {
    key.add(&end_of_level, 1);
    text.template add_level<Kana>(key);
  }
}

template <class Key>
void add_weights(const CHARSET_INFO& collation, std::string_view text, Key& key) {
  const MY_UCA_INFO& info = *collation.uca_info;
  int levels = collation.compare_levels;
  // Where a key has room for the first characters only, the others don't matter.
  std::string_view needed = text.substr(0, key.room() / 2 + 1);
  if (info.simple_ascii && is_printable_ascii(needed)) {
    add_levels(AsciiText(info, needed), std::min(levels, 3), key);
  } else {
    if (levels > 3 && !has_kana(info, text)) levels = 3;
    add_levels(Text(info, text, key.room()), levels, key);
  }
}

}  // namespace

size_t my_strnxfrm_uca_900(const CHARSET_INFO& collation, uint8_t* key, size_t capacity, uint32_t,
                           std::string_view text, uint32_t flags) {
  SizedKey out(key, capacity / 2 * 2);
  add_weights(collation, text, out);
  if (!(flags & pad_to_max_length)) return out.size();
  std::fill_n(key + out.size(), out.room(), 0);
  return out.size() + out.room();
}

/// Eight weights for each four bytes begun, on every level and once more where scripts are moved.
size_t my_strnxfrmlen_uca_900(const CHARSET_INFO& collation, size_t length) {
  size_t weights = (length + 3) / 4 * 8, levels = collation.compare_levels;
  bool reorder = collation.collation_params && collation.collation_params->order != tables::uca900_order;
  return 2 * (weights * (levels + reorder) + levels - 1);
}

size_t my_strnxfrm_any_uca(const CHARSET_INFO& collation, uint8_t* key, size_t capacity, uint32_t num_codepoints,
                           std::string_view text, uint32_t flags) {
  SizedKey out(key, capacity);
  add_weights(collation, text, out);
  uint16_t space = collation.uca_info->single_primary[' '];
  auto pad = [&](size_t size) {
    const uint8_t bytes[] = {uint8_t(space >> 8), uint8_t(space)};
    for (size_t i = 0; i < size; i++) key[out.size() + i] = bytes[i % 2];
    return out.size() + size;
  };
  if (flags & pad_to_max_length) return pad(out.room());
  size_t spaces = out.room() / 2;
  if (num_codepoints != UINT32_MAX) {  // as many as there are characters missing
    auto start = reinterpret_cast<const uint8_t*>(text.data());
    auto is_first_byte = [](uint8_t byte) { return (byte & 0xC0) != 0x80; };
    auto characters = std::count_if(start, start + well_formed_length(start, text.size()), is_first_byte);
    spaces = std::min(spaces, size_t(num_codepoints - uint32_t(characters)));
  }
  return pad(2 * spaces);
}

void append_equality_key_uca_900(const CHARSET_INFO& collation, std::string_view text, std::string& key) {
  EqualityKey out(key);
  add_weights(collation, text, out);
}

void append_equality_key_any_uca(const CHARSET_INFO& collation, std::string_view text, std::string& key) {
  size_t start = key.size();
  EqualityKey out(key);
  add_weights(collation, text, out);
  uint16_t space = collation.uca_info->single_primary[' '];
  const char bytes[] = {char(space >> 8), char(space)};
  while (key.size() > start && key.ends_with(std::string_view(bytes, 2))) key.resize(key.size() - 2);
}

}  // namespace collation
