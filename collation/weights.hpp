#pragma once
// What characters weigh under a collation of the Unicode Collation Algorithm.

#include <array>
#include <bitset>
#include <cstdint>
#include <deque>
#include <iterator>
#include <string>
#include <vector>

#include "collation/tables.hpp"

namespace collation {

/// One collation element: a primary, a secondary and a tertiary weight; 0 is no weight.
using Element = std::array<uint16_t, 3>;

/// Tertiary weights of capitals, and of small letters and most other characters.
inline constexpr uint16_t capital_tertiary = 8, usual_tertiary = 2;

/// The elements of a character or sequence, in order. What is more than the most that a collation reads is left out.
struct Elements {
  Element values[24];
  size_t count = 0;

  void push_back(const Element& element) {
    if (count < std::size(values)) values[count++] = element;
  }
  Element& operator[](size_t i) { return values[i]; }
  const Element& operator[](size_t i) const { return values[i]; }
  Element* begin() { return values; }
  Element* end() { return values + count; }
  const Element* begin() const { return values; }
  const Element* end() const { return values + count; }
};

/// What a code point weighs, in 32 bits. Nearly every character is a letter, [primary 20 tertiary], an accent,
/// [0 20+accent 2], or a letter with an accent. From the lowest bit up, these are 16 bits of primary weight, 5 of
/// tertiary weight, 8 of accent, and 3 that tell the kind. `String`, `Sequence` and `Special` have a place instead.
class PackedWeights {
 public:
  enum Kind : uint32_t {
    Plain,
    Prefixed,  // plain, with `hidden_script_lead` before the primary weight
    Implicit,  // [primary 20 2] and a second element made of the code point's low bits
    String,    // any elements: the place of a string
    Sequence,  // likewise, of several characters or of one in its context; only the scanner meets these
    Special,   // the number of a `SpecialCharacter`: what it weighs depends on its neighbours
    Hangul,    // a Korean syllable weighs like its letters
    Tangut,    // like implicit, with the distance from the first Tangut character
  };

  PackedWeights() = default;
  explicit PackedWeights(uint32_t bits) : bits_(bits) {}
  PackedWeights(Kind kind, uint32_t place) : bits_(kind << 29 | place) {}

  uint32_t bits() const { return bits_; }
  Kind kind() const { return Kind(bits_ >> 29); }
  uint16_t primary() const { return uint16_t(bits_); }
  unsigned tertiary() const { return bits_ >> 16 & 0x1F; }
  unsigned accent() const { return bits_ >> 21 & 0xFF; }
  uint32_t place() const { return bits_ & 0x1FFFFFFF; }

 private:
  uint32_t bits_;
};

/// The Japanese order puts the scripts that it doesn't care for behind the Han characters, by this weight before
/// each of theirs.
inline constexpr uint16_t hidden_script_lead = 0xFB86;

/// Several characters that weigh as one, starting with the one that holds this.
struct MY_CONTRACTION {
  std::string text;
  PackedWeights weights;
};

/// What a character weighs when it follows `before`.
struct ContextWeights {
  char32_t before;
  PackedWeights weights;
};

struct SpecialCharacter {
  PackedWeights alone;
  std::vector<MY_CONTRACTION> contractions;  // longer ones first
  std::vector<ContextWeights> contexts;      // ordered by the character before
};

/// All weights of one collation. Pages that no tailoring changes are those of the built-in tables.
struct MY_UCA_INFO {
  std::array<const uint32_t*, 0x1100> weight_pages;  // `PackedWeights` of 256 code points each
  std::deque<std::array<uint32_t, 256>> own_pages;   // those that differ from the built-in ones
  std::vector<uint16_t> own_strings;                 // places go on behind those of the built-in ones
  std::vector<SpecialCharacter> special_characters;

  bool has_sequences = false, has_contexts = false;
  std::bitset<4096> continues;  // by low bits of a code point: may weigh together with what stands before it

  /// What a tertiary weight below 32 looks like: where capitals come first, it says so.
  std::array<uint16_t, 32> tertiary_weights;

  // For ASCII at full speed:
  std::array<uint16_t, 256> single_primary{};  // by byte: the only primary weight, or 0 if it isn't that simple
  bool simple_ascii = false;  // printable characters have single weights, and only case tells letters from capitals

  PackedWeights weights(char32_t code) const { return PackedWeights(weight_pages[code >> 8][code & 0xFF]); }
};

/// The weights in one of the orders in the tables, such as `tables::uca900_order`.
MY_UCA_INFO built_in_weights(const uint16_t* order);

/// The second primary weight of a code point with implicit weights.
inline uint16_t implicit_trail(PackedWeights weights, char32_t code) {
  return uint16_t(0x8000 | (weights.kind() == PackedWeights::Tangut ? code - 0x17000 : code & 0x7FFF));
}

/// The elements of a character that stands alone, or of a sequence.
Elements elements_of(const MY_UCA_INFO& info, PackedWeights weights, char32_t code);

/// Packs elements; what doesn't fit goes into the own strings.
PackedWeights pack(MY_UCA_INFO& info, const Elements& elements);
/// Returns the place of the new string.
uint32_t add_string(MY_UCA_INFO& info, const Elements& elements);

/// Fills the tables for ASCII. The last step of making a collation.
void finish(MY_UCA_INFO& info);

}  // namespace collation
