// The form in which remote executors send their output:
//   u8 tag
//     0  a block: u64 its number, and the block in the binary column stream
//     1  an error: u64 length, big-endian, and the error as JSON
//     2  a fault: u64 length, big-endian, and its text

#include "column/column_io.hpp"
#include "error_wire.hpp"
#include "task.hpp"
#include "utf8.hpp"

namespace engine {

namespace {

void read(ByteSource& in, void* bytes, size_t count) {
  if (!in.read(bytes, count)) throw Error::internal("failed to fill whole buffer");
}

std::string read_text(ByteSource& in) {
  uint64_t length;
  read(in, &length, sizeof length);
  length = __builtin_bswap64(length);
  if (length > in.left()) throw Error::internal("failed to fill whole buffer");
  std::string text(length, '\0');
  read(in, text.data(), length);
  return text;
}

}  // namespace

TaskOutput TaskOutput::generic_read(ByteSource& in) {
  uint8_t tag;
  read(in, &tag, 1);
  if (tag == 0) {
    uint64_t number;
    read(in, &number, sizeof number);
    auto block = DataBlock::from_reader(in);
    if (!block) throw Error::internal("failed to fill whole buffer");
    return DATABLOCK(number, std::move(*block));
  }
  if (tag == 1) return ERR(read_error(read_text(in)));
  if (tag != 2) fault("internal error: entered unreachable code");
  std::string text = read_text(in);
  if (auto error = utf8_error(text)) throw Error::internal(*error);
  return PANIC(std::move(text));
}

}  // namespace engine
