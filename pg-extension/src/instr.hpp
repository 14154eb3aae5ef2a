#pragma once

#include "host/host.h"
#include "session.hpp"

namespace engine {

/// Copies what the engine has counted into the plan states that the host prints.
void fix_instruments(PlanState* node, const Session& session);

}  // namespace engine
