#pragma once

#include <mysql.h>

#include <span>
#include <vector>

#include "column/value.hpp"

namespace engine {

/// Values for the placeholders of a statement, in the form that the client library takes.
class StatementValues {
 public:
  explicit StatementValues(std::vector<std::optional<MatValue>> values);
  std::span<MYSQL_BIND> buffers() { return buffers_; }

 private:
  std::vector<std::optional<MatValue>> values_;
  std::vector<MYSQL_TIME> times_;
  std::vector<MYSQL_BIND> buffers_;  // point into the others
};

}  // namespace engine
