#include "collation/tailoring.hpp"

#include <algorithm>
#include <memory>
#include <unordered_map>

#include "collation/utf8.hpp"

namespace collation {
namespace {

constexpr size_t max_elements = 8;

std::u32string_view used(const MY_COLL_RULE::Sequence& sequence) {
  return {sequence.data(), size_t(std::find(sequence.begin(), sequence.end(), 0) - sequence.begin())};
}

std::string named(char32_t code) {
  char text[16];
  snprintf(text, sizeof text, "U+%04X", unsigned(code));
  return text;
}

/// What the reset of a rule weighs, in the order as tailored so far.
Elements reset_elements(const Tailoring& tailoring, const MY_COLL_RULE& rule) {
  Elements elements;
  for (std::u32string_view rest = used(rule.reset_chars); !rest.empty();) {
    Elements next;
    size_t length = tailoring.contractions.empty() ? 1 : rest.size();
    for (; length > 1; length--) {
      auto contraction = tailoring.contractions.find(std::u32string(rest.substr(0, length)));
      if (contraction == tailoring.contractions.end()) continue;
      next = contraction->second;
      break;
    }
    if (length == 1) next = tailoring.elements(rest[0]);
    for (const Element& element : next) elements.push_back(element);
    rest.remove_prefix(length);
  }
  return elements;
}

/// Lowers the last weight before the final element: the rule's target comes before the reset on this level.
void step_before(Elements& elements, int level, const char* name, char32_t reset, bool expands) {
  for (size_t i = elements.count - 1; i-- > 0;) {
    if (!elements[i][level]) continue;
    elements[i][level]--;
    if (expands) elements[elements.count - 1][level] += 0x1000 >> 4 * level;
    return;
  }
  throw TailoringError(std::string("nothing ") + name + " before " + named(reset));
}

Elements target_elements(const Tailoring& tailoring, const MY_COLL_RULE& rule, const MY_COLL_RULE_LIST& list,
                         const MY_COLL_PARAM& params, const MY_UCA_INFO* defaults) {
  // Tailored letters have an element of their own that tells them from the one they follow.
  const Element extra = {uint16_t(params.last_primary + 1), 0x115, 0x20};
  Elements elements = reset_elements(tailoring, rule);
  bool has_levels = list.version == enum_uca_ver::UCA_V900;
  if (has_levels) {
    elements.count = std::min(elements.count, max_elements);
    bool shifted = rule.level_shift[0] || rule.level_shift[1] || rule.level_shift[2];
    if (shifted && elements.count < max_elements) {
      Element last{};
      for (int level = 0; level < 3; level++) last[level] = rule.level_shift[level] ? extra[level] : 0;
      elements.push_back(last);
    }
    if (defaults) mark_case(rule, *defaults, extra[0], elements);
  }
  if (elements.count == 0) {
    if (rule.level_shift[0]) elements.push_back({uint16_t(rule.level_shift[0]), 0, 0});
    return elements;
  }
  for (int level = 0; level < (has_levels ? 3 : 1); level++) {
    elements[elements.count - 1][level] += rule.level_shift[level];
  }
  static constexpr const char* names[] = {"primary", "secondary", "tertiary"};
  if (rule.before >= 1 && rule.before <= (has_levels ? 3 : 1)) {
    step_before(elements, rule.before - 1, names[rule.before - 1], rule.reset_chars[0], list.shift_after_expands);
  }
  return elements;
}

/// Moves the sequences to where the scanner finds them: at the character that is looked up first.
void place_sequences(Tailoring& tailoring) {
  MY_UCA_INFO& info = tailoring.info;
  std::unordered_map<char32_t, size_t> numbers;
  auto special = [&](char32_t code) -> SpecialCharacter& {
    auto [entry, is_new] = numbers.try_emplace(code, info.special_characters.size());
    if (is_new) {
      info.special_characters.push_back({info.weights(code), {}, {}});
      tailoring.set(code, PackedWeights::at(PackedWeights::Special, uint32_t(entry->second)));
    }
    return info.special_characters[entry->second];
  };
  auto string = [&](Elements elements) {
    if (elements.count == 0) elements.push_back({});
    return add_string(info, elements);
  };
  for (auto& [sequence, elements] : tailoring.contractions) {
    std::string text;
    for (char32_t code : sequence) append_utf8(text, code);
    for (char32_t code : sequence.substr(1)) info.continues.set(code % info.continues.size());
    special(sequence[0]).contractions.push_back({text, string(elements)});
  }
  info.has_contexts = !tailoring.contexts.empty();
  info.has_sequences = info.has_contexts || !tailoring.contractions.empty();
  for (auto& [characters, elements] : tailoring.contexts) {
    info.continues.set(characters.first % info.continues.size());
    special(characters.first).contexts.push_back({characters.second, string(elements)});
  }
  for (SpecialCharacter& character : info.special_characters) {
    std::stable_sort(character.contractions.begin(), character.contractions.end(),
                     [](auto& a, auto& b) { return a.text.size() > b.text.size(); });
  }
}

const uint16_t* order_of(enum_uca_ver version, const MY_COLL_PARAM& params) {
  using enum enum_uca_ver;
  return version == UCA_V400 ? tables::uca400_order : version == UCA_V520 ? tables::uca520_order : params.order;
}

}  // namespace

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
  Tailoring tailoring{built_in_weights(order_of(list.version, params))};
  if (list.version == enum_uca_ver::UCA_V900) {
    add_canonical_closure(list.rules, params.closes_sequences);
    if (params.normalize) add_mark_decompositions(list.rules);
  }
  std::unique_ptr<MY_UCA_INFO> defaults;
  if (params.case_first) defaults = std::make_unique<MY_UCA_INFO>(tailoring.info);

  char32_t last_code = list.version == enum_uca_ver::UCA_V400 ? 0xFFFF : 0x10FFFF;
  for (const MY_COLL_RULE& rule : list.rules) {
    for (auto& sequence : {rule.target_chars, rule.reset_chars}) {
      char32_t largest = *std::max_element(sequence.begin(), sequence.end());
      if (largest > last_code) throw TailoringError(named(largest) + " is not a character of this version");
    }
    Elements elements = target_elements(tailoring, rule, list, params, defaults.get());
    std::u32string_view target = used(rule.target_chars);
    if (target.size() == 1) {
      tailoring.set(target[0], pack(tailoring.info, elements));
    } else if (rule.has_context) {
      tailoring.contexts[{target[1], target[0]}] = elements;
    } else {
      tailoring.contractions[std::u32string(target)] = elements;
    }
  }

  if (params.case_first) {
    for (uint16_t& weight : tailoring.info.tertiary_weights) weight |= weight ? case_mark(weight) : 0;
  }
  place_sequences(tailoring);
  finish(tailoring.info);
  return std::move(tailoring.info);
}

}  // namespace collation
