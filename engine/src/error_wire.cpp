/*
 * Turns a remote executor's JSON error into an `engine::Error`. The structs mirror the peer's
 * format, `wire::read` fills the matching alternative of the variant, and an overload of `local`
 * rebuilds it here. Of an internal error only the detail is carried over; the peer's frames are
 * dropped.
 */
#include "error_wire.hpp"

#include "wire/wire.hpp"

namespace engine {

// The peer's form of an error. Its return addresses mean nothing here: they are read for their form only.
namespace remote {

struct Symbol {
  std::optional<wire::Bytes> name;
  std::optional<uint64_t> addr;
  std::optional<std::string> filename;
  std::optional<uint32_t> lineno, colno;
  WIRE(Symbol, name, addr, filename, lineno, colno)
};

struct Frame {
  uint64_t ip, symbol_address;
  std::optional<uint64_t> module_base_address;
  std::optional<std::vector<Symbol>> symbols;
  WIRE(Frame, ip, symbol_address, module_base_address, symbols)
};

struct Backtrace {
  std::vector<Frame> frames;
  uint64_t actual_start_index;
  WIRE(Backtrace, frames, actual_start_index)
};

struct TaskTimeoutErr {
  WIRE_NAMED(TaskTimeoutErr, "variant Error::TaskTimeoutErr")
};

struct Panic {
  std::string message;
  WIRE_NAMED(Panic, "variant Error::Panic", message)
};

struct InternalErr {
  std::string detail;
  Backtrace backtrace;
  WIRE_NAMED(InternalErr, "variant Error::InternalErr", detail, backtrace)
};

using Error = std::variant<TaskTimeoutErr, Panic, InternalErr>;
WIRE_NAMES(Error, "TaskTimeoutErr", "Panic", "InternalErr")

engine::Error local(const TaskTimeoutErr&) { return engine::Error::timeout(); }
engine::Error local(const Panic& error) { return engine::Error::panic(error.message); }
engine::Error local(const InternalErr& error) { return engine::Error::internal(error.detail); }

}  // namespace remote

// `local` is found through the namespace of its argument, as the name isn't visible from here. A
// new alternative needs an overload there, or this won't compile.
Error read_error(std::string_view json) {
  return std::visit([](const auto& error) { return local(error); }, wire::read<remote::Error>(json));
}

}  // namespace engine
