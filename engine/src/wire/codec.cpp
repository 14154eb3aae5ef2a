/*
 * Keeps the codecs' non-template helpers, which turn an unusable map key or a pair that is too
 * short into a failure on the reader, and stop any attempt to write a runtime-only member.
 */
#include "wire/codec.hpp"

#include <charconv>

#include "error.hpp"

namespace engine::wire {

void refuse_to_write() { throw Error::internal("This is a dummy serializer"); }

uint64_t key_number(Reader& in, std::string_view key, int bits) {
  uint64_t number = 0;
  auto [stop, error] = std::from_chars(key.begin(), key.end(), number);
  // Parsing stops at the first non-digit, so "12a" leaves `stop` before the end. At 64 bits the
  // shift would be undefined, and from_chars has already caught overflow.
  if (error != std::errc{} || stop != key.end() || (bits < 64 && number >> bits != 0)) {
    in.fail("invalid type: string \"" + std::string(key) + "\", expected u" + std::to_string(bits));
  }
  return number;
}

void next_of_pair(Reader& in, Elements& elements) {
  if (elements.next()) return;
  in.fail("invalid length " + std::to_string(elements.count()) + ", expected a tuple of size 2");
}

}  // namespace engine::wire
