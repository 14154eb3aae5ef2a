#include "task.hpp"

namespace engine {

/// Every kind of plan node that can travel.
void PlanNode::wire_register(wire::Registry<PlanNode>&) {}

}  // namespace engine
