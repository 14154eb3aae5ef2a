#include "testing/executor/output_bytes.hpp"

#include "column/column_io.hpp"
#include "column/mutable_column.hpp"

using namespace engine;

namespace {

struct TextSink final : ByteSink {
  std::string& text;
  explicit TextSink(std::string& text) : text(text) {}
  void write(const void* bytes, size_t count) override { text.append(static_cast<const char*>(bytes), count); }
};

/// A slice of a text column would be written with the bytes of the whole column: here, of the whole table.
DataBlock with_own_bytes(DataBlock block) {
  for (Column& column : block.columns) {
    if (kind_of(column.atttype) != Kind::Bytes) continue;
    MutableColumn copy(column.atttype, column.len());
    copy.extend_column(column);
    column = copy.task_as_column();
  }
  return block;
}

std::string json_of(const Error& error) {
  std::string detail = wire::write(error.detail());
  switch (error.kind()) {
    case Error::Kind::TaskTimeoutErr:
      return R"({"TaskTimeoutErr":{}})";
    case Error::Kind::Panic:
      return R"({"Panic":{"message":)" + detail + "}}";
    case Error::Kind::InternalErr:
      return R"({"InternalErr":{"detail":)" + detail + R"(,"backtrace":{"frames":[],"actual_start_index":0}}})";
  }
  __builtin_unreachable();
}

}  // namespace

void write_output(const TaskOutput& output, std::string& bytes) {
  bytes.assign(1, char(output.index()));
  TextSink out(bytes);
  if (auto* data = std::get_if<DATABLOCK>(&output)) {
    out.write(&data->number, sizeof data->number);
    with_own_bytes(data->block).generic_write(out);
    return;
  }
  auto* failure = std::get_if<ERR>(&output);
  std::string text = failure ? json_of(failure->error) : std::get<PANIC>(output).text;
  uint64_t big_endian_length = __builtin_bswap64(text.size());
  out.write(&big_endian_length, sizeof big_endian_length);
  bytes += text;
}
