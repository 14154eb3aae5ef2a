#pragma once
// Where the binary column stream goes to and comes from: files, growing byte vectors, received bytes.

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

namespace engine {

class ByteSink {
 public:
  virtual ~ByteSink() = default;
  virtual void write(const void* bytes, size_t count) = 0;
};

class ByteSource {
 public:
  virtual ~ByteSource() = default;
  /// Reads exactly `count` bytes, or none and returns false if fewer are left.
  virtual bool read(void* bytes, size_t count) = 0;
  /// How many bytes are left, if that is known at no cost: counts that ask for more are refused before memory is
  /// taken for them.
  virtual std::optional<size_t> left() const { return std::nullopt; }
};

}  // namespace engine
