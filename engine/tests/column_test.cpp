#include "column/data_block.hpp"
#include "column/mutable_column.hpp"

#include <gtest/gtest.h>

using namespace engine;

TEST(MutableColumn, LeavesOtherHoldersOfItsMemoryAlone) {
  MutableColumn builder(ColumnType::BINARY);
  builder.push(std::string_view("ab"));
  builder.push_null();
  Column first = builder.task_as_column(), second = first;
  IndexPair pair{0, 0};
  const Column* sources[] = {&first};
  second.merge({&pair, 1}, sources);
  EXPECT_EQ(first.len(), 2u);
  EXPECT_EQ(second.len(), 3u);
  EXPECT_EQ(std::get<std::string_view>(second.row(2)->payload), "ab");
  EXPECT_FALSE(second.row(1));
}
