/*
 * Handles what the inline paths of `WeightScanner` and `weigh` leave aside. While a text is read,
 * `read_special` settles the weights of a special character from what stands before or after it,
 * and tells how many bytes weigh together. The unit then goes to `weigh`, which passes rarer kinds
 * to `weigh_elements` and has a variant of its own for kana. The remaining functions test a text
 * without writing weights.
 */
#include "collation/weight_scanner.hpp"

namespace collation {
namespace {

constexpr int hiragana = 2, katakana = 8;

bool within(char32_t code, char32_t first, char32_t last) { return first <= code && code <= last; }

int kana_letter(char32_t code) {
  if (within(code, 0x3041, 0x3096)) return hiragana;
  return within(code, 0x30A1, 0x30FA) || within(code, 0xFF66, 0xFF9D) ? katakana : 0;
}

/// Letters, and marks that repeat or lengthen a letter.
int kana_weight(char32_t code) {
  if (within(code, 0x309D, 0x309E)) return hiragana;
  return within(code, 0x30FC, 0x30FE) ? katakana : kana_letter(code);
}

}  // namespace

template <Level level>
size_t weigh_elements(const MY_UCA_INFO& info, const Unit& unit, uint16_t* out) {
  const Elements elements = elements_of(info, unit.weights, unit.code);
  size_t count = 0;
  for (size_t i = 0; i < elements.count; i++) {
    uint16_t weight = elements[i][level];
    if (level == Tertiary && weight < info.tertiary_weights.size()) weight = info.tertiary_weights[weight];
    // A sequence always has a first weight. As 0 it would look like the end of the level in a sort key.
    if (i == 0 && unit.weights.kind() == PackedWeights::Sequence) weight = std::max<uint16_t>(weight, 1);
    // Zeros take no slot: the elements {p, 0x20, 2} and {0, 0x25, 2} give one primary weight but
    // two secondary ones.
    if (weight) out[count++] = weight;
  }
  return count;
}

// The inline `weigh` in the header calls these from other translation units, so each level that it
// serves must be instantiated here.
template size_t weigh_elements<Primary>(const MY_UCA_INFO&, const Unit&, uint16_t*);
template size_t weigh_elements<Secondary>(const MY_UCA_INFO&, const Unit&, uint16_t*);
template size_t weigh_elements<Tertiary>(const MY_UCA_INFO&, const Unit&, uint16_t*);

template <>
size_t weigh<Kana>(const MY_UCA_INFO& info, const Unit& unit, uint16_t* out) {
  if (unit.weights.kind() != PackedWeights::Sequence) return (out[0] = uint16_t(kana_weight(unit.code))) != 0;
  // A mark is written in the kana of the letter before it.
  out[0] = uint16_t(kana_letter(unit.code));
  const Elements elements = elements_of(info, unit.weights, unit.code);
  // In a context, `unit.code` is the character before the mark. If that is no kana letter, the
  // second element's primary weight is taken. The result may be 0 and still counts as one weight.
  if (!out[0] && elements.count > 1) out[0] = elements[1][Primary];
  return 1;
}

bool has_kana(const MY_UCA_INFO& info, std::string_view text) {
  WeightScanner scanner(info, text);
  for (Unit unit; scanner.read(unit);) {
    if (unit.weights.kind() != PackedWeights::Sequence && kana_weight(unit.code)) return true;
  }
  return false;
}

bool continues_sequence(const MY_UCA_INFO& info, std::string_view text) {
  auto start = reinterpret_cast<const uint8_t*>(text.data());
  char32_t code;
  // Code points 4096 apart share a bit, so true means only that it may.
  return mb_wc(code, start, start + text.size()) > 0 && info.continues[code % info.continues.size()];
}

int WeightScanner::read_special(Unit& unit, int length) {
  const SpecialCharacter& character = info_.special_characters[unit.weights.place()];
  if (!character.contexts.empty()) {
    char32_t before = neighbour();
    auto context = std::ranges::lower_bound(character.contexts, before, {}, &ContextWeights::before);
    if (context != character.contexts.end() && context->before == before) {
      unit = {context->weights, before};
      return length;
    }
  }
  for (const MY_CONTRACTION& contraction : character.contractions) {
    // The first match wins: a shorter contraction ahead of a longer one with the same start would
    // hide it.
    if (!rest().starts_with(contraction.text)) continue;
    unit.weights = contraction.weights;
    return int(contraction.text.size());
  }
  unit.weights = character.alone;
  return length;
}

}  // namespace collation
