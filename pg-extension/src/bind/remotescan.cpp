/*
 * Turns the host's state of a remote scan into a `RemoteScan` task: the database to ask, the
 * query's text, the types of the columns that come back, and the parameters and filters.
 */
#include "plan/remotescan.hpp"
#include "src/bind/bind.hpp"
#include "src/types.hpp"

namespace engine {

Task bind_custom_remotescan(const CustomRemoteScanState* state, TaskBuilder& task) {
  RemoteScan scan;
  scan.database_url = make_string(state->source.url);
  scan.query = make_string(strVal(state->query));
  TupleDesc columns = state->ss.ss_ScanTupleSlot->tts_tupleDescriptor;
  for (int i = 0; i < columns->natts; i++) scan.result_type.push_back(column_type(TupleDescAttr(columns, i)->atttypid));
  scan.query_params = task.expressions(state->query_params);
  scan.quals = task.quals(state->quals);
  // As a root, the scan leaves this unset, and its rows aren't projected here.
  if (!task.place.root) scan.targetlist = task.targetlist(state->ss.ps.plan->targetlist);
  return task.finish(std::move(scan));
}

}  // namespace engine
