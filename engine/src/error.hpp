#pragma once
// The two kinds of failure. An `Error` happens at run time and travels to the user; a `Fault` is a broken
// invariant of our own. Both are thrown, and caught only at a task's boundary and at an exported function.

#include <cstdint>
#include <exception>
#include <memory>
#include <source_location>
#include <string>
#include <vector>

namespace engine {

/// The return addresses of a thread at one moment. Symbols are looked up only when somebody prints them:
/// every cancelled query raises a few errors that nobody reads.
struct Backtrace {
  std::vector<const void*> frames;  // from the innermost outwards

  static Backtrace capture();
};

class Error : public std::exception {
 public:
  enum class Kind { TaskTimeoutErr, Panic, InternalErr };

  static Error timeout();
  static Error panic(std::string message);
  static Error internal(std::string detail);

  Kind kind() const { return kind_; }
  /// The message of a `Panic` or the detail of an `InternalErr`.
  const std::string& detail() const { return detail_; }
  /// What the user reads.
  const char* what() const noexcept override { return text_.c_str(); }

 private:
  Error(Kind kind, std::string detail);

  Kind kind_;
  std::string detail_, text_;
  std::shared_ptr<const Backtrace> backtrace_;
};

/// Where a fault was raised. The file is the module's path without an ending: "engine/src/scalar/value".
struct Place {
  std::string file;
  uint32_t line = 0, column = 0;

  static Place of(std::source_location where);
};

class Fault : public std::exception {
 public:
  Fault(std::string message, Place place);

  const char* what() const noexcept override { return message_.c_str(); }
  const Place& place() const { return place_; }
  const Backtrace& backtrace() const { return *backtrace_; }

 private:
  std::string message_;
  Place place_;
  std::shared_ptr<const Backtrace> backtrace_;
};

/// Raises a `Fault` that names the caller's place in the source.
[[noreturn]] void fault(std::string message, std::source_location where = std::source_location::current());

}  // namespace engine
