#pragma once
// The wire form: records as JSON text, written and read from one description per type.
//
//   WIRE(Type, members...)              in a record: its members, in order (record.hpp)
//   WIRE_NAMED(Type, "Name", members...)  the same under another name
//   WIRE_BARE(Type, member)             in a record that travels as its one value
//   WIRE_NAMES(Type, "A", "B", ...)     behind an enumeration or variant: its names (names.hpp)
//   Registry<Interface>                 objects behind an interface (registry.hpp)
//
// What a member's C++ type means in the text stands in codec.hpp.

#include "wire/codec.hpp"
#include "wire/names.hpp"
#include "wire/record.hpp"
#include "wire/registry.hpp"

namespace engine::wire {

/// Compact JSON.
template <class T>
std::string write(const T& value) {
  std::string out;
  Codec<T>::write(out, value);
  return out;
}

/// Reads a whole text. Throws an internal `Error` whose detail says what is wrong, at which line and column.
template <class T>
T read(std::string_view text) {
  Reader in(text);
  T value{};
  Codec<T>::read(in, value);
  in.finish();
  return value;
}

/// `Name { member: value, ... }`, for errors and logs.
template <class T>
std::string debug(const T& value) {
  std::string out;
  Codec<T>::debug(out, value);
  return out;
}

}  // namespace engine::wire
