/*
 * Moves both sides of a hash join through per-worker caches into shared buckets, and joins them
 * bucket by bucket. Build workers fill the inner buckets; then a single call creates the outer
 * ones and the table of bucket 0, which all probe workers read. Those meet at a barrier between
 * bucket 0 and the spilled buckets, which they then draw from a shared counter.
 */
#include "plan/hashjoin/algorithm.hpp"

#include "log.hpp"
#include "plan/hashjoin/join_keys.hpp"
#include "stopwatch.hpp"

namespace engine {

/// Outer rows of bucket 0 wait until they are this many. The odd number is fixed: it shapes the blocks that leave.
static constexpr size_t bucket0_probe_rows = 8197;

/// The next block that the node has dealt to this worker, with its keys. It is the node that looks for a cancel.
static Async<std::optional<Chunk>> next_chunk(PlanExecuteContext& ctx, const ExprList& keys,
                                              const Collations& collations) {
  std::optional<TaskOutput> item = co_await next_output(ctx, ctx.input.value());
  if (!item) co_return std::nullopt;
  DataBlock block = block_of(std::move(*item)).block;
  // The keys are computed while the block is still whole; after that, both move into the chunk.
  Column key_column = join_keys(ctx, keys, collations, block);
  co_return Chunk{std::move(key_column), std::move(block)};
}

static Async<void> probe_hashtable(PlanExecuteContext& ctx, HashTableProber& prober, const HashTables& tables,
                                   Bucket& outer) {
  while (auto chunk = outer.take_chunk()) {
    // A cancel ends the loop without an error and leaves the remaining chunks unprobed.
    if (ctx.session->canceled()) break;
    co_await prober.probe(tables, *chunk);
  }
}

// The later members are made from state_, not from the parameter, which has been moved from by
// then. This relies on state_ being declared first.
HybridHashJoin::HybridHashJoin(std::shared_ptr<const HashJoinState> state, size_t requested_buckets, size_t concurrency)
    : state_(std::move(state)),
      outer_types_(chunk_types(state_->probeclauses, state_->outerattrs)),
      inner_buckets_(chunk_types(state_->hashclauses, state_->innerattrs), requested_buckets, concurrency) {}

Async<void> HybridHashJoin::build(PlanExecuteContext& ctx, size_t worker, const ExprList& keys,
                                  const Collations& collations) {
  log_line(Level::Info, "worker ", worker, " start building inner buckets...");
  BucketCaches caches(inner_buckets_.types(), inner_buckets_.bucket_count());
  while (auto chunk = co_await next_chunk(ctx, keys, collations)) {
    inner_buckets_.add(caches, *chunk);
    // Retired chunks go through the same caches again before more input is read. Giving way after
    // each keeps a long row of them from holding up other work.
    while (auto retired = inner_buckets_.take_retired()) {
      inner_buckets_.add(caches, *retired);
      co_await give_way(ctx);
    }
  }
  // The caches end with this call, so rows left in them would be missing from the join.
  inner_buckets_.add_rest(caches);
  log_line(Level::Info, "worker ", worker, " complete the building of inner buckets!");
}

bool HybridHashJoin::has_inner_rows() {
  for (size_t i = 0; i < inner_buckets_.bucket_count(); i++)
    if (inner_buckets_[i].rows() > 0) return true;
  return false;
}

Async<void> HybridHashJoin::prepare_probe_once(PlanExecuteContext& ctx) {
  // Both sides need the same number of buckets, as bucket i of one is joined only with bucket i of
  // the other. The number is therefore read after the build.
  outer_buckets_ = create_buckets(outer_types_, inner_buckets_.bucket_count());
  bucket0_table_ = co_await build_hashtable(ctx, *state_, inner_buckets_[0]);
}

Async<void> HybridHashJoin::probe(PlanExecuteContext& ctx, size_t worker, HashTableProber& prober,
                                  ProbeBarrier& barrier) {
  co_await split_and_probe_bucket0(ctx, prober);
  // Until all workers are here, any of them may still put rows into a spilled bucket or read the
  // table of bucket 0.
  bool all_arrived = co_await barrier.wait();
  if (!all_arrived) co_return;  // another worker has failed, or has found the reader gone

  Stopwatch watch;
  // Each worker draws a different number. With 4 buckets and 2 workers, they draw 1 and 2, whoever
  // is done first gets 3, and the draws from 4 on end the loops.
  size_t i = next_bucket_++;
  if (i == 1) bucket0_table_.clear();  // whoever comes first makes room
  for (; i < outer_buckets_.size() && !ctx.session->canceled(); i = next_bucket_++) {
    log_line(Level::Info, "worker ", worker, ", start handle bucket-", i, "...");
    outer_buckets_[i].mark_readonly();
    // The table lives for one turn of the loop, so a worker holds one spilled bucket's table at a
    // time.
    HashTables tables = co_await build_hashtable(ctx, *state_, inner_buckets_[i]);
    co_await probe_hashtable(ctx, prober, tables, outer_buckets_[i]);
    log_line(Level::Info, "worker ", worker, " complete bucket-", i, "!");
  }
  log_line(Level::Info, "worker ", worker, " probe done, time cost: ", [&] { return watch.elapsed_text(); });
}

Async<void> HybridHashJoin::split_and_probe_bucket0(PlanExecuteContext& ctx, HashTableProber& prober) {
  Collations collations = lookup_collations(state_->collations);
  BucketCaches caches(outer_types_, outer_buckets_.size());
  auto put = [&](size_t i, const Chunk& chunk) { outer_buckets_[i].put_chunk(chunk); };
  Bucket& bucket0 = outer_buckets_[0];
  while (auto chunk = co_await next_chunk(ctx, state_->probeclauses, collations)) {
    co_await prober.send_keyless(*chunk);
    caches.fill(*chunk);
    caches.flush(false, put);
    // Bucket 0 is shared, so the rows counted here may come from several workers: 8196 still wait,
    // 8197 are probed.
    if (bucket0.rows() >= bucket0_probe_rows) co_await probe_hashtable(ctx, prober, bucket0_table_, bucket0);
  }
  // This must come before the last probe, since it may add rows to bucket 0, and the loop over the
  // spilled buckets starts at 1.
  caches.flush(true, put);
  co_await probe_hashtable(ctx, prober, bucket0_table_, bucket0);
}

}  // namespace engine
