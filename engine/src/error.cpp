#include "error.hpp"

#include <backtrace.h>
#include <cxxabi.h>
#include <execinfo.h>

#include <mutex>
#include <string_view>

#include "wire/text.hpp"

namespace engine {

Backtrace Backtrace::capture() {
  void* frames[64];
  int count = ::backtrace(frames, 64);
  return {std::vector<const void*>(frames, frames + count)};
}

namespace {

struct Frame {
  std::string name, file;
  int line = 0;
};

std::string demangled(const char* name) {
  if (!name) return "???";
  int status;
  char* text = abi::__cxa_demangle(name, nullptr, nullptr, &status);
  std::string result = text ? text : name;
  free(text);
  return result;
}

/// The source line that an address belongs to; the innermost one where functions were inlined.
Frame resolve(const void* address) {
  // The library reads its tables when they are first asked for, and shares them in ways the thread sanitizer can't see.
  static std::mutex mutex;
  std::lock_guard lock(mutex);
  static backtrace_state* symbols = nullptr;
  if (!symbols)
    symbols = backtrace_create_state(
        nullptr, /*threaded=*/1, [](void*, const char*, int) {}, nullptr);
  Frame frame;
  if (!symbols) return frame;  // no memory; the next call tries again
  backtrace_pcinfo(
      symbols, uintptr_t(address) - 1,  // a return address may already belong to the next line
      [](void* result, uintptr_t, const char* file, int line, const char* function) {
        if (file) *static_cast<Frame*>(result) = {demangled(function), file, line};
        return 1;
      },
      [](void*, const char*, int) {}, &frame);
  return frame;
}

/// Our own sources are compiled under paths from the root of the tree. This one only raises what others report.
bool is_ours(std::string_view file) { return file.starts_with("engine/") && file != "engine/src/error.cpp"; }

}  // namespace

std::string Backtrace::text() const {
  std::string text;
  int number = 0;
  for (const void* address : frames) {
    Frame frame = resolve(address);
    if (!is_ours(frame.file)) continue;
    text += std::to_string(number++) + ": " + frame.name + "\n\t at " + frame.file + ":" + std::to_string(frame.line) +
            ":0\n";
  }
  return text;
}

Error::Error(Kind kind, std::string detail) : kind_(kind), detail_(std::move(detail)) {
  switch (kind_) {
    case Kind::TaskTimeoutErr:
      text_ = "Task timeout";
      break;
    case Kind::Panic:
      text_ = "Panic message :" + detail_;
      break;
    case Kind::InternalErr:
      text_ = "Internal error " + detail_ + " ";
      backtrace_ = std::make_shared<Backtrace>(Backtrace::capture());
      break;
  }
}

Error Error::timeout() { return {Kind::TaskTimeoutErr, {}}; }
Error Error::panic(std::string message) { return {Kind::Panic, std::move(message)}; }
Error Error::internal(std::string detail) { return {Kind::InternalErr, std::move(detail)}; }

std::string Error::debug_text() const {
  if (kind_ == Kind::TaskTimeoutErr) return "TaskTimeoutErr";
  std::string text = kind_ == Kind::Panic ? "Panic { message: " : "InternalErr { detail: ";
  wire::debug_string(text, detail_);
  if (backtrace_) text += ", backtrace: BacktraceWrapper(" + backtrace_->text() + ")";
  return text + " }";
}

std::string source_path(std::source_location where) {
  std::string_view file = where.file_name();
  return std::string(file.substr(0, file.rfind('.')));
}

Fault::Fault(std::string message, PanicLocation place)
    : message_(std::move(message)),
      place_(std::move(place)),
      backtrace_(std::make_shared<Backtrace>(Backtrace::capture())) {}

void fault(std::string message, std::source_location where) {
  throw Fault(std::move(message), {source_path(where), where.line(), where.column()});
}

std::optional<std::string> downcast_err(const std::exception_ptr& caught) {
  try {
    std::rethrow_exception(caught);
  } catch (const JumpContext&) {
    return std::nullopt;
  } catch (const std::exception& e) {
    return e.what();
  } catch (...) {
    return "an unknown object was thrown";
  }
}

namespace {

/// The fault itself, if the exception is one.
const Fault* as_fault(const std::exception_ptr& caught) {
  try {
    std::rethrow_exception(caught);
  } catch (const Fault& fault) {
    return &fault;  // lives as long as `caught`
  } catch (...) {
    return nullptr;
  }
}

}  // namespace

PanicLocation take_panic_location(const std::exception_ptr& caught) {
  const Fault* fault = as_fault(caught);
  return fault ? fault->place() : PanicLocation();
}

std::string decorate_error(const std::exception_ptr& caught) {
  auto message = downcast_err(caught);
  if (!message) return "pg function report unknown error";
  const Fault* fault = as_fault(caught);
  PanicLocation place = take_panic_location(caught);
  return "# " + place.file + ":" + std::to_string(place.line) + ":" + std::to_string(place.column) + " \n" + *message +
         ", backtrace: \n" + (fault ? "Some(" + fault->backtrace().text() + ")" : "None");
}

}  // namespace engine
