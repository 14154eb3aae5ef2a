/*
 * Turns the rules of a language into the weights of one collation. `tailor` parses the rules,
 * starts from the built-in weights and applies rule by rule; a target is weighed by what its reset
 * weighs at that moment, so the order of rules matters. Single characters go straight into the
 * weight pages, while sequences and contexts wait in maps until `place_sequences` hangs them on
 * the character that is looked up first. Rules that can't be applied throw a `TailoringError`.
 */
#include "collation/tailoring.hpp"

#include <algorithm>

#include "collation/utf8.hpp"

namespace collation {
namespace {

constexpr size_t max_elements = 8;

std::string named(char32_t code) {
  char text[16];
  snprintf(text, sizeof text, "U+%04X", unsigned(code));
  return text;
}

void check_characters(const MY_COLL_RULE& rule, enum_uca_ver version) {
  char32_t last = version == enum_uca_ver::UCA_V400 ? 0xFFFF : 0x10FFFF;
  for (auto& sequence : {rule.target_chars, rule.reset_chars}) {
    char32_t largest = *std::max_element(sequence.begin(), sequence.end());
    if (largest > last) throw TailoringError(named(largest) + " is not a character of this version");
  }
}

/// Takes a tailored sequence or a single character off the front of `rest`.
Elements next_elements(const Tailoring& tailoring, std::u32string_view& rest) {
  // Longest first, so a tailored sequence wins over its own beginning. A single character is the
  // last resort, so `rest` shrinks with each call.
  for (size_t length = rest.size(); length > 1; length--) {
    auto contraction = tailoring.contractions.find(rest.substr(0, length));
    if (contraction == tailoring.contractions.end()) continue;
    rest.remove_prefix(length);
    return contraction->second;
  }
  char32_t code = rest[0];
  rest.remove_prefix(1);
  return tailoring.elements(code);
}

/// Lowers the last weight before the final element: the rule's target comes before the reset on this level.
void step_before(Elements& elements, int level, char32_t reset, bool expands) {
  // Starts at the element before the last, so a lone element throws. With `expands`, the last one
  // also rises by 0x1000, 0x100 or 0x10 for level 0, 1 or 2.
  for (size_t i = elements.count - 1; i-- > 0;) {
    if (!elements[i][level]) continue;
    elements[i][level]--;
    if (expands) elements[elements.count - 1][level] += 0x1000 >> 4 * level;
    return;
  }
  static constexpr const char* names[] = {"primary", "secondary", "tertiary"};
  throw TailoringError(std::string("nothing ") + names[level] + " before " + named(reset));
}

/// What the target of a rule weighs.
Elements target_elements(const Tailoring& tailoring, const MY_COLL_RULE& rule, const MY_COLL_RULE_LIST& list) {
  Elements elements;  // of the reset, in the order as tailored so far
  for (std::u32string_view rest = used(rule.reset_chars); !rest.empty();) {
    for (const Element& element : next_elements(tailoring, rest)) elements.push_back(element);
  }
  int levels = list.version == enum_uca_ver::UCA_V900 ? 3 : 1;
  if (levels == 3) {
    // A tailored letter has an element of its own that tells it from the one it follows.
    const Element first_own = {uint16_t(tailoring.params.last_primary + 1), 0x115, 0x20};
    Element own{};
    // A shift of {1, 0, 0} gives {last_primary + 1, 0, 0}, which the shift below raises by one
    // more. A rule without shifts adds no element.
    for (int level = 0; level < 3; level++) own[level] = rule.level_shift[level] ? first_own[level] : 0;
    elements.count = std::min(elements.count, max_elements);
    if (own != Element{} && elements.count < max_elements) elements.push_back(own);
    // Follows the push, so that a tertiary weight in the letter's own element is marked too.
    if (tailoring.params.case_first) mark_case(tailoring, rule, elements);
  }
  if (elements.count == 0) {
    // Only older versions get here with a shift, when the reset weighs nothing: with three levels,
    // the shift has already added an element.
    if (rule.level_shift[0]) elements.push_back({uint16_t(rule.level_shift[0]), 0, 0});
    return elements;
  }
  for (int level = 0; level < levels; level++) elements[elements.count - 1][level] += rule.level_shift[level];
  if (rule.before >= 1 && rule.before <= levels) {
    step_before(elements, rule.before - 1, rule.reset_chars[0], list.shift_after_expands);
  }
  return elements;
}

/// Moves the sequences to where the scanner finds them: at the character that is looked up first.
void place_sequences(Tailoring& tailoring) {
  MY_UCA_INFO& info = tailoring.info;
  auto special = [&](char32_t code) -> SpecialCharacter& {
    if (info.weights(code).kind() != PackedWeights::Special) {
      // The former weights are saved first, because `set` overwrites them with the place of this
      // entry.
      info.special_characters.push_back({info.weights(code), {}, {}});
      tailoring.set(code, PackedWeights(PackedWeights::Special, uint32_t(info.special_characters.size() - 1)));
    }
    return info.special_characters[info.weights(code).place()];
  };
  auto sequence = [&](Elements elements) {
    if (elements.count == 0) elements.push_back({});
    return PackedWeights(PackedWeights::Sequence, add_string(info, elements));
  };
  for (auto& [characters, elements] : tailoring.contractions) {
    std::string text;
    for (char32_t code : characters) append_utf8(text, code);
    // Characters share bits by remainder: a set bit means that one may continue a sequence, a
    // clear bit that it doesn't.
    for (char32_t code : characters.substr(1)) info.continues.set(code % info.continues.size());
    special(characters[0]).contractions.push_back({text, sequence(elements)});
  }
  for (auto& [characters, elements] : tailoring.contexts) {
    auto [code, before] = characters;
    info.continues.set(code % info.continues.size());
    special(code).contexts.push_back({before, sequence(elements)});
  }
  info.has_contexts = !tailoring.contexts.empty();
  info.has_sequences = info.has_contexts || !tailoring.contractions.empty();
}

const uint16_t* order_of(enum_uca_ver version, const MY_COLL_PARAM& params) {
  using enum enum_uca_ver;
  return version == UCA_V400 ? tables::uca400_order : version == UCA_V520 ? tables::uca520_order : params.order;
}

}  // namespace

// The first write to a page copies it, so the built-in one stays as it is. U+0119 is entry 0x19 of
// page 1. `weight_pages` points into the copies, so `info.own_pages` must not move them as it
// grows.
void Tailoring::set(char32_t code, PackedWeights weights) {
  uint32_t*& page = own_pages[code >> 8];
  if (!page) {
    auto& copy = info.own_pages.emplace_back();
    const uint32_t*& current = info.weight_pages[code >> 8];
    std::copy_n(current, copy.size(), copy.begin());
    current = page = copy.data();
  }
  page[code & 0xFF] = weights.bits();
}

MY_UCA_INFO tailor(std::string_view rules, enum_uca_ver version, const MY_COLL_PARAM& params) {
  MY_COLL_RULE_LIST list = parse_tailoring(rules, version);
  Tailoring tailoring{built_in_weights(order_of(list.version, params)), params};
  if (list.version == enum_uca_ver::UCA_V900) {
    add_canonical_closure(list.rules, params.closes_sequences);
    if (params.normalize) add_mark_decompositions(list.rules);
  }
  for (const MY_COLL_RULE& rule : list.rules) {
    check_characters(rule, list.version);
    Elements elements = target_elements(tailoring, rule, list);
    std::u32string_view target = used(rule.target_chars);
    if (target.size() == 1) {
      tailoring.set(target[0], pack(tailoring.info, elements));
    } else if (rule.has_context) {
      // Turned round: the second character is the one looked up, the first is what must stand
      // before it.
      tailoring.contexts[{target[1], target[0]}] = elements;
    } else {
      tailoring.contractions[std::u32string(target)] = elements;
    }
  }
  // Waits until the rules are done, since `mark_case` knows capitals by weights below 32. 0x08
  // becomes 0x108, 0x02 becomes 0x302, and zero stays zero.
  if (params.case_first) {
    for (uint16_t& weight : tailoring.info.tertiary_weights) weight |= weight ? case_mark(weight) : 0;
  }
  // Comes after all rules, as a later `set` would overwrite a special entry.
  place_sequences(tailoring);
  finish(tailoring.info);
  // A member isn't moved implicitly. In a copy, `weight_pages` would still point to pages that end
  // with `tailoring`.
  return std::move(tailoring.info);
}

}  // namespace collation
