#include "plan/sort/output.hpp"

namespace engine {

SortOutput& SortOutput::start(PlanExecuteContext& ctx, std::shared_ptr<SortState> state) {
  auto* output = new SortOutput(std::move(state));
  ctx.started.push_back(std::unique_ptr<StartedWork>(output));
  return *output;
}

static Async<DataBlock> read_rows(SBlkLocation location) { co_return location.get_rows(); }

Async<std::optional<DataBlock>> SortOutput::next() {
  while (requested_ < run_.run_blocks.size() && reads_.size() < state_->parts.size())
    reads_.emplace_back(read_rows(run_.run_blocks[requested_++].location));
  if (reads_.empty()) co_return std::nullopt;
  Job<DataBlock> first = std::move(reads_.front());
  reads_.pop_front();
  co_return co_await first.result();
}

/// Closing a large spill file takes long: the system frees its pages. The part is the last owner of its files.
static Async<void> close_files(SortState::Part part) {
  part = {};
  co_return;
}

Async<void> SortOutput::ended() {
  for (Job<DataBlock>& read : reads_) co_await read.ended();
  run_ = {};
  std::vector<Job<>> closings;
  for (SortState::Part& part : state_->parts) closings.emplace_back(close_files(std::move(part)));
  for (Job<>& closing : closings) co_await closing.ended();
}

}  // namespace engine
