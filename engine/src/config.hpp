#pragma once

#include <cstdint>

#include "wire/record.hpp"

namespace engine {

/// The settings that one tree of tasks runs with, here and on remote executors.
struct PlanConfig {
  bool instrument = false;
  uint64_t batch_size = 4096;
  uint64_t hashjoin_concurrency = 8;
  uint64_t nestloop_concurrency = 8;
  uint64_t aggregation_concurrency = 8;
  uint64_t sort_concurrency = 4;
  uint64_t channel_size = 10;
  WIRE(PlanConfig, instrument, batch_size, hashjoin_concurrency, nestloop_concurrency, aggregation_concurrency,
       sort_concurrency, channel_size)
};

}  // namespace engine
