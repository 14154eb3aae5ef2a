#pragma once
// The expressions of a finished plan as a person would write them.

#include "host/executor.h"

namespace host {

/// Where the names of columns come from.
struct Names {
  List* rtable;
  const Plan* plan;  // whose expressions these are
  bool qualified;    // columns have the name of their relation before them
};

char* expression_text(List* expressions, const char* separator, const Names& names);

}  // namespace host
