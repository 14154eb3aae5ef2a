#include "testing/tables/memory_table.hpp"

#include <gtest/gtest.h>

#include <cmath>

#include "failure.hpp"

namespace engine {
namespace {

using enum ColumnType;
using Values = std::vector<std::optional<Value>>;

Column column_of(ColumnType type, const Values& values) {
  MutableColumn column(type);
  extend_builder_from_values(column, values);
  return column.task_as_column();
}

Value int2(int16_t value) { return {INT2, value}; }
Value int4(int32_t value) { return {INT4, value}; }
Value float4(float value) { return {FLOAT4, value}; }
Value date(int32_t days) { return {DATE, days}; }
Value text(std::string_view value) { return {BINARY, value}; }

SharedTable table() {
  constexpr auto null = std::nullopt;
  DataBlock rows = DataBlock::from_columns({
      column_of(INT4, {int4(0), int4(1), int4(2), int4(3), int4(4), int4(5)}),
      column_of(INT2, {int2(7), null, int2(5), int2(7), int2(7), int2(9)}),
      column_of(BINARY, {text("b"), text("a"), text("z"), null, text("A"), text("B")}),
      column_of(FLOAT4, {float4(NAN), float4(0.1f), null, float4(-1), float4(INFINITY), float4(0)}),
      column_of(DATE, {date(1), date(0), date(-1), date(2), null, date(0)}),
  });
  std::vector<TableColumn> columns = {
      {"id", INT4}, {"n", INT2}, {"t", BINARY, "utf8mb4_general_ci"}, {"f", FLOAT4}, {"d", DATE}};
  std::vector blocks = {DataBlock::from_columns(slice_columns(rows.columns, 0, 4)),
                        DataBlock::from_columns(slice_columns(rows.columns, 4, 2))};
  return std::make_shared<MemoryTable>(
      columns, blocks, TableIndexes{{"PRIMARY", {"id"}}, {"nt", {"n", "t"}}, {"f", {"f"}}, {"d", {"d"}}});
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
    Column ids = builder.task_as_column();
    auto found = ids.typed_array<int32_t>();
    EXPECT_EQ(std::vector(found.begin(), found.end()), test.ids) << "case " << &test - cases;
  }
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
