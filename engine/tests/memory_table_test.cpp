#include "testing/tables/memory_table.hpp"

#include <gtest/gtest.h>

#include <cmath>

#include "fixtures/failure.hpp"
#include "fixtures/rows.hpp"
#include "plan/seqscan.hpp"

namespace engine {
namespace {

using enum ColumnType;
using Values = std::vector<std::optional<Value>>;

Value int2(int16_t value) { return {INT2, value}; }
Value int4(int32_t value) { return {INT4, value}; }
Value float4(float value) { return {FLOAT4, value}; }
Value text(std::string_view value) { return {BINARY, value}; }

SharedTable table() {
  const Types types = {INT4, INT2, BINARY, FLOAT4, DATE};
  Rows rows = rows_from(
      types, {"0|7|b|nan|1", "1|null|a|0.1|0", "2|5|z|null|-1", "3|7|null|-1|2", "4|7|A|inf|null", "5|9|B|0|0"});
  std::vector<TableColumn> columns = {
      {"id", INT4}, {"n", INT2}, {"t", BINARY, "utf8mb4_general_ci"}, {"f", FLOAT4}, {"d", DATE}};
  return std::make_shared<MemoryTable>(
      columns, blocks_of(types, rows, 4),
      TableIndexes{{"PRIMARY", {"id"}}, {"nt", {"n", "t"}}, {"f", {"f"}}, {"d", {"d"}}});
}

TEST(MemoryTable, RangesOfAnIndex) {
  struct Case {
    std::string index;
    Values lower, upper;
    bool inclusive;
    std::vector<int32_t> ids;
  };
  const Case cases[] = {
      {"nt", {}, {}, true, {2, 4, 0, 3, 5, 1}},
      {"nt", {int2(7)}, {int2(7)}, true, {4, 0, 3}},
      {"nt", {int2(5)}, {int2(9)}, false, {4, 0, 3}},
      {"nt", {int2(9)}, {int2(5)}, true, {}},
      {"nt", {int2(7), text("a")}, {int2(7), text("B")}, true, {4, 0}},
      {"nt", {int2(7), text("a")}, {int2(7), std::nullopt}, false, {0}},
      {"nt", {std::nullopt}, {}, true, {1}},
      {"nt", {int4(65536 + 7)}, {}, true, {1}},
      {"f", {}, {}, true, {3, 5, 1, 4, 0, 2}},
      {"f", {Value{FLOAT8, 0.1}}, {float4(NAN)}, false, {1, 4}},
      {"d", {}, {Value{TIMESTAMP, int64_t(1)}}, false, {2, 1, 5}},
  };
  for (const Case& test : cases) {
    auto cursor = table()->open_index(test.index);
    cursor->set_read_fields({{"id", INT4}});
    cursor->set_upper_bound(Values{std::nullopt}, false);
    cursor->reset_range();
    if (!test.lower.empty()) cursor->set_lower_bound(test.lower, test.inclusive);
    if (!test.upper.empty()) cursor->set_upper_bound(test.upper, test.inclusive);
    MutableColumn builder(INT4);
    while (size_t rows = cursor->fetch({&builder, 1}, 2)) EXPECT_LE(rows, 2);
    EXPECT_EQ(numbers({DataBlock::from_builders({&builder, 1})}), test.ids) << "case " << &test - cases;
  }
}

TEST(MemoryTable, ServesScans) {
  serve_tables([](std::string, std::string) -> Async<SharedTable> { co_return table(); });
  SeqScan scan;
  scan.read_fields = {{"t", BINARY}, {"id", INT4}};
  EXPECT_EQ(row_texts(rows_of(run_task(task_of(scan, {BINARY, INT4})))),
            (std::vector<std::string>{"b|0", "a|1", "z|2", "null|3", "A|4", "B|5"}));
}

TEST(MemoryTable, WhatItHasAndHasNot) {
  auto cursor = table()->open_index("nt");
  EXPECT_EQ(cursor->key_count(), 2);
  EXPECT_EQ(cursor->key_columns(), (std::vector<std::string>{"n", "t", "id"}));
  EXPECT_EQ(failure([&] { cursor->set_read_fields({{"x", INT4}}); }), "the table has no column x");
  EXPECT_EQ(failure([&] { cursor->set_read_fields({{"n", INT4}}); }), "column n is INT2, not INT4");
  EXPECT_EQ(failure([] { table()->open_index("x"); }), "the table has no index x");
}

}  // namespace
}  // namespace engine
