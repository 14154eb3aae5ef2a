#include "plan/cursor_output.hpp"

#include <atomic>

#include "plan/evaluate.hpp"

namespace engine {

namespace {

/// Starting a job costs about as much as a light filter on one block.
constexpr size_t blocks_per_job = 4;
/// The rows that a cursor mostly sends in a block.
constexpr size_t usual_rows = 4096;

/// Jobs that filter and project a few blocks each. Their results and failures leave in the order of the input, so
/// nobody above can tell them from a scan that does it all itself.
class FilterJobs final : public StartedWork {
 public:
  static FilterJobs& of_run(PlanExecuteContext& ctx, ScanOutput output) {
    auto* jobs = new FilterJobs(ctx, output);
    ctx.started.push_back(std::unique_ptr<StartedWork>(jobs));
    return *jobs;
  }

  size_t size() const { return jobs_.size(); }
  bool empty() const { return jobs_.empty(); }

  /// Makes room for the job before that begins, and so can't lose it.
  void start(std::vector<TaskOutput> items) { jobs_.emplace_back(work_on(std::move(items))); }

  Async<void> send_oldest() {
    Results results = co_await jobs_.front().result();
    jobs_.erase(jobs_.begin());
    for (DataBlock& block : results.blocks) co_await send(ctx_, std::move(block));
    if (results.failure) std::rethrow_exception(results.failure);
  }

 private:
  struct Results {
    std::vector<DataBlock> blocks;
    std::exception_ptr failure;  // comes behind the blocks: a LIMIT may be content with those
  };

  FilterJobs(PlanExecuteContext& ctx, ScanOutput output) : ctx_(ctx), output_(output) {}

  Async<Results> work_on(std::vector<TaskOutput> items) const {
    Results results;
    try {
      for (TaskOutput& item : items) {
        if (dismissed_) break;
        check_reader(ctx_);
        DataBlock block = block_of(std::move(item)).block;
        filter(ctx_, output_.quals, block);
        if (block.num_rows() > 0) results.blocks.push_back(project(ctx_, output_.targetlist, std::move(block)));
      }
    } catch (...) {
      results.failure = std::current_exception();
    }
    co_return results;
  }

  Async<void> dismiss() override {
    dismissed_ = true;
    co_return;
  }

  Async<void> ended() override {
    for (Job<Results>& job : jobs_) co_await job.ended();
  }

  PlanExecuteContext& ctx_;
  const ScanOutput output_;
  std::vector<Job<Results>> jobs_;  // the oldest first
  std::atomic<bool> dismissed_ = false;
};

}  // namespace

Async<void> send_result(PlanExecuteContext& ctx, ScanOutput output, DataBlock block) {
  filter(ctx, output.quals, block);
  return block.num_rows() > 0 ? send_projected(ctx, output.targetlist, std::move(block)) : give_way(ctx);
}

Async<void> send_results(PlanExecuteContext& ctx, ScanOutput output, uint64_t parallelism, Job<> reader, Input blocks,
                         std::source_location where) {
  // Jobs hold the results of some blocks. With a long text for every row, these could take gigabytes.
  const bool shares_work =
      output.quals && parallelism > 1 && rows_at_once(ctx, output.targetlist, usual_rows) == usual_rows;
  FilterJobs& jobs = FilterJobs::of_run(ctx, output);
  while (auto item = co_await next_output(ctx, blocks)) {
    fail_if_canceled(ctx, scan_canceled, where);
    // As long as the scan keeps up with its cursor, it needs no help.
    if (!shares_work || (jobs.empty() && !blocks.has_item())) {
      co_await send_result(ctx, output, block_of(std::move(*item)).block);
      continue;
    }
    std::vector<TaskOutput> items;
    items.push_back(std::move(*item));
    while (items.size() < blocks_per_job && blocks.has_item()) items.push_back(*co_await blocks.next());
    jobs.start(std::move(items));
    // No result is held back while the scan waits for the cursor. So none is left at the end, either.
    while (jobs.size() == parallelism || (!jobs.empty() && !blocks.has_item())) co_await jobs.send_oldest();
  }
  // A reader that breaks down ends its channel too.
  try {
    co_await reader.result();
  } catch (const std::exception& failure) {
    throw Error::internal(failure.what());
  }
}

}  // namespace engine
