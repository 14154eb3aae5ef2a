#pragma once
// A plan is shipped as JSON, and executors read only so many levels of that ("recursion limit exceeded").

#include "cshim/lists.h"

/// Whether the nodes of the path's plan and the expressions in them may, together, nest deeper than that.
bool too_deep_to_ship(Path* path);
