#pragma once

#include <deque>

#include "async/job.hpp"
#include "plan/sort/state.hpp"
#include "task.hpp"

namespace engine {

/// The end of a sort in files: reads the last run back and, however the node's run ends, closes the files. One thread
/// would take as long for either as all workers for two phases of merging, so both are spread over jobs.
class SortOutput final : public StartedWork {
 public:
  /// Call it before the sort's workers start: it ends after them.
  static SortOutput& start(PlanExecuteContext& ctx, std::shared_ptr<SortState> state);

  void read(SBlocks run) { run_ = std::move(run); }
  /// The rows of the run's next block.
  Async<std::optional<DataBlock>> next();

 private:
  explicit SortOutput(std::shared_ptr<SortState> state) : state_(std::move(state)) {}

  Async<void> dismiss() override { co_return; }
  Async<void> ended() override;

  std::shared_ptr<SortState> state_;
  SBlocks run_;
  size_t requested_ = 0;  // blocks of the run
  std::deque<Job<DataBlock>> reads_;
};

}  // namespace engine
