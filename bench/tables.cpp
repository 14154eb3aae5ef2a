/*
 * Makes the benchmark tables in memory and turns them into tasks that plans can read, and has the
 * helpers for joins, checksums and memory that go with them. Each table is generated at the first
 * call of its function and then kept in a static, to which running scans point. A scan sends the
 * stored blocks one by one, cut down to the wanted columns. Memory is measured by clearing the
 * allocator, resetting the high-water mark and reading it on both sides of the work.
 */
#include "tables.hpp"

#include <jemalloc/jemalloc.h>

#include <numeric>

#include "bench.hpp"
#include "column/free_memory.hpp"
#include "plan/hashjoin/hashjoin.hpp"

using namespace engine;
using enum ColumnType;

// The coroutine keeps `this`, so the table must outlive the task; the statics below do. Columns
// are sent in the order asked for, and one may be named twice.
Task BenchTable::scan(const std::vector<size_t>& columns) const {
  Types wanted;
  for (size_t column : columns) wanted.push_back(types[column]);
  Task result = task([this, columns](PlanExecuteContext& ctx) -> Async<void> {
    for (const DataBlock& block : blocks) {
      DataBlock part = block;
      part.meta = ctx.task.resultattrs;
      part.columns.clear();
      for (size_t column : columns) part.columns.push_back(block.columns[column]);
      co_await send(ctx, std::move(part));
    }
  });
  result.resultattrs = std::make_shared<Types>(wanted);
  return result;
}

template <class RowOfTable, class Push>
static BenchTable make_table(Types types, Push push) {
  constexpr size_t block_size = 4096;
  BenchTable table{types, {}};
  for (size_t first = 0; first < RowOfTable::rows; first += block_size) {
    std::vector<MutableColumn> builders;
    for (ColumnType type : types) builders.emplace_back(type, block_size);
    // The last block may be shorter: 10,000 rows would give blocks of 4096, 4096 and 1808.
    for (size_t i = first; i < std::min(RowOfTable::rows, first + block_size); i++) push(RowOfTable(i), builders);
    table.blocks.push_back(DataBlock::from_builders(builders));
  }
  return table;
}

template <class Row>
static BenchTable make_table_like_t() {
  // Takes the base type, so that it serves RowOfU too, which overwrites the inherited k and n. The
  // pushes must follow the order of the types in the list.
  return make_table<Row>({INT8, INT4, FLOAT8, BINARY}, [](const RowOfT& row, auto& columns) {
    columns[0].push(row.k);
    columns[1].push(row.s);
    columns[2].push(row.v);
    columns[3].push(std::string_view(row.n));
  });
}

const BenchTable& table_t() {
  static BenchTable table = make_table_like_t<RowOfT>();
  return table;
}

const BenchTable& table_u() {
  struct RowOfU : RowOfT {
    explicit RowOfU(size_t i) : RowOfT(i) {
      k = int64_t(scatter(i) >> 1);
      n = "name " + std::to_string(k);
    }
  };
  static BenchTable table = make_table_like_t<RowOfU>();
  return table;
}

const BenchTable& table_d() {
  static BenchTable table = make_table<RowOfD>({INT8, INT4}, [](const RowOfD& row, auto& columns) {
    columns[0].push(row.k);
    columns[1].push(row.w);
  });
  return table;
}

Task hash_join_of(Task outer, Task inner) {
  HashJoinState state;
  // `var` counts columns from 1, unlike `BenchTable::scan`. The key is thus the first column on
  // both sides, v the second of the outer and w the second of the inner.
  state.probeclauses = {var(1, INT8, VarKind::OuterVar)};
  state.hashclauses = {var(1, INT8, VarKind::InnerVar)};
  state.collations.emplace_back();
  state.target_list = {var(2, FLOAT8, VarKind::OuterVar), var(2, INT4, VarKind::InnerVar)};
  // Read before `outer` and `inner` are moved into the task below.
  state.outerattrs = outer.resultattrs;
  state.innerattrs = inner.resultattrs;
  Types result = {FLOAT8, INT4};
  state.resultattrs = std::make_shared<Types>(result);
  return task_of(HashJoin(state, 0, 1), result, std::move(outer), std::move(inner));
}

double column_sum(const Column& column) {
  return visit(kind_of(column.atttype), [&]<class T>() -> double {
    if constexpr (std::is_arithmetic_v<T> && !std::is_same_v<T, bool>) {
      auto rows = column.typed_array<T>();
      // Integers are added as `int64_t`, so that a column of INT4 doesn't overflow at 32 bits.
      // `reduce` may add in any order, which can change the last digits of a sum of floats.
      return double(
          std::reduce(rows.begin(), rows.end(), std::conditional_t<std::is_integral_v<T>, int64_t, double>()));
    } else {
      fault("no column of numbers");
    }
  });
}

void purge_allocator() {
  free_memory::release();
  mallctl(("arena." + std::to_string(MALLCTL_ARENAS_ALL) + ".purge").c_str(), nullptr, nullptr, nullptr, 0);
}

double peak_memory(const std::function<void()>& work) {
  purge_allocator();  // what it has kept from earlier work would hide what this work takes
  reset_high_water_mark();
  // Right after the reset the mark stands at what is held now. `work` must not call `peak_memory`
  // itself, since the inner reset would lose the outer peak.
  double before = high_water_mark();
  work();
  return high_water_mark() - before;
}
