#pragma once
// Turns a text into its weights, one level after another. Comparison and keys are made of these.

#include <algorithm>
#include <string_view>

#include "collation/utf8.hpp"
#include "collation/weights.hpp"

namespace collation {

enum Level { Primary, Secondary, Tertiary, Kana };

/// A character, or a sequence that weighs as one.
struct Unit {
  PackedWeights weights;
  char32_t code;  // of a character in a context: the one before
};

/// No character or sequence has more weights on one level.
inline constexpr size_t longest_unit = std::size(Elements().values);

/// `weigh` for the rarer kinds of weights.
template <Level level>
size_t weigh_elements(const MY_UCA_INFO& info, const Unit& unit, uint16_t* out);

/// Writes the weights of one level and returns how many they are. Only kana weights may be 0.
template <Level level>
inline size_t weigh(const MY_UCA_INFO& info, const Unit& unit, uint16_t* out) {
  const PackedWeights weights = unit.weights;
  if (weights.kind() > PackedWeights::Implicit) [[unlikely]]
    return weigh_elements<level>(info, unit, out);

  // No branches here: which kind comes next can't be foreseen.
  bool letter = weights.primary(), accent = weights.accent();
  if (level == Primary) {
    bool plain = weights.kind() == PackedWeights::Plain, prefixed = weights.kind() == PackedWeights::Prefixed;
    out[0] = prefixed ? hidden_script_lead : weights.primary();
    out[1] = prefixed ? weights.primary() : implicit_trail(weights, unit.code);
    return size_t(letter) + !plain;
  }
  out[0] = level == Secondary ? 0x20 : info.tertiary_weights[weights.tertiary()];
  out[letter] = level == Secondary ? uint16_t(0x20 + weights.accent()) : info.tertiary_weights[usual_tertiary];
  return size_t(letter) + accent;
}

/// The last level tells hiragana from katakana; other characters have no weight there.
template <>
size_t weigh<Kana>(const MY_UCA_INFO& info, const Unit& unit, uint16_t* out);

/// Whether a text has that level.
bool has_kana(const MY_UCA_INFO& info, std::string_view text);

/// Whether the first character may weigh together with one before it.
bool continues_sequence(const MY_UCA_INFO& info, std::string_view text);

/// Reads a text up to its end or its first ill-formed byte, once for each level.
class WeightScanner {
 public:
  static constexpr int end_of_level = -1;

  WeightScanner(const MY_UCA_INFO& info, std::string_view text)
      : info_(info),
        start_(reinterpret_cast<const uint8_t*>(text.data())),
        cursor_(start_),
        end_(start_ + text.size()) {}

  /// The next weight of the level or `end_of_level`.
  template <Level level>
  int next() {
    while (next_ == count_) {
      Unit unit;
      if (!read(unit)) return end_of_level;
      next_ = 0;
      count_ = weigh<level>(info_, unit, weights_);
    }
    return weights_[next_++];
  }

  /// Returns how many units it read: fewer than `count` at the end of the text.
  size_t read(Unit* units, size_t count) {
    size_t i = 0;
    while (i < count && read(units[i])) i++;
    return i;
  }

  /// False at the end of the text.
  bool read(Unit& unit) {
    int length = mb_wc(unit.code, cursor_, end_);
    if (length <= 0) return false;
    unit.weights = info_.weights(unit.code);
    if (unit.weights.kind() == PackedWeights::Special) [[unlikely]] {
      length = read_special(unit, length);
    }
    cursor_ += length;
    return true;
  }

  /// Back to the start. The first character of a level sees the last one of the level before as its neighbour.
  void next_level() {
    if (starts_behind_end()) neighbour_ = neighbour();
    cursor_ = start_;
  }
  /// Whether the first character may weigh something else then.
  bool starts_behind_end() const {
    return info_.has_contexts &&
           continues_sequence(info_, {reinterpret_cast<const char*>(start_), size_t(end_ - start_)});
  }

  // For skipping what two texts share, which is possible between characters only:
  bool between_characters() const { return next_ == count_; }
  std::string_view rest() const { return {reinterpret_cast<const char*>(cursor_), size_t(end_ - cursor_)}; }
  void skip(size_t bytes) { cursor_ += bytes; }

 private:
  /// The character before the cursor.
  char32_t neighbour() const { return cursor_ == start_ ? neighbour_ : character_before(cursor_); }

  /// Finds out what a special character weighs here. Returns the length of what weighs together.
  int read_special(Unit& unit, int length);

  const MY_UCA_INFO& info_;
  const uint8_t *start_, *cursor_, *end_;
  char32_t neighbour_ = 0;
  size_t next_ = 0, count_ = 0;
  uint16_t weights_[longest_unit];  // of the last character that was read
};

}  // namespace collation
