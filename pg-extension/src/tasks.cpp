// The exported functions that run tasks.

#include "src/tasks.hpp"

#include <sys/resource.h>

#include "cshim/variables.h"
#include "exports.h"
#include "log.hpp"
#include "runtime.hpp"
#include "src/bind/bind.hpp"
#include "src/delivery.hpp"
#include "src/instr.hpp"
#include "src/sys/guard.hpp"

using namespace engine;

namespace {

/// When the host starts, it counts the files that it may open, and later keeps nearly as many open. What the system
/// allows beyond that is the engine's.
void claim_more_files() {
  rlimit files;
  if (getrlimit(RLIMIT_NOFILE, &files) != 0) return;
  files.rlim_cur = files.rlim_max;
  setrlimit(RLIMIT_NOFILE, &files);
}

std::shared_ptr<const PlanConfig> config_for(const PlanState& node) {
  auto config = std::make_shared<PlanConfig>();
  config->instrument = node.instrument != nullptr;
  config->batch_size = static_cast<uint64_t>(custom_batch_size);
  config->hashjoin_concurrency = static_cast<uint64_t>(custom_hashjoin_parallelism);
  config->nestloop_concurrency = static_cast<uint64_t>(custom_nestloop_parallelism);
  config->aggregation_concurrency = static_cast<uint64_t>(custom_aggregate_parallelism);
  config->sort_concurrency = static_cast<uint64_t>(custom_sort_parallelism);
  config->channel_size = static_cast<uint64_t>(channel_size);
  return config;
}

/// The values by id, as far as the task reads them. The list reaches its largest id; the others stay absent.
ParamList wanted_params(const wire::IdSet& ids, const CustomParams& params) {
  if (!params.paramids || !params.paramvals) fault("parameters without ids or values");
  ParamList values(*ids.rbegin() + 1);
  ListCell *id, *value;
  forboth(id, params.paramids, value, params.paramvals) {
    if (!ids.contains(static_cast<uint32_t>(lfirst_int(id)))) continue;
    if (!lfirst(value)) fault("a parameter without a value");
    auto constant = transform_constant(lfirst_node(Const, value));
    if (!constant) fault("the engine can't hold the value of parameter " + std::to_string(lfirst_int(id)));
    values.at(static_cast<size_t>(lfirst_int(id))) = std::move(*constant);
  }
  return values;
}

/// Whether a signal wants more of the host's thread than it can do while it waits for us: a cancel, for one.
bool host_is_interrupted() { return InterruptPending && InterruptHoldoffCount == 0; }

/// Whether one has come that ends the statement. After others it goes on, and shows what it has counted.
bool statement_is_canceled() { return (QueryCancelPending || ProcDiePending) && InterruptHoldoffCount == 0; }

}  // namespace

uint64 bind_and_spawn_task(CustomScanState* state) {
  return guarded([&] {
    if (!state) fault("there is no plan to run");
    claim_more_files();
    Task task = bind_custom_plan(&state->ss.ps);
    auto session = SessionManger::get_instance().create_session();
    return EngineRT::get_instance().spawn_task(std::move(task), config_for(state->ss.ps), std::move(session));
  });
}

bool task_reads_param(uint64_t taskid, int paramid) {
  return guarded([&] { return EngineRT::get_instance().task_paramset(taskid).contains(uint32_t(paramid)); });
}

void task_set_extern_params(uint64 taskid, const CustomParams* params) {
  guarded([&] {
    EngineRT& runtime = EngineRT::get_instance();
    wire::IdSet ids = params ? runtime.task_extern_paramset(taskid) : wire::IdSet();
    if (!ids.empty()) runtime.task_set_extern_params(taskid, wanted_params(ids, *params));
  });
}

bool task_set_params(uint64 taskid, const CustomParams* params) {
  return guarded([&] {
    EngineRT& runtime = EngineRT::get_instance();
    wire::IdSet ids = params ? runtime.task_paramset(taskid) : wire::IdSet();
    return !ids.empty() && runtime.task_set_params(taskid, wanted_params(ids, *params));
  });
}

bool task_fetch(uint64 taskid, BatchContext* context, uint64 wait_seconds) {
  return guarded([&] {
    if (!context) fault("nobody takes the rows");
    std::optional<TaskOutput> output;
    try {
      output = EngineRT::get_instance().task_next(taskid, wait_seconds, host_is_interrupted);
    } catch (const Error& error) {
      if (error.kind() != Error::Kind::TaskTimeoutErr) throw;
      context->timeout = true;
      return false;
    }
    if (!output) return false;
    if (auto* failed = std::get_if<ERR>(&*output)) throw failed->error;
    if (auto* failed = std::get_if<engine::PANIC>(&*output)) throw Error::panic(failed->text);
    deliver(std::get<DATABLOCK>(*output), context);
    return true;
  });
}

void task_exec(uint64 taskid) {
  guarded([&] { EngineRT::get_instance().task_exec(taskid); });
}

void task_end(uint64 taskid, PlanState* state) {
  guarded([&] {
    if (state && state->instrument)
      EngineRT::get_instance().task_end(
          taskid, [=](Session& session) { fix_instruments(state, session); }, statement_is_canceled);
    else
      EngineRT::get_instance().task_end(taskid);
  });
}

void task_abandon(uint64_t taskid) {
  try {
    EngineRT::get_instance().task_end(taskid);
  } catch (...) {
    log_line(Level::Error, "a task left behind didn't stop: ", std::current_exception());
  }
}
