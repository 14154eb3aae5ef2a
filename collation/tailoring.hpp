#pragma once
// Makes the weights of a collation: the default ones, changed by the collation's rules and parameters.

#include <map>
#include <string>
#include <unordered_map>

#include "collation/tailoring_parser.hpp"
#include "collation/weights.hpp"

namespace collation {

/// What rules can't express.
struct MY_COLL_PARAM {
  const uint16_t* order = tables::uca900_order;  // where scripts and Han characters stand
  bool reorder = false;                          // it isn't the default one
  uint16_t last_primary = 0x54A3;                // of that order, but for implicit weights
  bool closes_sequences = false;                 // characters composed with a tailored sequence weigh like their parts
  bool normalize = false;                        // characters composed with a tailored mark weigh like their parts
  bool case_first = false;                       // capitals before small letters
};

/// The weights for rules in the notation of tailoring_parser.hpp, over the default ones of `version`.
/// Throws `TailoringError`.
MY_UCA_INFO tailor(std::string_view rules, enum_uca_ver version, const MY_COLL_PARAM& params);

/// Weights in the making.
struct Tailoring {
  MY_UCA_INFO info;
  std::map<std::u32string, Elements> contractions{};
  std::map<std::pair<char32_t, char32_t>, Elements> contexts{};  // by the character and the one before it
  std::unordered_map<size_t, uint32_t*> own_pages{};             // the writable ones, by page of Unicode

  Elements elements(char32_t code) const { return elements_of(info, info.weights(code), code); }
  void set(char32_t code, PackedWeights weights);
};

// The steps that need more than the rules as they stand:

/// Adds rules for the characters that are composed of a tailored one and marks.
void add_canonical_closure(std::vector<MY_COLL_RULE>& rules, bool closes_sequences);
/// Adds rules for the characters that are composed with a tailored mark.
void add_mark_decompositions(std::vector<MY_COLL_RULE>& rules);

/// Lets tertiary weights say which letters are capitals, which comes before all other differences of that level.
uint16_t case_mark(uint16_t tertiary);
void mark_case(const MY_COLL_RULE& rule, const MY_UCA_INFO& defaults, uint16_t extra_primary, Elements& elements);

}  // namespace collation
