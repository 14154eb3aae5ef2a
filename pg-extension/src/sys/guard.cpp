#include "src/sys/guard.hpp"

#include "cshim/execution/report.h"
#include "error.hpp"
#include "host/host.h"

namespace engine {

namespace {

/// Raising jumps over everything that is alive, so the texts must not belong to a function.
struct Failure {
  bool of_host = false;
  std::string text;
  PanicLocation place;
};
Failure& last_failure() {
  static Failure failure;
  return failure;
}

void keep(std::source_location exported) {
  std::exception_ptr caught = std::current_exception();
  std::optional<std::string> text = downcast_err(caught);
  Failure& failure = last_failure();
  failure.of_host = !text;
  failure.text = text.value_or("");
  failure.place = take_panic_location(caught);
  try {
    throw;
  } catch (const Error&) {  // it doesn't know its place
    failure.place = {source_path(exported), exported.line(), exported.column()};
  } catch (...) {
  }
}

}  // namespace

void keep_failure(std::source_location exported) {
  try {
    keep(exported);
  } catch (const std::bad_alloc&) {
    last_failure() = {false, "out of memory", {}};  // short enough to need none
  }
}

void raise_failure() {
  const Failure& failure = last_failure();
  if (failure.of_host) pg_re_throw();
  pgx_ereport(ERROR, ERRCODE_INTERNAL_ERROR, failure.text.c_str(), failure.place.file.c_str(),
              static_cast<int>(failure.place.line), static_cast<int>(failure.place.column));
  __builtin_unreachable();
}

}  // namespace engine
