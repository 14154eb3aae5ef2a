#include "cshim/execution/cache.h"

/// Most nodes of a plan run next to a shard or below another one, and never have a cache.
static void init_cache(BatchCache* cache, int natts, MemoryContext context) {
  constexpr size_t rows = 512;
  cache->mem = AllocSetContextCreate(context, "extension tuple cache", ALLOCSET_DEFAULT_SIZES);
  cache->natts = static_cast<size_t>(natts);
  cache->values = static_cast<Datum*>(MemoryContextAlloc(context, rows * cache->natts * sizeof(Datum)));
  cache->nulls = static_cast<bool*>(MemoryContextAlloc(context, rows * cache->natts * sizeof(bool)));
  cache->size = rows;
}

static void drop_rows(BatchCache* cache) {
  if (cache->mem) MemoryContextReset(cache->mem);
  cache->count = cache->next = cache->bytes = 0;
}

void reset_cache(BatchCache* cache) {
  drop_rows(cache);
  cache->dropped = false;
}

bool rewind_cache(BatchCache* cache) {
  cache->next = 0;
  return !cache->dropped;
}

/// Keeps a row that the engine delivers.
static bool fill_cache(BatchContext* context) {
  CHECK_FOR_INTERRUPTS();  // a batch can be long: an executor may send all its groups in one
  BatchCache* cache = static_cast<BatchCache*>(context->extra);
  if (cache->count == cache->size) {
    size_t wanted = 2 * cache->size * cache->natts;
    cache->values = static_cast<Datum*>(repalloc_huge(cache->values, wanted * sizeof(Datum)));
    cache->nulls = static_cast<bool*>(repalloc_huge(cache->nulls, wanted * sizeof(bool)));
    cache->size *= 2;
  }
  memcpy(cache->values + cache->count * cache->natts, context->buf, context->size * sizeof(Datum));
  memcpy(cache->nulls + cache->count * cache->natts, context->nulls, context->size * sizeof(bool));
  cache->count++;
  if (cache->dropped) return true;  // they go with the next batch, whatever their size
  cache->bytes += context->size * sizeof(Datum);
  for (size_t i = 0; i < context->size; i++)
    if (context->attrs[i].attlen == -1 && !context->nulls[i])
      cache->bytes += VARSIZE_ANY(DatumGetPointer(context->buf[i]));
  return true;
}

/// Waits for a batch with rows in it. False at the end of the task's rows.
static bool fetch_batch(uint64 taskid, BatchCache* cache, TupleTableSlot* slot) {
  constexpr size_t little = 1 << 20;
  if (cache->dropped || cache->bytes > (cache->keeps ? size_t(work_mem) << 10 : little)) {
    drop_rows(cache);
    cache->dropped = true;
  }
  const size_t before = cache->count;
  constexpr uint64 seconds_between_interrupt_checks = 1;
  BatchContext context = {.attrs = slot->tts_tupleDescriptor->attrs,
                          .buf = slot->tts_values,
                          .nulls = slot->tts_isnull,
                          .size = cache->natts,
                          .extra = cache,
                          .timeout = false,
                          .cb = fill_cache};
  do {
    context.timeout = false;
    MemoryContext old_context = MemoryContextSwitchTo(cache->mem);
    bool more = task_fetch(taskid, &context, seconds_between_interrupt_checks);
    MemoryContextSwitchTo(old_context);
    if (!more && !context.timeout) return false;
    CHECK_FOR_INTERRUPTS();  // after an empty batch too: a filter may leave nothing of a long table
  } while (cache->count == before);
  return true;
}

TupleTableSlot* cache_fetch_next(uint64 taskid, BatchCache* cache, TupleTableSlot* slot, MemoryContext context) {
  if (!cache->mem) init_cache(cache, slot->tts_tupleDescriptor->natts, context);
  ExecClearTuple(slot);
  if (cache->next >= cache->count && !fetch_batch(taskid, cache, slot)) return nullptr;
  memcpy(slot->tts_values, cache->values + cache->next * cache->natts, cache->natts * sizeof(Datum));
  memcpy(slot->tts_isnull, cache->nulls + cache->next * cache->natts, cache->natts * sizeof(bool));
  cache->next++;
  return ExecStoreVirtualTuple(slot);
}
