#pragma once
// Our side of the rival's tables: blocks of 4096 rows, made at first use, for plans that are put together by hand.

#include "fixtures/rows.hpp"
#include "rival.hpp"

struct BenchTable {
  engine::Types types;
  std::vector<engine::DataBlock> blocks;

  /// A task that sends these columns, counted from 0.
  engine::Task scan(const std::vector<size_t>& columns) const;
};

const BenchTable& table_t();  // k, s, v, n
const BenchTable& table_d();  // k, w
/// As t, but no k and no n comes twice. The rival doesn't have it.
const BenchTable& table_u();

/// Joins (key, v) with (key, w), and sends v and w.
engine::Task hash_join_of(engine::Task outer, engine::Task inner);

/// The sum of a column of numbers without nulls, for checksums.
double column_sum(const engine::Column& column);

/// Has the allocator give the system what is free. Left alone, it does so bit by bit.
void purge_allocator();

/// The most memory that the process has held during `work` beyond what it held before, in MiB.
double peak_memory(const std::function<void()>& work);
