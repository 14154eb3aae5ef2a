#pragma once
// The messages of foreign_executor.proto, in the encoding of Protocol Buffers.

#include <cstdint>
#include <optional>
#include <string>

#include "column/buffer.hpp"

namespace engine {

/// A message, field by field. They go by ascending number.
class Message {
 public:
  Message& number(uint32_t field, uint64_t value);
  Message& bytes(uint32_t field, std::string_view value);
  const std::string& encoded() const { return encoded_; }

 private:
  void varint(uint64_t value);

  std::string encoded_;
};

/// The reply to every call.
class ForeignResponse {
 public:
  static constexpr int32_t FAILED = 1;  // the body is a TaskOutput that says why; every other kind is a success

  /// None if the bytes are no reply.
  static std::optional<ForeignResponse> decode(Buffer bytes);

  int32_t kind = 0;
  std::string_view body() const { return {bytes_.as<char>() + begin_, size_}; }

 private:
  Buffer bytes_;  // as received: a body can be large
  size_t begin_ = 0, size_ = 0;
};

}  // namespace engine
