#pragma once
// Makes the weights of a collation: the default ones, changed by the collation's rules and parameters.

#include <algorithm>
#include <functional>
#include <map>
#include <string>
#include <unordered_map>

#include "collation/tailoring_parser.hpp"
#include "collation/weights.hpp"

namespace collation {

/// What rules can't express.
struct MY_COLL_PARAM {
  const uint16_t* order = tables::uca900_order;  // where scripts and Han characters stand
  uint16_t last_primary = 0x54A3;                // of that order, but for implicit weights
  bool closes_sequences = false;                 // characters composed with a tailored sequence weigh like their parts
  bool normalize = false;                        // characters composed with a tailored mark weigh like their parts
  bool case_first = false;                       // capitals before small letters
};

/// The weights for rules in the notation of tailoring_parser.hpp, over the default ones of `version`.
/// Throws `TailoringError`.
MY_UCA_INFO tailor(std::string_view rules, enum_uca_ver version, const MY_COLL_PARAM& params);

// What follows is for the steps that `tailor` takes.

/// Weights in the making.
struct Tailoring {
  MY_UCA_INFO info;
  const MY_COLL_PARAM& params;
  std::map<std::u32string, Elements, std::greater<>> contractions{};  // of those that begin alike, longer ones first
  std::map<std::pair<char32_t, char32_t>, Elements> contexts{};       // by the character and the one before it
  std::unordered_map<size_t, uint32_t*> own_pages{};                  // the writable ones, by page of Unicode

  Elements elements(char32_t code) const { return elements_of(info, info.weights(code), code); }
  void set(char32_t code, PackedWeights weights);
};

/// The characters of a sequence whose unused places are 0.
template <size_t size>
std::u32string_view used(const std::array<char32_t, size>& places) {
  return {places.data(), size_t(std::find(places.begin(), places.end(), 0) - places.begin())};
}

/// Adds rules for the characters that are composed of a tailored one and marks.
void add_canonical_closure(std::vector<MY_COLL_RULE>& rules, bool closes_sequences);
/// Adds rules for the characters that are composed with a tailored mark.
void add_mark_decompositions(std::vector<MY_COLL_RULE>& rules);

/// Lets the tertiary weights of a rule's target say which letters are capitals, before anything else.
void mark_case(const Tailoring& tailoring, const MY_COLL_RULE& rule, Elements& elements);
/// Likewise for a default tertiary weight: the bits to add.
uint16_t case_mark(uint16_t tertiary);

}  // namespace collation
