// GROUP BY over the table t, in the plan that the planner would choose.

#include "bench.hpp"
#include "fixtures/aggregation_plans.hpp"
#include "scalar/function_register.hpp"
#include "tables.hpp"
#include "typ/decimal.hpp"

using namespace engine;
using enum ColumnType;

// Runs aggregate queries as plans and as SQL at a rival, and folds each answer into one number
// that doesn't depend on the order of the groups. main pairs a GroupBy and a Shape with the SQL;
// checksum runs the plan and adds up its blocks as they come, with sum_of for the columns of
// results. Our side of a round runs before the rival's, so table_of_prices has made the rival's
// table by the time the SQL reads it.
static double sum_of(const Column& column) {
  if (column.atttype != DECIMAL) return column_sum(column);
  double sum = 0;
  ByteRows rows = column.typed_array<std::string_view>();
  for (size_t i = 0; i < rows.size(); i++) sum += std::stod(Decimal::from_bytes(rows[i]).to_char_vec());
  return sum;
}

/// The number of groups plus the sum of all results of aggregates.
static double checksum(const GroupBy& query, Shape shape, Task input) {
  double sum = 0;
  run_task(query.plan(shape, std::move(input)), {}, [&](DataBlock block) {
    sum += double(block.num_rows());
    // The keys come first in a block and are left out here, as the outer select of the SQL leaves
    // them out.
    for (size_t j = query.keys.size(); j < block.columns.size(); j++) sum += sum_of(block.columns[j]);
  });
  return sum;
}

/// s, and k / 100 as a decimal.
static const BenchTable& table_of_prices() {
  // Made once, on the first call, and the rival's table with it. That falls into the first of the
  // timed rounds, whose median hides it.
  static BenchTable table = [] {
    BenchTable prices{{INT4, DECIMAL}, {}};
    Expr cents = (*lookup_cast_func("numeric(int8)"))({var(1, INT8)}, DECIMAL, "");
    // A k of 1234 becomes 12.34, as in the rival's table.
    Expr price = call("*(numeric,numeric)", {cents, literal(DECIMAL, "0.01")}, DECIMAL);
    for (const DataBlock& block : table_t().blocks)
      prices.blocks.push_back(
          DataBlock::from_columns({block.column(1), price->vectorized_eval({SlotColumns{block}}, {})}));
    ask_rival("create table prices as select s, (k * 0.01)::decimal(12, 2) as price from t");
    return prices;
  }();
  return table;
}

int main(int argc, char** argv) {
  Bench bench(argc, argv);
  enum { k, s, v, n };
  // var counts the columns of the scan from 1, so 2 is v both in {s, v} and in {k, v}.
  ScalarAggref count = aggregate("count()", INT8), sum = aggregate("sum(float8)", FLOAT8, var(2, FLOAT8));
  auto compare = [&](std::string name, GroupBy query, Shape shape, const BenchTable& (*table)(),
                     std::vector<size_t> columns, std::string sql) {
    bench.compare_answers(
        "aggregate/" + name, [&] { return checksum(query, shape, table().scan(columns)); },
        [&] { return ask_rival(sql); });
  };

  compare("count, sum by s: 1000 groups", {{var(1, INT4)}, {count, sum}, 1000}, Shape::PartialAndFinal, table_t, {s, v},
          "select count(*) + sum(c) + sum(x) from (select s, count(*) c, sum(v) x from t group by s)");
  compare("count, sum by k: 1M groups", {{var(1, INT8)}, {count, sum}, 1'000'000}, Shape::Partitioned, table_t, {k, v},
          "select count(*) + sum(c) + sum(x) from (select k, count(*) c, sum(v) x from t group by k)");
  compare("count by n: 1M texts", {{var(1, BINARY)}, {count}, 1'000'000}, Shape::Partitioned, table_t, {n},
          "select count(*) + sum(c) from (select n, count(*) c from t group by n)");
  compare("sum(numeric) by s", {{var(1, INT4)}, {aggregate("sum(numeric)", DECIMAL, var(2, DECIMAL))}, 1000},
          Shape::PartialAndFinal, table_of_prices, {0, 1},
          "select count(*) + sum(x)::double from (select s, sum(price) x from prices group by s)");

  // With so few duplicates the planner takes one phase, and that has one worker.
  ScalarAggref count_distinct = aggregate("count(int8)", INT8, var(1, INT8), true);
  count_distinct.distinct_rows = 1'000'000;
  // Without keys the answer is one row, which checksum counts as 1. Hence the 1 in the SQL.
  compare("count(DISTINCT k)", {{}, {count_distinct}, 1}, Shape::Simple, table_t, {k},
          "select 1 + count(distinct k) from t");
}
