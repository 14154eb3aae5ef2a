#pragma once
// Where the binary column stream goes to and comes from: memory here, files in spill_file.hpp.
//
// All numbers are little-endian, nothing is aligned:
//   block       u64 number of columns, columns
//   column      u8 type + 1, and then
//     BOOL              validity, bits
//     fixed width       validity, u64 number of rows, values
//     DECIMAL, BINARY   u64 number of offsets, i32 offsets, u64 number of bytes, bytes, validity
//   bits        u64 number of bits, bytes; an absent validity has 0 bits

#include <cstddef>
#include <cstdint>
#include <span>

#include "column/buffer.hpp"

namespace engine {

class ByteSink {
 public:
  virtual ~ByteSink() = default;
  virtual void write(const void* bytes, size_t count) = 0;
  /// The same for bytes that stay for as long as their holder is kept, so that they need not be taken at once.
  virtual void write_shared(const SharedBuffer& /*holder*/, const void* bytes, size_t count) { write(bytes, count); }
};

class ByteSource {
 public:
  virtual ~ByteSource() = default;
  /// Reads exactly `count` bytes. Returns false if fewer are left; then nothing may be read any more.
  virtual bool read(void* bytes, size_t count) = 0;
  /// How many bytes are left. The stream may come from another process: no memory is taken for more than that.
  virtual size_t left() const = 0;
};

/// Appends to a buffer.
class MemorySink final : public ByteSink {
 public:
  explicit MemorySink(Buffer& buffer) : buffer_(buffer) {}
  void write(const void* bytes, size_t count) override { buffer_.append(bytes, count); }

 private:
  Buffer& buffer_;
};

/// Reads bytes that somebody else holds.
class MemorySource final : public ByteSource {
 public:
  explicit MemorySource(std::span<const uint8_t> bytes) : rest_(bytes) {}
  bool read(void* bytes, size_t count) override;
  size_t left() const override { return rest_.size(); }

  /// What has not been read yet.
  std::span<const uint8_t> rest() const { return rest_; }

 private:
  std::span<const uint8_t> rest_;
};

}  // namespace engine
