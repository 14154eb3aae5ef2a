// Danish sorts capitals before small letters. The tertiary weights put them behind, so they get a mark in front of
// everything else that they tell: 1 for capitals, 3 for small letters, 2 for a letter of both.

#include "collation/tailoring.hpp"

namespace collation {
namespace {

constexpr uint16_t upper = 0x100, mixed = 0x200, lower = 0x300;

bool is_capital(uint16_t tertiary) {
  constexpr uint32_t capitals =
      1 << 0x08 | 1 << 0x09 | 1 << 0x0A | 1 << 0x0B | 1 << 0x0C | 1 << 0x0E | 1 << 0x11 | 1 << 0x12 | 1 << 0x1D;
  return tertiary < 32 && capitals >> tertiary & 1;
}

/// Elements without a mark take that of the element before them.
void spread_marks(Elements& elements, uint16_t mark) {
  for (size_t i = 0; i < elements.count; i++) {
    uint16_t& tertiary = elements[i][2];
    if (tertiary > upper) {
      mark = tertiary & 0xFF00;
    } else if (tertiary) {
      tertiary |= mark;
    }
  }
}

/// The letters of a rule's target in the default order: an element each, those without a primary weight left out.
std::vector<std::vector<Element>> default_letters(const MY_COLL_RULE& rule, const MY_UCA_INFO& defaults) {
  std::vector<std::vector<Element>> characters;
  for (char32_t code : rule.target_chars) {
    if (!code) break;
    characters.emplace_back();
    for (const Element& element : elements_of(defaults, defaults.weights(code), code)) {
      if (element[0]) characters.back().push_back(element);
    }
  }
  return characters;
}

}  // namespace

uint16_t case_mark(uint16_t tertiary) { return is_capital(tertiary) ? upper : lower; }

/// Takes the marks from the rule's target: the elements are those of the reset, which may be written otherwise.
void mark_case(const MY_COLL_RULE& rule, const MY_UCA_INFO& defaults, uint16_t extra_primary, Elements& elements) {
  for (const Element& element : elements) {
    if (element[2] > upper) return spread_marks(elements, 0);
  }
  bool own_letter = rule.before == 1 || rule.level_shift[0];  // the last element only says which letter it is
  int letters = -int(own_letter), default_count = 0;
  for (const Element& element : elements) letters += element[0] != 0;
  auto characters = default_letters(rule, defaults);
  for (auto& character : characters) default_count += int(character.size());

  // One mark for each letter, and one for all that are left over.
  int to_mark = default_count <= letters ? default_count : letters - 1;
  bool has_upper = false, has_lower = false;
  uint16_t mark = 0;
  size_t next = 0;
  for (auto& character : characters) {
    next = 0;
    for (const Element& letter : character) {
      if (to_mark == 0) {
        (is_capital(letter[2]) ? has_upper : has_lower) = true;
        continue;
      }
      while (next < elements.count && !elements[next][0]) next++;
      if (next == elements.count) continue;
      mark = case_mark(letter[2]);
      elements[next++][2] |= mark;
      to_mark--;
    }
  }
  auto is_letter = [&](const Element& element) { return element[0] && element[0] < extra_primary; };
  if (default_count > letters) {
    mark = has_upper && has_lower ? mixed : has_upper ? upper : lower;
    int skip = own_letter;
    for (size_t i = elements.count; i-- > 0;) {
      if (!is_letter(elements[i]) || skip-- > 0) continue;
      elements[i][2] |= mark;
      break;
    }
  } else if (default_count < letters && next < elements.count && is_letter(elements[next])) {
    elements[next][2] = 0;
  }
  spread_marks(elements, mark);
}

}  // namespace collation
