#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace engine {

/// The text that "%C3%A9" and the like stand for. None if a '%' lacks its two hexadecimal digits.
std::optional<std::string> percent_decoded(std::string_view text);

}  // namespace engine
