#pragma once

#include <chrono>
#include <cstdint>
#include <optional>

#include "column/data_block.hpp"
#include "wire/record.hpp"

namespace engine {

/// A span of time as peers write it.
struct Duration {
  uint64_t secs = 0;
  uint32_t nanos = 0;  // always below a second
  WIRE(Duration, secs, nanos)

  Duration() = default;
  explicit Duration(std::chrono::nanoseconds time);
  Duration& operator+=(const Duration& other);
  double seconds() const { return double(secs) + nanos / 1e9; }
};

/// What EXPLAIN ANALYZE shows of a task: sums over all its runs.
struct Instrumentation {
  Duration first_tuple;  // from the start of a run to its first block
  Duration counter;      // from the start of a run to its end
  uint64_t ntuples = 0;
  uint64_t nloops = 0;
  WIRE(Instrumentation, first_tuple, counter, ntuples, nloops)

  void start_execute();
  void trace_send(const DataBlock& block);
  void stop_execute();
  Instrumentation& operator+=(const Instrumentation& other);

 private:
  Duration since_start() const;

  std::optional<std::chrono::steady_clock::time_point> start_;
  bool first_block_ = true;  // the next block is the first of its run
};

}  // namespace engine
