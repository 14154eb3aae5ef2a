#include "plan/prune/hasher.hpp"

#include <bit>

#include "error.hpp"

namespace engine {

/// The published hash lookup3 of one word, seeded as the host seeds it for partitions.
static uint64_t lookup3(uint32_t word) {
  constexpr uint64_t seed = 0x7A5B22367996DCFD;
  constexpr uint32_t start = 0x9E3779B9 + sizeof word + 3923095;
  uint32_t a = start + uint32_t(seed >> 32), b = start + uint32_t(seed), c = start;

  auto mix = [](uint32_t& x, uint32_t y, uint32_t& z, int bits) {
    x = (x - z) ^ std::rotl(z, bits);
    z += y;
  };
  mix(a, b, c, 4), mix(b, c, a, 6), mix(c, a, b, 8);
  mix(a, b, c, 16), mix(b, c, a, 19), mix(c, a, b, 4);

  a += word;
  auto finish = [](uint32_t& x, uint32_t y, int bits) { x = (x ^ y) - std::rotl(y, bits); };
  finish(c, b, 14), finish(a, c, 11), finish(b, a, 25), finish(c, b, 16);
  finish(a, c, 4), finish(b, a, 14), finish(c, b, 24);
  return uint64_t(b) << 32 | c;
}

uint64_t IntegerPartitionKeyHasher::hash(const Value& value) const {
  std::optional<int64_t> number = as_integer(value);
  if (!number) fault("a partition key that is no integer: " + debug_text(value));
  // The high half of a number that fits in the low one changes nothing.
  uint32_t high = uint32_t(*number >> 32);
  return lookup3(uint32_t(*number) ^ (*number < 0 ? ~high : high));
}

void PartitionKeyHasher::wire_register(wire::Registry<PartitionKeyHasher>& types) {
  types.add<IntegerPartitionKeyHasher>();
}

}  // namespace engine
