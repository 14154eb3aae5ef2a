/*
 * Estimates a column's bytes from its type and rows, with a bitmap more for validity.
 */
#include "column/column.hpp"

namespace engine {

static size_t bytes_for(size_t bits) { return (bits + 7) / 8; }

size_t Column::estimate_mem_size() const {
  // Text counts its whole buffer, even where the column spans only part of it.
  size_t size = visit(kind_of(atttype), [&]<class T>() -> size_t {
    if constexpr (std::is_same_v<T, bool>)
      return bytes_for(len());
    else if constexpr (std::is_same_v<T, std::string_view>)
      return (array_->data ? array_->data->size() : 0) + (len() + 1) * 4;
    else
      return len() * sizeof(T);
  });
  return size + (validity() ? bytes_for(len()) : 0);
}

}  // namespace engine
