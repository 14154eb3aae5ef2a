#pragma once

#include "column/data_block.hpp"
#include "exports.h"

namespace engine {

/// Shows the receiver every row of the block.
void deliver(const DataBlock& block, BatchContext* context);

}  // namespace engine
