#pragma once
// The language in which collations say how they differ from the default order of Unicode:
//
//   & N < ñ <<< Ñ      puts ñ behind N as a letter of its own, and Ñ behind ñ as its capital
//   & a << á = ä       "<" to "<<<<" differ in the letter, accent, case or kana; "=" is equal
//   &[before 1] b < á  puts á just before b; no blank may stand before the "["
//   & C < ch           a sequence that counts as one letter
//   & cs <<< ccs/cs    ccs weighs like cs followed by cs
//   & あ = か|ー       ー weighs like あ when it follows か

#include <array>
#include <cstdint>
#include <stdexcept>
#include <string_view>
#include <vector>

namespace collation {

/// Versions of Unicode whose default order we have.
enum class enum_uca_ver : uint8_t { UCA_V400, UCA_V520, UCA_V900 };

/// Puts one character or sequence behind another. Unused places of the two sequences are 0.
struct MY_COLL_RULE {
  using Sequence = std::array<char32_t, 6>;

  Sequence reset_chars{};
  Sequence target_chars{};           // with a context: the character before, then the character that is placed
  std::array<int, 4> level_shift{};  // how many steps behind the reset on each level
  int before = 0;                    // 1 to 4: place it before the reset on this level
  bool has_context = false;
};

struct MY_COLL_RULE_LIST {
  enum_uca_ver version;
  bool shift_after_expands = false;
  std::vector<MY_COLL_RULE> rules{};
};

struct TailoringError : std::runtime_error {
  using runtime_error::runtime_error;
};

/// `version` holds unless the text names another one. Throws `TailoringError`.
MY_COLL_RULE_LIST parse_tailoring(std::string_view text, enum_uca_ver version);

}  // namespace collation
