/*
 * Builds the weights of a collation and unfolds them again. `built_in_weights` starts from the
 * shared table pages. `pack` turns elements into 32 bits or, through `add_string`, into a place
 * among the own strings, and `elements_of` leads from packed weights back to elements. `finish`
 * derives the ASCII shortcuts from the pages, so weights changed after it leave them out of date.
 */
#include "collation/weights.hpp"

#include <numeric>

namespace collation {

MY_UCA_INFO built_in_weights(const uint16_t* order) {
  MY_UCA_INFO info{};
  for (size_t page = 0; page < info.weight_pages.size(); page++) {
    info.weight_pages[page] = tables::weight_pages + order[page] * 256;
  }
  std::iota(info.tertiary_weights.begin(), info.tertiary_weights.end(), 0);
  return info;
}

/// Appends the elements of the two or three letters that a Korean syllable is written with.
static void add_hangul_letters(const MY_UCA_INFO& info, char32_t syllable, Elements& elements) {
  // For 0xD55C, `number` is 10588 and `last` is 4, so the letters are 0x1112, 0x1161 and 0x11A7 +
  // 4 = 0x11AB.
  unsigned number = syllable - 0xAC00, last = number % 28;
  for (char32_t letter : {0x1100 + number / 588, 0x1161 + number % 588 / 28, 0x11A7 + last}) {
    if (letter == 0x11A7) continue;  // no last letter
    for (const Element& element : elements_of(info, info.weights(letter), letter)) elements.push_back(element);
  }
}

Elements elements_of(const MY_UCA_INFO& info, PackedWeights weights, char32_t code) {
  Elements elements;
  uint16_t primary = weights.primary(), tertiary = uint16_t(weights.tertiary());
  switch (weights.kind()) {
    case PackedWeights::Plain:
      if (primary) elements.push_back({primary, 0x20, tertiary});
      if (weights.accent()) elements.push_back({0, uint16_t(0x20 + weights.accent()), usual_tertiary});
      break;
    case PackedWeights::Prefixed:
      elements.push_back({hidden_script_lead, 0x20, tertiary});
      elements.push_back({primary, 0, 0});
      if (weights.accent()) elements.push_back({0, uint16_t(0x20 + weights.accent()), usual_tertiary});
      break;
    case PackedWeights::Implicit:
    case PackedWeights::Tangut:
      elements.push_back({primary, 0x20, tertiary});
      elements.push_back({implicit_trail(weights, code), 0, 0});
      break;
    case PackedWeights::String:
    case PackedWeights::Sequence: {
      constexpr size_t built_in = std::size(tables::weight_strings);
      size_t place = weights.place();
      // Own strings are numbered on from the table's: place `built_in` is `own_strings[0]`. A
      // string is its number of elements, then three weights for each.
      const uint16_t* string = place < built_in ? tables::weight_strings + place : &info.own_strings[place - built_in];
      for (int left = *string++; left > 0; left--, string += 3) elements.push_back({string[0], string[1], string[2]});
      break;
    }
    case PackedWeights::Special:
      return elements_of(info, info.special_characters[weights.place()].alone, code);
    case PackedWeights::Hangul:
      add_hangul_letters(info, code, elements);
  }
  return elements;
}

PackedWeights pack(MY_UCA_INFO& info, const Elements& elements) {
  Element letter{}, accent{};
  size_t packed = 0;
  if (packed < elements.count && elements[packed][0]) letter = elements[packed++];
  if (packed < elements.count && !elements[packed][0]) accent = elements[packed++];
  bool letter_fits = letter == Element{} || (letter[1] == 0x20 && letter[2] && letter[2] < 0x20);
  bool accent_fits = accent == Element{} || (accent[1] > 0x20 && accent[1] < 0x120 && accent[2] == usual_tertiary);
  // Elements left over, such as a second letter, or weights too large for their bits make it a
  // string.
  if (packed < elements.count || !letter_fits || !accent_fits) {
    return PackedWeights(PackedWeights::String, add_string(info, elements));
  }
  unsigned accent_number = accent[1] ? accent[1] - 0x20 : 0;
  // The letter {0x1C47, 0x20, 2} with the accent {0, 0x25, 2} gives 5 << 21 | 2 << 16 | 0x1C47 =
  // 0x00A21C47. An accent number is at most 0xFF, so the top three bits stay 0, which is `Plain`.
  return PackedWeights(accent_number << 21 | letter[2] << 16 | letter[0]);
}

uint32_t add_string(MY_UCA_INFO& info, const Elements& elements) {
  // Taken before anything is appended, so it is the place of the count. Unlike a pointer, it stays
  // valid when the vector moves its memory.
  size_t place = std::size(tables::weight_strings) + info.own_strings.size();
  info.own_strings.push_back(uint16_t(elements.count));
  for (const Element& element : elements) {
    info.own_strings.insert(info.own_strings.end(), element.begin(), element.end());
  }
  return uint32_t(place);
}

void finish(MY_UCA_INFO& info) {
  for (char32_t code = 0; code < 0x80; code++) {
    PackedWeights weights = info.weights(code);
    if (weights.kind() == PackedWeights::Plain) info.single_primary[code] = weights.primary();
  }
  info.simple_ascii = true;
  for (char32_t code = 0x20; code < 0x7F; code++) {
    bool is_small = code >= 'a' && code <= 'z', is_capital = code >= 'A' && code <= 'Z';
    PackedWeights weights = info.weights(code);
    // The primary is tested first: it is 0 for kinds other than `Plain`, whose bits may be a place
    // instead of accent and tertiary weight. A small letter must share the primary of its capital,
    // as 'a' (0x61) with 'A' (0x41).
    if (!info.single_primary[code] || weights.accent() ||
        weights.tertiary() != (is_capital ? capital_tertiary : usual_tertiary) ||
        (is_small && info.single_primary[code] != info.single_primary[code - 0x20])) {
      info.simple_ascii = false;
    }
  }
}

}  // namespace collation
