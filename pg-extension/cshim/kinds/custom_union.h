#pragma once
// Unions: an append of their sides, and without ALL the kind below, which keeps each distinct row once.

#include "cshim/kinds/custom_project.h"

using CustomUniqueState = CustomProjectState;

struct CustomUnique {
  static constexpr const char* name = "Pipelined Unique";
  using Private = ProjectPrivate;
  using State = CustomUniqueState;
  static PlanBuilder create_plan;
};

void register_create_union_paths_hook();
