#pragma once

#include <functional>

#include "plan/node.hpp"

namespace engine {

/// The numbers from `from` up to but not including `to`, each passed through `func` if there is one.
struct Series final : Node<Series> {
  int32_t from = 0, to = 0;
  wire::Runtime<std::function<int32_t(int32_t)>> func;
  WIRE(Series, from, to, func)

  Async<void> execute(PlanExecuteContext& ctx) const override;
};

}  // namespace engine
