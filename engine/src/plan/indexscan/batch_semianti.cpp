// Each outer row is decided by itself, so that its lookup can stop at the first match. It begins with as few rows as
// the planner expects to need; while none matches, each fetch takes twice as many.

#include "plan/cursor_output.hpp"
#include "plan/indexscan/batch.hpp"

namespace engine {

Async<void> execute_batch_anti_semi(const Lookups& batch) {
  // A fetch of no rows would look like the end of the range.
  const size_t first_fetch = std::clamp<size_t>(batch.join.semianti_batch_size, 1, IndexReader::rows_per_fetch);
  for (size_t row = 0; row < batch.outer.num_rows(); row++) {
    fail_if_canceled(batch.ctx, scan_canceled);
    if ((row + 1) % lookups_per_turn == 0) co_await give_way(batch.ctx);
    batch.reader.seek(batch.nest_values.state_of_row(row));
    bool matched = false;
    size_t rows_per_fetch = first_fetch;
    while (!matched && batch.reader.fetch(rows_per_fetch) > 0) {
      DataBlock inner = batch_project(batch.scan, batch.reader.take_block(), batch.nest_values.of_row(row));
      matched = batch.results.any_match(batch.outer, row, inner);
      rows_per_fetch = std::min(2 * rows_per_fetch, IndexReader::rows_per_fetch);
      co_await give_way(batch.ctx);
    }
    batch.results.finish_inner_scan(batch.outer, row, matched);
    if (batch.results.full()) co_await batch.results.flush();
  }
}

}  // namespace engine
