#pragma once
// Text comparison and sort keys under 89 named collations of UTF-8 text. Everything here may be called from any
// number of threads at once; only the first lookup of a collation takes a lock.
//
// To read on: records.cpp lists the collations. Each belongs to one of the five families of handlers.hpp. Those of
// general.cpp and binary.cpp are a page each. The others follow the Unicode Collation Algorithm:
//
//   weights.hpp         what a character weighs, on up to four levels
//   tailoring.hpp       makes these weights when a collation is first looked up, from generated tables and the rules of
//                       its language (tailorings.hpp, in the notation of tailoring_parser.hpp)
//   weight_scanner.hpp  turns a text into weights
//   uca_comparison.cpp  compares two texts by them, uca_keys.cpp writes them down

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

namespace collation {

struct CollationHandlerTable;
struct MY_COLL_PARAM;
struct MY_UCA_INFO;

enum class PadMode : uint8_t {
  PadSpace,  // trailing spaces don't count
  NoPad,
};

/// One collation. Its address is the handle that the functions below take; it stays valid until the process ends.
struct CHARSET_INFO {
  uint32_t id;
  uint32_t state_flags;
  std::string_view collation_name;
  const CollationHandlerTable* collation_handlers;
  const char* tailoring_rules;  // how letters differ from the standard order; null if they don't
  const MY_COLL_PARAM* collation_params;
  const MY_UCA_INFO* uca_info;  // set by the first lookup
  uint8_t sort_key_multiplier;
  uint8_t compare_levels;
  PadMode pad_mode;
  uint8_t pad_byte;
  uint8_t min_char_bytes;
  uint8_t max_char_bytes;
};

/// Finds a collation by its exact name, or returns null. A NUL byte ends the name. Never allocates for a collation
/// that was found before, and costs a few nanoseconds, so callers may look up for every row.
const CHARSET_INFO* get_collation_by_name(std::string_view name);

/// Negative, zero or positive as `a` sorts before, equal to or after `b`. Only the sign has a meaning.
int my_strnncoll(const CHARSET_INFO* collation, std::string_view a, std::string_view b);

/// Without this flag a key is padded for at most `num_codepoints` characters.
inline constexpr uint32_t pad_to_max_length = 0x80;

/// Writes a sort key of at most `capacity` bytes and returns its length. Keys compare as bytes in the order of the
/// collation. Collations that ignore trailing spaces fill the whole capacity: their keys are comparable only when
/// built with the same capacity, and equal texts may have different keys otherwise. See `append_equality_key`.
size_t my_strnxfrm(const CHARSET_INFO* collation, uint8_t* key, size_t capacity, uint32_t num_codepoints,
                   std::string_view text, uint32_t flags);

/// The capacity that the collation asks for the key of a text of `length` bytes.
size_t my_strnxfrmlen(const CHARSET_INFO* collation, size_t length);

/// Appends bytes that are the same for two texts exactly when `my_strnncoll` finds the texts equal: for hashing,
/// grouping, joining and removing duplicates. Their order means nothing. Allocates only when `key` must grow.
void append_equality_key(const CHARSET_INFO* collation, std::string_view text, std::string& key);

}  // namespace collation
