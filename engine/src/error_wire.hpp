#pragma once

#include <string_view>

#include "error.hpp"

namespace engine {

/// The error that a remote executor reports as JSON: `{"Panic":{"message":"..."}}`.
Error read_error(std::string_view json);

}  // namespace engine
