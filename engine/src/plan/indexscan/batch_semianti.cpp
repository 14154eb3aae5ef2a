// Each outer row is decided by itself, so that its lookup can stop at the first match.

#include "plan/cursor_output.hpp"
#include "plan/indexscan/batch.hpp"

namespace engine {

Async<void> execute_batch_anti_semi(const Lookups& batch) {
  // A fetch of no rows would look like the end of the range.
  size_t rows_per_fetch = std::max<size_t>(batch.join.semianti_batch_size, 1);
  for (size_t row = 0; row < batch.outer.num_rows(); row++) {
    fail_if_canceled(batch.ctx, scan_canceled);
    if ((row + 1) % lookups_per_turn == 0) co_await give_way(batch.ctx);
    batch.reader.seek(batch.nest_values.state_of_row(row));
    bool matched = false;
    while (!matched && batch.reader.fetch(rows_per_fetch) > 0) {
      DataBlock inner = batch_project(batch.scan, batch.reader.take_block(), batch.nest_values.of_row(row));
      matched = batch.results.any_match(batch.outer, row, inner);
      co_await give_way(batch.ctx);
    }
    batch.results.finish_inner_scan(batch.outer, row, matched);
    if (batch.results.full()) co_await batch.results.flush();
  }
}

}  // namespace engine
