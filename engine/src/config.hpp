#pragma once

#include <cstddef>
#include <cstdint>

#include "wire/record.hpp"

namespace engine {

/// How many scans an append runs at a time, and how many connections to a storage node are kept for the next ones. A
/// table may have more partitions than its node takes connections: 151, unless it is told otherwise.
constexpr size_t most_scans_at_once = 16;

/// The settings that one tree of tasks runs with, here and on remote executors.
struct PlanConfig {
  bool instrument = false;
  uint64_t batch_size = 4096;  // what costs were reckoned with; nothing here reads it
  uint64_t hashjoin_concurrency = 8;
  uint64_t nestloop_concurrency = 8;
  uint64_t aggregation_concurrency = 8;
  uint64_t sort_concurrency = 4;
  uint64_t channel_size = 10;
  WIRE(PlanConfig, instrument, batch_size, hashjoin_concurrency, nestloop_concurrency, aggregation_concurrency,
       sort_concurrency, channel_size)
};

}  // namespace engine
