#pragma once

#include "column/data_block.hpp"
#include "column/mutable_column.hpp"
#include "scope.hpp"
#include "storage/connection.hpp"

namespace engine {

/// Reads the result of a statement in blocks.
class BlockReader {
 public:
  /// Further fields of the result are left out; columns that it doesn't have are null.
  BlockReader(StorageConnection& node, std::span<const ColumnType> types);
  BlockReader(const BlockReader&) = delete;

  /// The next rows, or none at the end. A block has 4096 of them, or fewer if they are very long.
  Async<std::optional<DataBlock>> next();

 private:
  /// A field of the current row, and the column that it goes to.
  struct Field {
    MutableColumn column;
    bool fits = true;  // values of the result's type can be converted
    my_bool is_null = true;
    unsigned long length = 0;
    union {
      long long integer;
      float float4;
      double float8;
      MYSQL_TIME time;
    };
    std::string text;

    explicit Field(ColumnType type) : column(type), time{} {}
    std::string_view bytes() const { return {text.data(), length}; }
  };

  void take_row();
  void read_long_texts();
  [[noreturn]] void refuse(const Field& field) const;

  StorageConnection& node_;
  std::vector<Field> fields_;
  std::vector<MYSQL_BIND> buffers_;  // point into the fields
  size_t text_size_ = 0;             // of all texts in the block
  Scope scope_;
};

}  // namespace engine
