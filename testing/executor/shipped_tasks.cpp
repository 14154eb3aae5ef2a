#include "testing/executor/shipped_tasks.hpp"

using namespace engine;

namespace {

constexpr int longest_silence_seconds = 5;

/// The only kind of `ParamVal` that travels.
struct ShippedValue : std::variant<Constant> {};
WIRE_NAMES(ShippedValue, "VALUE")

struct ShippedParams {
  std::vector<std::optional<ShippedValue>> exec_params, extern_params;
  WIRE(ShippedParams, exec_params, extern_params)
};

TaskParams read_params(std::string_view json) {
  auto list_of = [](const auto& values) {
    ParamList list(values.size());
    for (size_t id = 0; id < values.size(); id++)
      if (values[id]) list[id] = std::get<Constant>(*values[id]);
    return list;
  };
  auto shipped = wire::read<ShippedParams>(json);
  return {list_of(shipped.exec_params), std::make_shared<ParamList>(list_of(shipped.extern_params))};
}

Async<void> stop_alone(std::shared_ptr<ShippedTask> task) { co_await task->stop(); }

}  // namespace

ShippedTask::ShippedTask(std::string_view task, std::string_view config)
    : config_(wire::read<std::shared_ptr<const PlanConfig>>(config)),
      session_(SessionManger::get_instance().create_session()),
      commands_(Task::launch(wire::read<std::shared_ptr<const Task>>(task), config_, session_)) {}

Input ShippedTask::run(std::string_view params, uint64_t row_limit) {
  Channel<TaskOutput> output(config_->channel_size);
  block_on(Task::exec(commands_, TaskArg(std::move(output.sender), read_params(params),
                                         row_limit == UINT64_MAX ? std::nullopt : std::optional(row_limit))));
  return std::move(output.receiver);
}

Async<Session::Instruments> ShippedTask::stop() {
  stopping_.request_stop();
  session_->cancel();
  co_await Task::async_stop(commands_);
  co_return session_->instruments();
}

uint64_t ShippedTasks::add(std::shared_ptr<ShippedTask> task) {
  std::lock_guard lock(mutex_);
  entries_[next_id_].task = std::move(task);
  return next_id_++;
}

ShippedTasks::Entry& ShippedTasks::entry(uint64_t id) {
  auto found = entries_.find(id);
  if (found == entries_.end()) throw Error::internal("the remote executor has no task " + std::to_string(id));
  return found->second;
}

std::shared_ptr<ShippedTask> ShippedTasks::find(uint64_t id) {
  std::lock_guard lock(mutex_);
  return entry(id).task;
}

std::shared_ptr<ShippedTask> ShippedTasks::take(uint64_t id) {
  std::lock_guard lock(mutex_);
  std::shared_ptr<ShippedTask> task = entry(id).task;
  entries_.erase(id);
  return task;
}

size_t ShippedTasks::size() {
  std::lock_guard lock(mutex_);
  return entries_.size();
}

void ShippedTasks::keep(const std::vector<uint64_t>& ids) {
  std::lock_guard lock(mutex_);
  for (uint64_t id : ids)
    if (auto found = entries_.find(id); found != entries_.end()) found->second.silent_seconds = 0;
}

std::vector<std::shared_ptr<ShippedTask>> ShippedTasks::take_forgotten() {
  std::vector<std::shared_ptr<ShippedTask>> forgotten;
  std::lock_guard lock(mutex_);
  for (auto& [id, entry] : entries_)
    if (++entry.silent_seconds > longest_silence_seconds) forgotten.push_back(std::move(entry.task));
  std::erase_if(entries_, [](const auto& entry) { return !entry.second.task; });
  return forgotten;
}

Async<void> ShippedTasks::drop_forgotten() {
  for (;;) {
    co_await sleep_for(std::chrono::seconds(1));
    for (auto& task : take_forgotten()) spawn(stop_alone(std::move(task)));
  }
}
