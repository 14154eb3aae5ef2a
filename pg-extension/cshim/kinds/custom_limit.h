#pragma once
// LIMIT and OFFSET, next to a shard or here.

#include "cshim/custom_node.h"

struct LimitPrivate {
  Node *offset, *limit;  // either may be missing
  List* targetlist;      // of a plan
  auto cells() { return std::tie(offset, limit, targetlist); }
};

struct CustomLimitState : CustomNodeState, LimitPrivate {};

struct CustomLimit {
  static constexpr const char* name = "Pipelined limit";
  using Private = LimitPrivate;
  using State = CustomLimitState;
  static PlanBuilder create_plan;
};

/// Rows by the query's LIMIT and OFFSET: 0 where it has none, and -1 where only running it will tell.
struct LimitEstimate {
  int64 count, offset;
};
LimitEstimate estimate_limit(PlannerInfo* root);

void register_create_limit_paths_hook();
