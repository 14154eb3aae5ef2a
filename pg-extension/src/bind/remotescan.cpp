#include "plan/scan.hpp"
#include "src/bind/bind.hpp"
#include "src/types.hpp"

namespace engine {

Task bind_custom_remotescan(const CustomRemoteScanState* state, bool root) {
  TaskBuilder task(state, "remote scan");
  auto scan = std::make_unique<RemoteScan>();
  scan->database_url = make_string(state->url);
  scan->query = make_string(state->query);
  for (size_t i = 0; i < state->query_natts; i++) {
    const HostType* type = find_host_type(state->query_result_types[i]);
    if (!type) fault("the engine has no type " + std::to_string(state->query_result_types[i]));
    scan->result_type.push_back(type->type);
  }
  scan->query_params = task.expressions(state->query_params);
  scan->quals = task.quals(state->quals);
  if (!root) scan->targetlist = task.targetlist(state->ss.ps.plan->targetlist);
  return std::move(task).finish(std::move(scan));
}

}  // namespace engine
