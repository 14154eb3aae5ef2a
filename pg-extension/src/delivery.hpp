#pragma once

#include "exports.h"
#include "task.hpp"

namespace engine {

/// Shows the receiver every row of the block. A block that isn't laid out as the receiver expects is an `Error`: a
/// remote executor may have sent it.
void deliver(const DATABLOCK& output, BatchContext* context);

}  // namespace engine
