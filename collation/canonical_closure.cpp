// A rule for "å" also has to hold for "ǻ", which is "å" with one more accent: composed characters get rules that give
// them the weights of their parts.

#include <algorithm>
#include <array>
#include <bitset>
#include <iterator>
#include <optional>
#include <unordered_set>

#include "collation/tables.hpp"
#include "collation/tailoring.hpp"

namespace collation {
namespace {

/// A character that is composed of up to four others.
struct Composed {
  char32_t code;
  std::array<char32_t, 4> parts;
};

constexpr size_t composed_count = std::size(tables::canonical_decompositions) / 5;

Composed composed(size_t i) {
  const uint32_t* row = tables::canonical_decompositions + 5 * i;
  return {row[0], {row[1], row[2], row[3], row[4]}};
}

/// The parts of a character, itself if it has none. Nothing for one that is only compatible with its parts.
std::optional<std::array<char32_t, 4>> parts_of(char32_t code) {
  if (std::binary_search(std::begin(tables::compatibility_characters), std::end(tables::compatibility_characters),
                         uint32_t(code))) {
    return std::nullopt;
  }
  size_t low = 0, high = composed_count;
  while (low < high) {
    size_t middle = (low + high) / 2;
    (composed(middle).code < code ? low : high) = composed(middle).code < code ? middle + 1 : middle;
  }
  if (low < composed_count && composed(low).code == code) return composed(low).parts;
  return std::array<char32_t, 4>{code};
}

/// Marks of one class keep their order, so that one hides what stands behind it from the letter.
unsigned combining_class(char32_t code) {
  auto& classes = tables::combining_classes;
  auto entry = std::lower_bound(std::begin(classes), std::end(classes), uint32_t(code << 8));
  return entry != std::end(classes) && *entry >> 8 == code ? *entry & 0xFF : 0;
}

/// What `parts` holds besides `base`, or nothing if it isn't composed of that and marks.
std::optional<std::u32string> marks_beyond(const std::array<char32_t, 4>& base, const std::array<char32_t, 4>& parts) {
  std::u32string marks;
  size_t next = 1, i = 1;
  for (; next < 4 && base[next]; i++) {
    if (i == 4 || !parts[i]) return std::nullopt;
    if (parts[i] == base[next]) {
      next++;
    } else if (combining_class(parts[i]) == combining_class(base[next])) {
      return std::nullopt;
    } else {
      marks += parts[i];
    }
  }
  for (; i < 4 && parts[i]; i++) marks += parts[i];
  return marks;
}

std::unordered_set<char32_t> single_targets(const std::vector<MY_COLL_RULE>& rules) {
  std::unordered_set<char32_t> targets;
  for (const MY_COLL_RULE& rule : rules) {
    if (!rule.target_chars[1]) targets.insert(rule.target_chars[0]);
  }
  return targets;
}

}  // namespace

void add_canonical_closure(std::vector<MY_COLL_RULE>& rules, bool closes_sequences) {
  std::unordered_set<char32_t> targets = single_targets(rules);
  auto& by_first = tables::decompositions_by_first;
  for (size_t r = 0, count = rules.size(); r < count; r++) {
    if (rules[r].target_chars[1] && !closes_sequences) continue;
    char32_t code = rules[r].target_chars[0];
    auto base = parts_of(code);
    if (!base) continue;
    auto begins_before = [](uint16_t i, char32_t first) { return composed(i).parts[0] < first; };
    auto i = std::lower_bound(std::begin(by_first), std::end(by_first), (*base)[0], begins_before);
    for (; i != std::end(by_first) && composed(*i).parts[0] == (*base)[0]; i++) {
      auto marks = marks_beyond(*base, composed(*i).parts);
      if (!marks || !targets.insert(composed(*i).code).second) continue;
      MY_COLL_RULE rule;
      rule.reset_chars[0] = code;
      std::copy(marks->begin(), marks->end(), rule.reset_chars.begin() + 1);
      rule.target_chars[0] = composed(*i).code;
      rules.push_back(rule);
    }
  }
}

void add_mark_decompositions(std::vector<MY_COLL_RULE>& rules) {
  std::unordered_set<char32_t> targets = single_targets(rules), tailored;
  for (const MY_COLL_RULE& rule : rules) tailored.insert(rule.target_chars[0]);
  for (size_t i = 0; i < composed_count; i++) {
    Composed character = composed(i);
    auto is_tailored = [&](char32_t part) { return part && tailored.contains(part); };
    if (targets.contains(character.code)) continue;
    if (std::none_of(character.parts.begin() + 1, character.parts.end(), is_tailored)) continue;
    MY_COLL_RULE rule;
    std::copy(character.parts.begin(), character.parts.end(), rule.reset_chars.begin());
    rule.target_chars[0] = character.code;
    rules.push_back(rule);
  }
}

}  // namespace collation
