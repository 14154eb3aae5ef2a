#include "plan/limit.hpp"
#include "plan/project.hpp"
#include "plan/scan.hpp"

namespace engine {

/// Every kind of plan node that can travel.
void PlanNode::wire_register(wire::Registry<PlanNode>& types) {
  types.add<Limit>();
  types.add<Projection>();
  types.add<RemoteScan>();
}

}  // namespace engine
