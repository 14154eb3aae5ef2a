/*
 * Writes messages field by field into one string and reads a reply in a single pass over its
 * fields. Each field starts with a varint that holds its number and, in the three lowest bits, its
 * wire type. Fields other than 1 and 3 are stepped over, whatever they mean.
 */
#include "foreign_executor/messages.hpp"

namespace engine {

/// How the value of a field is laid out. It stands in the three lowest bits before the value.
enum WireType { VARINT = 0, FIXED64 = 1, LENGTH_DELIMITED = 2, FIXED32 = 5 };

void Message::varint(uint64_t value) {
  // Seven bits a byte, the lowest first; a set high bit says that more follow. 300 becomes AC 02.
  for (; value >= 0x80; value >>= 7) encoded_ += char(value | 0x80);
  encoded_ += char(value);
}

Message& Message::number(uint32_t field, uint64_t value) {
  if (value == 0) return *this;  // what is absent is zero
  varint(field << 3 | VARINT);
  varint(value);
  return *this;
}

Message& Message::bytes(uint32_t field, std::string_view value) {
  if (value.empty()) return *this;
  // Field 3 gives the tag 3 << 3 | 2, the byte 1A.
  varint(field << 3 | LENGTH_DELIMITED);
  varint(value.size());
  encoded_ += value;
  return *this;
}

static std::optional<uint64_t> read_varint(std::string_view& bytes) {
  uint64_t value = 0;
  // Ten bytes at most, as the shift ends at 63. A varint that is cut off gives none.
  for (int shift = 0; shift < 64 && !bytes.empty(); shift += 7) {
    auto byte = uint8_t(bytes.front());
    bytes.remove_prefix(1);
    value |= uint64_t(byte & 0x7f) << shift;
    if (byte < 0x80) return value;
  }
  return std::nullopt;
}

std::optional<ForeignResponse> ForeignResponse::decode(Buffer bytes) {
  ForeignResponse reply;
  std::string_view rest(bytes.as<char>(), bytes.size());
  while (!rest.empty()) {
    std::optional<uint64_t> tag = read_varint(rest);
    if (!tag) return std::nullopt;
    uint64_t field = *tag >> 3, type = *tag & 7, size = type == FIXED64 ? 8 : type == FIXED32 ? 4 : 0;
    if (field == 0 || (field == 1 && type != VARINT) || (field == 3 && type != LENGTH_DELIMITED)) return std::nullopt;
    if (type == VARINT || type == LENGTH_DELIMITED) {
      std::optional<uint64_t> value = read_varint(rest);
      if (!value) return std::nullopt;
      if (field == 1) reply.kind = int32_t(*value);
      if (type == LENGTH_DELIMITED) size = *value;
    } else if (size == 0) {
      return std::nullopt;
    }
    // Checked before the prefix is removed, since a length from the wire may reach beyond the end.
    if (size > rest.size()) return std::nullopt;
    if (field == 3) {
      // An offset, not a pointer, so it holds after the buffer has moved. If the field comes
      // twice, the last one counts.
      reply.begin_ = bytes.size() - rest.size();
      reply.size_ = size;
    }
    rest.remove_prefix(size);
  }
  reply.bytes_ = std::move(bytes);
  return reply;
}

}  // namespace engine
