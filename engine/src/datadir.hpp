#pragma once

#include <string>

namespace engine {

/// Sets where temporary files go. False, and nothing changes, unless the path is UTF-8 and exists.
bool set_engine_datadir(const char* path);

/// "/tmp" unless set.
std::string engine_datadir();

}  // namespace engine
