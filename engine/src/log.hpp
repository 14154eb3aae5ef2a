#pragma once
// The log. A record has a level, a target (its source's path, with the exceptions in log.cpp) and a place in the
// source.
//
//   log_line(Level::Info, "resize hashtable to ", slots);
//
// ENGINE_LOG says what is written: "info", or "error,engine::task=debug". Without it, only errors are.
// ENGINE_LOG_STYLE is "always" or "never" for colours, which are otherwise for terminals only.

#include <concepts>
#include <new>
#include <source_location>
#include <string>
#include <string_view>

#include "error.hpp"

namespace engine {

enum class Level { Off, Error, Info, Debug };

struct LogPlace {
  Level level;
  uint32_t line;
  std::source_location where;

  LogPlace(Level level, std::source_location where = std::source_location::current())
      : level(level), line(where.line()), where(where) {}
  /// For a record that is known by its line and must keep it when the code moves.
  LogPlace(Level level, uint32_t line, std::source_location where = std::source_location::current())
      : level(level), line(line), where(where) {}
};

/// Whether anything at all is written.
bool log_enabled();
bool log_enabled(const LogPlace& place);
void write_log(const LogPlace& place, const std::string& text);

/// Writes its parts one behind the other: texts, numbers, what was caught, and functions that make a text. They are
/// called only if the record is wanted. A record for which there is no memory is lost; that is no failure, as
/// destructors and handlers of failures write records too.
template <class... Parts>
void log_line(const LogPlace& place, const Parts&... parts) {
  try {
    if (!log_enabled(place)) return;
    std::string text;
    auto append = [&]<class Part>(const Part& part) {
      if constexpr (std::invocable<Part>) {
        text += part();
      } else if constexpr (std::is_arithmetic_v<Part>) {
        text += std::to_string(part);
      } else if constexpr (std::is_same_v<Part, std::exception_ptr>) {
        text += decorate_error(part);
      } else {
        text += std::string_view(part);
      }
    };
    (append(parts), ...);
    write_log(place, text);
  } catch (const std::bad_alloc&) {
  }
}

/// JSON with the user names and passwords cut out of the URLs in its strings.
std::string without_credentials(std::string text);

}  // namespace engine
