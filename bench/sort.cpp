// ORDER BY over all four columns of t, with and without a LIMIT.

#include "bench.hpp"
#include "plan/limit.hpp"
#include "plan/sort/merge_sort.hpp"
#include "tables.hpp"

using namespace engine;
using enum ColumnType;
using enum SortDirection;

namespace {

// Positions in `table_t()`, whose columns are k, s, v, n. Position 1, s, is no sort key here but
// is carried through the sort.
constexpr size_t column_k = 0, column_v = 2, column_n = 3;
constexpr uint64_t work_mem = 4 << 20;
const PlanConfig config{.sort_concurrency = 8};

const SortItem by_k = SortItem::of(column_k, INT8, SortbyAsc, false);
const SortItem by_v = SortItem::of(column_v, FLOAT8, SortbyAsc, false);
const SortItem by_v_desc = SortItem::of(column_v, FLOAT8, SortbyDesc, true);
const SortItem by_n = SortItem::of(column_n, BINARY, SortbyAsc, false, "utf8mb4_0900_ai_ci");

Task sort_of(std::vector<SortItem> keys, Task input) {
  return task_of(MergeSort(std::move(keys), {}, {}, Sort::no_limit, work_mem), table_t().types, std::move(input));
}

Task sorted_t(std::vector<SortItem> keys) { return sort_of(std::move(keys), table_t().scan({0, 1, 2, 3})); }

/// A checksum that depends on the order: the sum of `number(block, row)` over every thousandth row.
template <class Number>
double sample_sum(Task plan, Number number) {
  // `row` is the next sampled row, counted from the start of the current block. Subtracting the
  // block's size carries it over: after a first block of 4096 rows it goes from 5000 to 904, which
  // is row 5000 of the whole output. A block shorter than the remaining distance adds nothing and
  // only brings `row` closer.
  double sum = 0;
  size_t row = 0;
  run_task(std::move(plan), config, [&](DataBlock block) {
    for (; row < block.num_rows(); row += 1000) sum += number(block, row);
    row -= block.num_rows();
  });
  return sum;
}

double k_of(const DataBlock& block, size_t row) { return block.column(column_k).typed_array<int64_t>()[row]; }

double digits_of_n(const DataBlock& block, size_t row) {
  // Counts from 0, so the number is read from the fifth byte on, as with the rival's `substr(n,
  // 5)`, which counts from 1. `stod` skips leading white space and throws if no number follows.
  return std::stod(std::string(block.column(column_n).typed_array<std::string_view>()[row].substr(4)));
}

double rival_sample_sum(const std::string& order, const std::string& number) {
  // The sorted rows are stored first, so that their `rowid` gives their position. Taken from the
  // smallest one, the positions 0, 1000, 2000 and so on are those that `sample_sum` picks.
  ask_rival("CREATE OR REPLACE TEMPORARY TABLE sorted AS SELECT * FROM t ORDER BY " + order);
  return ask_rival("SELECT sum(" + number +
                   ")::DOUBLE FROM sorted WHERE (rowid - (SELECT min(rowid) FROM sorted)) % 1000 = 0");
}

double first_hundred() {
  Limit limit;
  limit.limit = literal(INT8, "100");
  double sum = 0;
  // The bound of 100 stands in the Limit node alone; the sort below it is built with
  // `Sort::no_limit`. `by_k` decides between equal `v`, without which the two sides could choose
  // different rows.
  run_task(task_of(limit, table_t().types, sorted_t({by_v_desc, by_k})), config,
           [&](DataBlock block) { sum += column_sum(block.column(column_k)); });
  return sum;
}

}  // namespace

int main(int argc, char** argv) {
  Bench bench(argc, argv);
  bench.compare_answers(
      "sort/by v, k",
      [] {
        return sample_sum(sorted_t({by_v, by_k}), k_of);
      },
      [] { return rival_sample_sum("v, k", "k"); });
  bench.compare_answers("sort/first 100 by v desc, k", first_hundred, [] {
    // The product with 0 leaves the sum as it is, but names s, v and n, so that the rival can't
    // drop them from its sort.
    return ask_rival("SELECT sum(k + 0 * (s + v + length(n))) FROM (SELECT * FROM t ORDER BY v DESC, k LIMIT 100)");
  });
  // These names sort by their bytes as they do under the collation, and the rival is spared it.
  bench.compare_answers(
      "sort/by n under utf8mb4_0900_ai_ci", [] { return sample_sum(sorted_t({by_n}), digits_of_n); },
      [] { return rival_sample_sum("n", "substr(n, 5)::INT"); });

  if (std::string_view name = "sort/peak memory for 40 M and for 10 M rows"; bench.wants(name)) {
    auto peak = [](size_t copies) {
      // The input is put together outside `peak_memory`, which also makes the table if nothing has
      // yet. Its blocks thus count as held before, not as taken by the sort.
      Task input = task(pass_on);
      input.resultattrs = std::make_shared<Types>(table_t().types);
      for (size_t i = 0; i < copies; i++) input.add(table_t().scan({0, 1, 2, 3}));
      Task plan = sort_of({by_v, by_k}, std::move(input));
      return peak_memory([&] { sample_sum(std::move(plan), k_of); });
    };
    Bench::print(name, peak(4), peak(1), "MiB");
  }
}
