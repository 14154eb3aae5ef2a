#pragma once
// The nested loop over two custom paths. The host's own nested loop stands below it in the plan, for its clauses and
// the parameters that it passes to the inner side; it never runs.

#include "cshim/custom_node.h"

struct NestLoopPrivate {
  bool batch_mode;  // the inner side gets whole blocks of outer rows
  int parallelism;
  int semianti_batch_size;
  auto cells() { return std::tie(batch_mode, parallelism, semianti_batch_size); }
};

struct CustomNestLoopState : CustomNodeState, NestLoopPrivate {};

struct CustomNestLoop {
  static constexpr const char* name = "Pipelined Nested loop";
  using Private = NestLoopPrivate;
  using State = CustomNestLoopState;
  static PlanBuilder create_plan;
  static void explain(const State* state, ExplainState* es) { explain_parallelism(state->parallelism, es); }
};

void register_set_nestloop_pathlist_hook();
