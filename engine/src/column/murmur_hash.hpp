#pragma once
// The hash of all keys: groups, joins, shuffles.

#include "column/short_bytes.hpp"

namespace engine {

/// MurmurHash64A, as published. The seed is the hash of the keys before, or any number. Inline, so that for a value
/// of fixed width only a few instructions are left.
inline uint64_t murmur_hash(std::string_view bytes, uint64_t seed) {
  constexpr uint64_t m = 0xc6a4a7935bd1e995;
  constexpr int r = 47;
  const char* from = bytes.data();
  size_t left = bytes.size();
  uint64_t hash = seed ^ left * m;
  for (; left >= 8; from += 8, left -= 8) {
    uint64_t word = load_word<uint64_t>(from) * m;
    word ^= word >> r;
    hash = (hash ^ word * m) * m;
  }
  if (left > 0) hash = (hash ^ last_bytes(bytes, left)) * m;
  hash = (hash ^ hash >> r) * m;
  return hash ^ hash >> r;
}

}  // namespace engine
