#include "plan/append.hpp"
#include "cshim/variables.h"
#include "src/bind/bind.hpp"
#include "src/bind/pruning.hpp"

namespace engine {

Task bind_custom_append(const CustomAppendState* state, TaskBuilder& task) {
  auto* host_append = reinterpret_cast<const AppendState*>(nth_child(state));
  Append append;
  append.tlist = task.targetlist(state->targetlist);
  if (host_append->ps.type != T_AppendState) {  // the host leaves out an append of one plan
    task.child(&host_append->ps);
    return task.finish(std::move(append));
  }
  // In the host's order, by which pruning names them.
  for (int i = 0; i < host_append->as_nplans; i++) task.child(host_append->appendplans[i]);
  const ::PartitionPruneState* pruning = host_append->as_prune_state;
  if (enable_partition_prune && pruning && pruning->do_exec_prune) append.prune_state = bind_pruning(*pruning, task);
  return task.finish(std::move(append));
}

}  // namespace engine
