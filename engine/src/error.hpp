#pragma once
// The two kinds of failure. An `Error` is a failure at run time. A `Fault` also names its place in the source and shows
// a backtrace: it is a broken invariant, or one of a few failures that users and peers know in that form, among them an
// integer division by zero and an executor that can't be reached.
//
// Both are thrown, and end at a task's boundary or at an exported function. Code in between catches them only to carry
// them to another coroutine, to reword them, to tidy up, where another worker reports the cause, or where nobody is
// left to be told, as of an executor that is lost while a heartbeat or an unattended STOP is on its way (session.cpp,
// plan/motion.cpp).

#include <cstdint>
#include <exception>
#include <memory>
#include <optional>
#include <source_location>
#include <string>
#include <vector>

namespace engine {

/// The return addresses of a thread at one moment. Symbols are looked up only when somebody prints them:
/// every cancelled query raises a few errors that nobody reads.
struct Backtrace {
  std::vector<const void*> frames;  // from the innermost outwards

  static Backtrace capture();
  /// Two lines for each frame in our own sources: "0: name" and "at file:line:column".
  std::string text() const;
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
  /// What a fault says about an error: `Panic { message: "..." }`.
  std::string debug_text() const;

 private:
  Error(Kind kind, std::string detail);

  Kind kind_;
  std::string detail_, text_;
  std::shared_ptr<const Backtrace> backtrace_;
};

/// The path of a source without an ending: "engine/src/scalar/value".
std::string source_path(std::source_location where);

struct PanicLocation {
  std::string file = "unknown";  // a source path
  uint32_t line = 0, column = 0;
};

class Fault : public std::exception {
 public:
  Fault(std::string message, PanicLocation place);

  const char* what() const noexcept override { return message_.c_str(); }
  const PanicLocation& place() const { return place_; }
  const Backtrace& backtrace() const { return *backtrace_; }

 private:
  std::string message_;
  PanicLocation place_;
  std::shared_ptr<const Backtrace> backtrace_;
};

/// Raises a `Fault` that names the caller's place in the source.
[[noreturn]] void fault(std::string message, std::source_location where = std::source_location::current());

/// Thrown when the host reports an error of its own while we call it. It passes through the engine like a fault; the
/// exported function then raises the host's error again.
struct JumpContext {};

// What can be said about an exception of any kind, at the boundaries.

/// The message; none for a `JumpContext`.
std::optional<std::string> downcast_err(const std::exception_ptr& caught);
/// Where a fault was raised; "unknown" for everything else.
PanicLocation take_panic_location(const std::exception_ptr& caught);
/// Place, message and backtrace in one text.
std::string decorate_error(const std::exception_ptr& caught);

}  // namespace engine
