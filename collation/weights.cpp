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

HangulLetters::HangulLetters(char32_t syllable) {
  unsigned number = syllable - 0xAC00;
  letters[0] = 0x1100 + number / 588;
  letters[1] = 0x1161 + number % 588 / 28;
  letters[2] = 0x11A7 + number % 28;
  count = number % 28 ? 3 : 2;
}

Elements elements_of(const MY_UCA_INFO& info, PackedWeights weights, char32_t code) {
  Elements elements;
  uint16_t primary = weights.primary(), tertiary = uint16_t(weights.tertiary());
  switch (weights.kind()) {
    case PackedWeights::Plain:
    case PackedWeights::Prefixed:
      if (weights.kind() == PackedWeights::Prefixed) {
        elements.push_back({hidden_script_lead, 0x20, tertiary});
        elements.push_back({primary, 0, 0});
      } else if (primary) {
        elements.push_back({primary, 0x20, tertiary});
      }
      if (weights.accent()) elements.push_back({0, uint16_t(0x20 + weights.accent()), 2});
      break;
    case PackedWeights::Implicit:
    case PackedWeights::Tangut:
      elements.push_back({primary, 0x20, tertiary});
      elements.push_back({implicit_trail(weights, code), 0, 0});
      break;
    case PackedWeights::BuiltInString:
    case PackedWeights::OwnString: {
      const uint16_t* string = info.string(weights);
      for (unsigned i = 0; i < string[0]; i++) {
        elements.push_back({string[1 + 3 * i], string[2 + 3 * i], string[3 + 3 * i]});
      }
      break;
    }
    case PackedWeights::Special:
      return elements_of(info, info.special_characters[weights.place()].alone, code);
    case PackedWeights::Hangul:
      for (char32_t letter : HangulLetters(code)) {
        for (const Element& element : elements_of(info, info.weights(letter), letter)) elements.push_back(element);
      }
  }
  return elements;
}

PackedWeights pack(MY_UCA_INFO& info, const Elements& elements) {
  uint32_t bits = 0;
  size_t packed = 0;
  if (elements.count > 0 && elements[0][0]) {
    auto [primary, secondary, tertiary] = elements[0];
    if (secondary == 0x20 && tertiary && tertiary < 0x20) {
      bits = uint32_t(primary | tertiary << 16);
      packed = 1;
      if (primary == hidden_script_lead && elements.count > 1 && elements[1][0] && !elements[1][1]) {
        bits = uint32_t(PackedWeights::Prefixed << 29 | elements[1][0] | tertiary << 16);
        packed = 2;
      }
    }
  }
  if (packed < elements.count) {
    auto [primary, secondary, tertiary] = elements[packed];
    if (!primary && secondary > 0x20 && secondary < 0x120 && tertiary == 2) {
      bits |= uint32_t(secondary - 0x20) << 21;
      if (packed == 0) bits |= 2 << 16;
      packed++;
    }
  }
  if (packed == elements.count) return PackedWeights(bits);
  return PackedWeights::at(PackedWeights::OwnString, add_string(info, elements));
}

uint32_t add_string(MY_UCA_INFO& info, const Elements& elements) {
  size_t place = info.own_strings.size();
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
    if (!info.single_primary[code] || weights.accent() ||
        weights.tertiary() != (is_capital ? capital_tertiary : usual_tertiary) ||
        (is_small && info.single_primary[code] != info.single_primary[code - 0x20])) {
      info.simple_ascii = false;
    }
  }
}

}  // namespace collation
