#include "collation/weight_scanner.hpp"

namespace collation {
namespace {

constexpr int hiragana = 2, katakana = 8;

bool within(char32_t code, char32_t first, char32_t last) { return first <= code && code <= last; }

int kana_letter(char32_t code) {
  if (within(code, 0x3041, 0x3096)) return hiragana;
  return within(code, 0x30A1, 0x30FA) || within(code, 0xFF66, 0xFF9D) ? katakana : 0;
}

}  // namespace

int kana_weight(char32_t code) {
  if (within(code, 0x309D, 0x309E)) return hiragana;  // marks that repeat or lengthen a letter
  return within(code, 0x30FC, 0x30FE) ? katakana : kana_letter(code);
}

int kana_weight_after(char32_t before, const uint16_t* string) {
  int weight = kana_letter(before);
  return weight || string[0] < 2 ? weight : string[1 + 3];
}

template <Level level>
size_t weigh_long(const MY_UCA_INFO& info, const Unit& unit, uint16_t* out) {
  size_t count = 0;
  auto put = [&](unsigned weight) {
    bool translated = level == Tertiary && weight < info.tertiary_weights.size();
    out[count++] = translated ? info.tertiary_weights[weight] : uint16_t(weight);
  };
  bool is_sequence = unit.weights.kind() == PackedWeights::Special;
  if (unit.weights.kind() == PackedWeights::Hangul || unit.weights.kind() == PackedWeights::Tangut) {
    for (const Element& element : elements_of(info, unit.weights, unit.code)) {
      if (element[level]) put(element[level]);
    }
    return count;
  }
  const uint16_t* string = is_sequence ? info.own_strings.data() + unit.weights.place() : info.string(unit.weights);
  if (!string[1 + level] && !is_sequence) return 0;  // no first weight, no others
  put(string[1 + level]);
  for (unsigned i = 1; i < string[0]; i++) {
    if (uint16_t weight = string[1 + 3 * i + level]) put(weight);
  }
  return count;
}

template size_t weigh_long<Primary>(const MY_UCA_INFO&, const Unit&, uint16_t*);
template size_t weigh_long<Secondary>(const MY_UCA_INFO&, const Unit&, uint16_t*);
template size_t weigh_long<Tertiary>(const MY_UCA_INFO&, const Unit&, uint16_t*);

bool continues_sequence(const MY_UCA_INFO& info, std::string_view text) {
  auto start = reinterpret_cast<const uint8_t*>(text.data());
  char32_t code;
  return mb_wc(code, start, start + text.size()) > 0 && info.continues[code % info.continues.size()];
}

bool has_kana(const MY_UCA_INFO& info, std::string_view text) {
  WeightScanner scanner(info, text);
  for (Unit unit; scanner.read(unit);) {
    if (unit.weights.kind() != PackedWeights::Special && kana_weight(unit.code)) return true;
  }
  return false;
}

int WeightScanner::read_special(Unit& unit, int length) {
  const SpecialCharacter& character = info_.special_characters[unit.weights.place()];
  auto sequence = [](uint32_t string) { return PackedWeights::at(PackedWeights::Special, string); };
  if (!character.contexts.empty()) {
    char32_t before = neighbour();
    auto context = std::lower_bound(character.contexts.begin(), character.contexts.end(), before,
                                    [](const ContextWeights& entry, char32_t code) { return entry.before < code; });
    if (context != character.contexts.end() && context->before == before) {
      unit = {sequence(context->string), before};
      return length;
    }
  }
  for (const MY_CONTRACTION& contraction : character.contractions) {
    if (!rest().starts_with(contraction.text)) continue;
    unit = {sequence(contraction.string), 0};
    return int(contraction.text.size());
  }
  unit.weights = character.alone;
  return length;
}

}  // namespace collation
