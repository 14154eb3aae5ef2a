#include "error.hpp"

#include <execinfo.h>

namespace engine {

Backtrace Backtrace::capture() {
  void* frames[64];
  int count = ::backtrace(frames, 64);
  return {{frames, frames + count}};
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

Place Place::of(std::source_location where) {
  std::string file = where.file_name();
  return {file.substr(0, file.rfind('.')), where.line(), where.column()};
}

Fault::Fault(std::string message, Place place)
    : message_(std::move(message)),
      place_(std::move(place)),
      backtrace_(std::make_shared<Backtrace>(Backtrace::capture())) {}

void fault(std::string message, std::source_location where) { throw Fault(std::move(message), Place::of(where)); }

}  // namespace engine
