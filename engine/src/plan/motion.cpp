#include "plan/motion.hpp"

#include <algorithm>

#include "async/job.hpp"
#include "column/column_io.hpp"
#include "column/foreign_decimals.hpp"
#include "foreign_executor/connection_pool.hpp"
#include "log.hpp"
#include "plan/aggregate/hashagg.hpp"
#include "plan/aggregate/state_loops.hpp"
#include "plan/evaluate.hpp"

namespace engine {

namespace {

using namespace std::chrono_literals;

constexpr uint64_t no_row_limit = UINT64_MAX;
constexpr auto longest_stop = 10s;

/// The task that an executor holds for ours. The heartbeats name it as long as this lives.
struct MotionReusableState final : PlanResuableState {
  std::shared_ptr<Session> session;
  std::string address;
  uint64_t remote_task_id;

  MotionReusableState(std::shared_ptr<Session> session, std::string address, uint64_t remote_task_id)
      : session(std::move(session)), address(std::move(address)), remote_task_id(remote_task_id) {
    this->session->add_remote_task(this->address, remote_task_id);
  }
  ~MotionReusableState() override { session->remove_remote_task(address, remote_task_id); }
};

const MotionReusableState& remote_task_in(const ReusableSlot& slot) {
  auto* state = dynamic_cast<const MotionReusableState*>(slot.get());
  if (!state) fault("a motion finds the state of another node");
  return *state;
}

/// Calls a function that is not expected to fail. If it does, that is a fault.
template <class Call>
auto or_fault(Call call, std::source_location where = std::source_location::current()) {
  try {
    return call();
  } catch (const Error& error) {
    fault(error.debug_text(), where);
  }
}

TaskOutput read_output(std::string_view body) {
  MemorySource bytes({reinterpret_cast<const uint8_t*>(body.data()), body.size()});
  return TaskOutput::generic_read(bytes);
}

/// The error in the body of a reply that has failed.
Error parse_err(std::string_view body) {
  TaskOutput output = or_fault([&] { return read_output(body); });
  if (auto* error = std::get_if<ERR>(&output)) return error->error;
  if (auto* panic = std::get_if<PANIC>(&output)) return Error::panic(panic->text);
  fault("internal error: entered unreachable code");
}

/// Only a partial aggregation sends partial states and numbered blocks, and only a final one can read them. Other nodes
/// would take them for rows.
bool has_partial_aggregation(const Task& task) {
  if (auto* motion = dynamic_cast<const Motion*>(task.plan.get())) return has_partial_aggregation(*motion->task);
  return dynamic_cast<const PartialHashAggregation*>(task.plan.get()) ||
         std::ranges::any_of(task.children, [](const auto& child) { return has_partial_aggregation(*child); });
}

/// The block in the body of any other reply of a run.
DATABLOCK parse_block(std::string_view body, bool partial) {
  TaskOutput output = read_output(body);
  log_line(Level::Debug, "recv data ", [&] { return output.debug_text(); });
  if (!std::holds_alternative<DATABLOCK>(output)) fault("internal error: entered unreachable code");
  DATABLOCK data = std::get<DATABLOCK>(std::move(output));
  if (data.number != 0 && !partial) throw Error::internal("a remote executor has sent a stray numbered block");
  for (Column& column : data.block.columns)
    if (column.atttype == ColumnType::DECIMAL)
      column = checked_decimals(std::move(column), partial && data.number == 0);
  return data;
}

/// The nodes above would read a BINARY column in the place of a DECIMAL one as numbers, which nobody has checked.
DataBlock apply_target_list(const Motion& motion, const PlanExecuteContext& ctx, DataBlock block) {
  DataBlock result = or_fault([&] { return project(ctx, motion.target_list, std::move(block)); });
  if (!motion.target_list) return result;
  for (size_t i = 0; i < result.columns.size(); i++)
    if ((*motion.target_list)[i]->typ() == ColumnType::DECIMAL && result.columns[i].atttype == ColumnType::BINARY)
      result.columns[i] = expect_type(ColumnType::DECIMAL, std::move(result.columns[i]));
  return DataBlock::from_columns(std::move(result.columns));
}

/// The id of the remote task. Only the first run has to ship it.
Async<uint64_t> prepare(const Motion& motion, PlanExecuteContext& ctx, ForeignExecutorClient& client,
                        const Patience& patience) {
  SessionManger::start_heartbeats();
  if (ctx.reusable_state) co_return remote_task_in(ctx.reusable_state).remote_task_id;

  std::string plan = or_fault([&] { return wire::write(motion.task); });
  log_line(Level::Debug, "Plan serialized: ", [&] { return without_credentials(plan); });
  ForeignResponse reply = co_await client.prepare(std::move(plan), wire::write(ctx.config), ctx.session->id, patience);
  if (reply.kind == ForeignResponse::FAILED) throw parse_err(reply.body());

  uint64_t id;
  if (reply.body().size() != sizeof id)
    fault("the id of a remote task has " + std::to_string(reply.body().size()) + " bytes instead of 8");
  std::memcpy(&id, reply.body().data(), sizeof id);
  ctx.reusable_state = std::make_unique<MotionReusableState>(ctx.session, motion.target_url, id);
  co_return id;
}

/// The values without those that can't be shipped. It is an error if the remote task has one of these among its `ids`.
ParamList shipped_values(ParamList values, const wire::IdSet& ids) {
  for (uint32_t id = 0; id < values.size(); id++) {
    const Constant* value = values[id] ? std::get_if<Constant>(&*values[id]) : nullptr;
    if (!value || value->has_wire_form()) continue;
    if (ids.contains(id))
      throw Error::internal("a parameter that is NaN or infinite can't be sent to a remote executor");
    values[id].reset();
  }
  return values;
}

TaskParams shipped_params(const Task& task, TaskParams params) {
  params.exec_params = shipped_values(std::move(params.exec_params), task.paramset);
  if (params.extern_params)
    params.extern_params = std::make_shared<ParamList>(shipped_values(*params.extern_params, task.extern_paramset));
  return params;
}

Async<ResponseStream> start_remote_run(const Motion& motion, PlanExecuteContext& ctx) {
  TaskParams values = shipped_params(*motion.task, ctx.params);
  std::string params = or_fault([&] { return wire::write(values); });
  const Patience patience{ctx.session->on_cancel()};
  Turn turn = co_await take_turn(motion.target_url, patience);
  log_line(Level::Debug, "Connect to ", motion.target_url);
  ForeignExecutorClient client = co_await get_connection(motion.target_url, patience);
  uint64_t id = co_await prepare(motion, ctx, client, patience);
  log_line(Level::Debug, "Send serialized plan to ", motion.target_url);
  ResponseStream replies =
      co_await client.execute(id, std::move(params), ctx.row_limit.value_or(no_row_limit), patience);
  put_connection(motion.target_url, std::move(client));  // other calls may share the connection with the stream
  co_return replies;
}

/// The next reply, or none at the end of the run. A cancel shows only while the executor is silent.
Async<std::optional<ForeignResponse>> next_reply(PlanExecuteContext& ctx, ResponseStream& replies) {
  for (;;) {
    bool ready = co_await replies.ready_within(1s, ctx.output.on_close());
    if (ready) co_return co_await replies.next();
    if (ctx.session->canceled()) throw GivenUp();
    check_reader(ctx);
  }
}

Async<void> pass_on(const Motion& motion, PlanExecuteContext& ctx, ResponseStream replies) {
  bool partial = has_partial_aggregation(*motion.task);
  while (auto reply = co_await next_reply(ctx, replies)) {
    if (reply->kind == ForeignResponse::FAILED) throw parse_err(reply->body());
    DATABLOCK data = parse_block(reply->body(), partial);
    // A numbered block is a message to the node above, and not laid out as the target list expects.
    if (data.number != 0) {
      co_await send(ctx, std::move(data.block), data.number);
      continue;
    }
    std::vector<DataBlock> parts = in_parts(ctx, motion.target_list, std::move(data.block));
    for (DataBlock& part : parts) co_await send(ctx, apply_target_list(motion, ctx, std::move(part)));
  }
}

/// None if the executor doesn't answer. It then drops the task when the heartbeats cease.
Async<std::optional<ForeignResponse>> stop_remote_task(std::string address, uint64_t id) {
  Patience patience{.end = Patience::Clock::now() + longest_stop};
  try {
    Turn turn = co_await take_turn(address, patience);
    ForeignExecutorClient client = co_await get_connection(address, patience);
    log_line(Level::Debug, "Send command 'STOP' to ", address);
    ForeignResponse reply = co_await client.stop(id, patience);
    put_connection(address, std::move(client));
    co_return reply;
  } catch (const GivenUp&) {
    log_line(Level::Error, "No answer to command 'STOP' from ", address, " within ", longest_stop.count(), " seconds");
    co_return std::nullopt;
  }
}

}  // namespace

Async<void> Motion::execute(PlanExecuteContext& ctx) const {
  try {
    ResponseStream replies = co_await start_remote_run(*this, ctx);
    co_await pass_on(*this, ctx, std::move(replies));
  } catch (const GivenUp&) {
    log_line(Level::Info, "Session is marked canceled, break loop..");
  }
}

Async<void> Motion::stop(std::shared_ptr<const PlanConfig> config, std::shared_ptr<Session> session,
                         ReusableSlot& state) const {
  if (!state) co_return;
  // It ends within `longest_stop`, whether or not anybody waits for it.
  Job<std::optional<ForeignResponse>> stopping(stop_remote_task(target_url, remote_task_in(state).remote_task_id));
  std::stop_token forgone = session->on_forgo_counters();
  if (!config->instrument || forgone.stop_requested()) co_return;
  bool ready = co_await stopping.ready_within(2 * longest_stop, forgone);
  if (!ready) co_return;
  std::optional<ForeignResponse> reply = co_await stopping.result();
  if (!reply) co_return session->forgo_counters();  // or each of the query's motions might wait as long
  for (const auto& [task_id, counters] : wire::read<Session::Instruments>(reply->body()))
    session->set_instrument(task_id, counters);
}

}  // namespace engine
