#pragma once

#include <cstddef>
#include <optional>
#include <string>
#include <string_view>

namespace engine {

/// The length of the character that starts a text, 0 if its bytes are no valid UTF-8.
size_t utf8_length(std::string_view text);

/// What keeps a text from being UTF-8, and where.
std::optional<std::string> utf8_error(std::string_view text);

}  // namespace engine
