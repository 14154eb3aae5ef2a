/*
 * Runs Unique nodes over small tables cut into blocks and compares the resulting rows as text.
 * unique() builds the node; answer() feeds it and collects its output.
 */
#include "plan/unique.hpp"

#include <gtest/gtest.h>

#include "fixtures/failure.hpp"
#include "fixtures/rows.hpp"

using namespace engine;
using enum ColumnType;

namespace {

/// Of the input's columns the keys are the third, in which case doesn't count, and the first.
Unique unique() {
  Unique node;
  node.unique_clauses = {var(3, BINARY), var(1, INT4)};
  node.collations = {"utf8mb4_0900_ai_ci", std::nullopt};
  return node;
}

Texts answer(const Unique& node, const Texts& rows, Then then = Then::Ends) {
  Types types{INT4, INT8, BINARY};
  Task input = source(types, blocks_of(types, rows_from(types, rows), 3), then);
  return row_texts(rows_of(run_task(task_of(node, {BINARY, INT4}, std::move(input)))));
}

}  // namespace

// Under the collation a, A and á are one key, and the first spelling stays. Nulls equal each other
// but not the empty text.
TEST(Unique, KeepsTheFirstOfEqualKeysWithinAndAcrossBlocks) {
  EXPECT_EQ(answer(unique(), {"1|1|a", "1|2|A", "2|3|A", "null|4|a", "1|5|á", "1|6|null", "null|7|A", "null|8|null",
                              "1|9|null", "null|10|null", "1|11|"}),
            (Texts{"a|1", "A|2", "a|null", "null|1", "null|null", "|1"}));
  EXPECT_EQ(answer(unique(), {}), Texts());
  EXPECT_EQ(failure([] { answer(unique(), {"1|1|a"}, Then::Fails); }), "source failed");
}

TEST(Unique, FiltersAndProjectsItsKeys) {
  Unique node = unique();
  // var(2) counts the keys, not the input's columns: the row with c has 3 in that column but a
  // null key, so it is dropped.
  node.quals = call(">(int4,int4)", {var(2, INT4), literal(INT4, "1")});
  node.targetlist = {var(1, BINARY)};
  EXPECT_EQ(answer(node, {"1|1|a", "2|2|b", "null|3|c", "2|4|B", "3|5|d"}), (Texts{"b", "d"}));
}
