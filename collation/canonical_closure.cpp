// A rule for "å" also has to hold for "ǻ", which is "å" with one more accent: composed characters get rules that give
// them the weights of their parts.

#include <algorithm>
#include <iterator>
#include <optional>
#include <unordered_set>

#include "collation/tables.hpp"
#include "collation/tailoring.hpp"

namespace collation {
namespace {

using tables::CombiningMark;
using tables::Decomposition;

/// The parts of a character, itself if it has none.
std::u32string parts_of(char32_t code) {
  auto* entry = std::ranges::lower_bound(tables::decompositions, code, {}, &Decomposition::code);
  if (entry == std::end(tables::decompositions) || entry->code != code) return {code};
  return std::u32string(used(entry->parts));
}

/// Marks of one class keep their order, so that one hides what stands behind it from the letter.
uint32_t combining_class(char32_t code) {
  auto* entry = std::ranges::lower_bound(tables::combining_marks, code, {}, &CombiningMark::code);
  return entry != std::end(tables::combining_marks) && entry->code == code ? entry->combining_class : 0;
}

/// The marks that `parts` has and `base` doesn't. Nothing if some of the base are missing or hidden.
std::optional<std::u32string> further_marks(std::u32string_view base, std::u32string_view parts) {
  std::u32string marks;
  std::u32string_view missing = base.substr(1);
  for (char32_t part : parts.substr(1)) {
    if (!missing.empty() && part == missing[0]) {
      missing.remove_prefix(1);
    } else if (!missing.empty() && combining_class(part) == combining_class(missing[0])) {
      return std::nullopt;
    } else {
      marks += part;
    }
  }
  return missing.empty() ? std::optional(marks) : std::nullopt;
}

/// The characters that rules place by themselves.
std::unordered_set<char32_t> single_targets(const std::vector<MY_COLL_RULE>& rules) {
  std::unordered_set<char32_t> targets;
  for (const MY_COLL_RULE& rule : rules) {
    if (!rule.target_chars[1]) targets.insert(rule.target_chars[0]);
  }
  return targets;
}

void add_rule(std::vector<MY_COLL_RULE>& rules, std::u32string_view parts, char32_t composed) {
  MY_COLL_RULE rule;
  std::copy(parts.begin(), parts.end(), rule.reset_chars.begin());
  rule.target_chars[0] = composed;
  rules.push_back(rule);
}

}  // namespace

void add_canonical_closure(std::vector<MY_COLL_RULE>& rules, bool closes_sequences) {
  std::unordered_set<char32_t> targets = single_targets(rules);
  for (size_t r = 0, count = rules.size(); r < count; r++) {
    if (rules[r].target_chars[1] && !closes_sequences) continue;
    char32_t code = rules[r].target_chars[0];
    std::u32string base = parts_of(code);
    for (const Decomposition& composed : tables::decompositions) {
      if (composed.parts[0] != base[0]) continue;
      auto marks = further_marks(base, used(composed.parts));
      if (marks && targets.insert(composed.code).second) add_rule(rules, code + *marks, composed.code);
    }
  }
}

void add_mark_decompositions(std::vector<MY_COLL_RULE>& rules) {
  std::unordered_set<char32_t> targets = single_targets(rules), tailored;
  for (const MY_COLL_RULE& rule : rules) tailored.insert(rule.target_chars[0]);
  auto is_tailored = [&](char32_t part) { return tailored.contains(part); };
  for (const Decomposition& composed : tables::decompositions) {
    std::u32string_view parts = used(composed.parts);
    if (!targets.contains(composed.code) && std::ranges::any_of(parts.substr(1), is_tailored)) {
      add_rule(rules, parts, composed.code);
    }
  }
}

}  // namespace collation
