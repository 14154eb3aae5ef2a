#pragma once
// The operations of the collations that follow the Unicode Collation Algorithm. Those with weights of 9.0.0 have up to
// four levels and count trailing spaces; the older ones have one level and don't.

#include "collation/handlers.hpp"

namespace collation {

int my_strnncollsp_uca_900(const CHARSET_INFO& collation, std::string_view a, std::string_view b);
int my_strnncollsp_any_uca(const CHARSET_INFO& collation, std::string_view a, std::string_view b);

size_t my_strnxfrm_uca_900(const CHARSET_INFO& collation, uint8_t* key, size_t capacity, uint32_t num_codepoints,
                           std::string_view text, uint32_t flags);
size_t my_strnxfrm_any_uca(const CHARSET_INFO& collation, uint8_t* key, size_t capacity, uint32_t num_codepoints,
                           std::string_view text, uint32_t flags);
size_t my_strnxfrmlen_uca_900(const CHARSET_INFO& collation, size_t length);

void append_equality_key_uca_900(const CHARSET_INFO& collation, std::string_view text, std::string& key);
void append_equality_key_any_uca(const CHARSET_INFO& collation, std::string_view text, std::string& key);

}  // namespace collation
