// Danish sorts capitals before small letters. The tertiary weights put them behind, so they get a mark in front of
// everything else that they tell: 1 for capitals, 2 for a sequence of both, 3 for small letters and all the rest.

#include "collation/tailoring.hpp"

namespace collation {
namespace {

constexpr uint16_t upper = 0x100, mixed = 0x200, lower = 0x300;

bool is_capital(uint16_t tertiary) {
  constexpr uint32_t capitals =
      1 << 0x08 | 1 << 0x09 | 1 << 0x0A | 1 << 0x0B | 1 << 0x0C | 1 << 0x0E | 1 << 0x11 | 1 << 0x12 | 1 << 0x1D;
  return tertiary < 32 && capitals >> tertiary & 1;
}

}  // namespace

uint16_t case_mark(uint16_t tertiary) { return is_capital(tertiary) ? upper : lower; }

void mark_case(const Tailoring& tailoring, const MY_COLL_RULE& rule, Elements& elements) {
  size_t letters = 0;
  bool has_upper = false, has_lower = false;
  for (char32_t code : used(rule.target_chars)) {  // which weighs as it does by default, up to this rule
    for (auto [primary, secondary, tertiary] : tailoring.elements(code)) {
      if (!primary) continue;
      letters++;
      (is_capital(tertiary) ? has_upper : has_lower) = true;
    }
  }
  uint16_t mark = has_upper && has_lower ? mixed : has_upper ? upper : lower;
  for (Element& element : elements) {
    auto& [primary, secondary, tertiary] = element;
    bool is_letter = primary && primary <= tailoring.params.last_primary;
    if (is_letter && letters == 0) {
      tertiary = 0;  // "þ" weighs like "th" but is one letter: the second one has no case
    } else if (tertiary && tertiary < upper) {
      tertiary |= mark;
    }
    if (is_letter && letters > 0) letters--;
  }
}

}  // namespace collation
