#pragma once

#include "plan/sort/merge.hpp"

namespace engine {

/// What a sort in files shares with its workers. Each worker keeps to its own part, and the node looks at that only
/// while no worker runs, so there is nothing to lock.
struct SortState {
  struct Part {
    std::shared_ptr<BlockMgr> current, other;  // the runs are in the current stores
    SBlocks result;                            // of the sort worker

    /// A phase of merging moves the runs to the other store, over those of the phase before the last.
    std::shared_ptr<MergeResult> begin_phase() {
      std::swap(current, other);
      current->reset();
      return std::make_shared<MergeResult>(current);
    }
  };

  Sort sort;
  std::vector<Part> parts;

  SortState(Sort sort, const ColumnTypes& types, size_t workers) : sort(std::move(sort)), parts(workers) {
    for (Part& part : parts) part.current = std::make_shared<BlockMgr>(types, this->sort.entry_size);
    for (Part& part : parts) part.other = std::make_shared<BlockMgr>(types, this->sort.entry_size);
  }
};

}  // namespace engine
