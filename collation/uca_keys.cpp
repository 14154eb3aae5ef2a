#include <algorithm>
#include <cstring>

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
  void end_level() {
    uint16_t zero = 0;
    add(&zero, 1);
  }
  bool full() const { return out_ == end_; }

  size_t size() const { return size_t(out_ - start_); }
  size_t room() const { return size_t(end_ - out_); }

 private:
  uint8_t *start_, *out_, *end_;
};

/// A key at the end of a text. It tells all weights apart: where a sequence weighs 0, like the end of a level, it does
/// so on one level only, the first or the last one.
class EqualityKey {
 public:
  explicit EqualityKey(std::string& key) : key_(key) {}

  void add(const uint16_t* weights, size_t count) {
    key_.resize(key_.size() + 2 * count);
    store(reinterpret_cast<uint8_t*>(key_.data() + key_.size()) - 2 * count, weights, count);
  }
  void end_level() { key_.append(2, '\0'); }
  static bool full() { return false; }
  static size_t room() { return SIZE_MAX; }

 private:
  std::string& key_;
};

bool is_printable_ascii(std::string_view text) {
  uint64_t eight;
  auto check = [&](size_t at) {
    std::memcpy(&eight, text.data() + at, 8);
    return is_printable(eight);
  };
  if (text.size() < 8) return std::all_of(text.begin(), text.end(), [](char c) { return c >= ' ' && c <= '~'; });
  for (size_t at = 0; at + 8 <= text.size(); at += 8) {
    if (!check(at)) return false;
  }
  return check(text.size() - 8);
}

/// Gives the weights of a text to a key, level after level and in portions. Most texts are read only once.
template <class Key>
class KeyBuilder {
 public:
  KeyBuilder(const MY_UCA_INFO& info, std::string_view text, Key& key)
      : info_(info), text_(text), key_(key), scanner_(info, text) {
    // Where a key has room for the first characters only, the others don't matter.
    std::string_view needed = text.substr(0, key.room() / 2 + 1);
    if (info.simple_ascii && is_printable_ascii(needed)) {
      simple_ = true;
      text_ = needed;
    }
  }

  template <Level level>
  void add_level() {
    if (level != Primary) key_.end_level();
    if (simple_ && level < Kana) {
      for (size_t at = 0; at < text_.size() && !key_.full(); at += portion) add_ascii<level>(text_.substr(at, portion));
    } else if (level != Primary && has_all_units_) {
      for (size_t at = 0; at < count_ && !key_.full(); at += portion) {
        add_units<level>(units_ + at, std::min(portion, count_ - at));
      }
    } else {
      if (level != Primary) scanner_.next_level();
      size_t count = portion;
      for (count_ = 0; count == portion && !key_.full(); count_ += count) {
        Unit* units = units_ + count_ % std::size(units_);
        count = scanner_.read(units, portion);
        add_units<level>(units, count);
      }
      has_all_units_ = count_ <= std::size(units_) && !changes_on_later_levels(info_, text_);
    }
  }

 private:
  static constexpr size_t portion = 32;

  template <Level level>
  void add_units(const Unit* units, size_t count) {
    uint16_t weights[portion * longest_unit];
    size_t weight_count = 0;
    for (size_t i = 0; i < count; i++) weight_count += weigh<level>(info_, units[i], weights + weight_count);
    key_.add(weights, weight_count);
  }

  template <Level level>
  void add_ascii(std::string_view text) {
    uint16_t weights[portion];
    uint16_t capital = info_.tertiary_weights[capital_tertiary], usual = info_.tertiary_weights[usual_tertiary];
    for (size_t i = 0; i < text.size(); i++) {
      bool is_capital = text[i] >= 'A' && text[i] <= 'Z';
      weights[i] = level == Primary     ? info_.single_primary[uint8_t(text[i])]
                   : level == Secondary ? 0x20
                   : is_capital         ? capital
                                        : usual;
    }
    key_.add(weights, text.size());
  }

  const MY_UCA_INFO& info_;
  std::string_view text_;
  Key& key_;
  WeightScanner scanner_;
  bool simple_ = false, has_all_units_ = false;
  size_t count_ = 0;
  Unit units_[8 * portion];
};

template <class Key>
void add_levels(const CHARSET_INFO& collation, std::string_view text, Key& key) {
  KeyBuilder builder(*collation.uca_info, text, key);
  builder.template add_level<Primary>();
  if (collation.compare_levels > 1) builder.template add_level<Secondary>();
  if (collation.compare_levels > 2) builder.template add_level<Tertiary>();
  if (collation.compare_levels > 3 && has_kana(*collation.uca_info, text)) builder.template add_level<Kana>();
}

}  // namespace

size_t my_strnxfrm_uca_900(const CHARSET_INFO& collation, uint8_t* key, size_t capacity, uint32_t,
                           std::string_view text, uint32_t flags) {
  SizedKey out(key, capacity / 2 * 2);
  add_levels(collation, text, out);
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
  add_levels(collation, text, out);
  uint16_t space = collation.uca_info->single_primary[' '];
  auto pad = [&](size_t size) {
    const uint8_t bytes[] = {uint8_t(space >> 8), uint8_t(space)};
    for (size_t i = 0; i < size; i++) key[out.size() + i] = bytes[i % 2];
    return out.size() + size;
  };
  if (flags & pad_to_max_length) return pad(out.room());
  size_t spaces = out.room() / 2;
  if (num_codepoints < text.size() + spaces) {  // as many as there are characters missing
    auto start = reinterpret_cast<const uint8_t*>(text.data());
    auto is_first_byte = [](uint8_t byte) { return (byte & 0xC0) != 0x80; };
    auto characters = std::count_if(start, start + well_formed_length(start, text.size()), is_first_byte);
    spaces = std::min(spaces, size_t(num_codepoints - uint32_t(characters)));
  }
  return pad(2 * spaces);
}

void append_equality_key_uca_900(const CHARSET_INFO& collation, std::string_view text, std::string& key) {
  EqualityKey out(key);
  add_levels(collation, text, out);
}

void append_equality_key_any_uca(const CHARSET_INFO& collation, std::string_view text, std::string& key) {
  size_t start = key.size();
  EqualityKey out(key);
  add_levels(collation, text, out);
  uint16_t space = collation.uca_info->single_primary[' '];
  const char bytes[] = {char(space >> 8), char(space)};
  while (key.size() > start && key.ends_with(std::string_view(bytes, 2))) key.resize(key.size() - 2);
}

}  // namespace collation
