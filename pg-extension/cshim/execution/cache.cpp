#include "cshim/execution/cache.h"

/// Makes room for so many rows more, where the other rows are.
static void add_rows(BatchCache* cache, size_t rows) {
  MemoryContext context = GetMemoryChunkContext(cache->buf);
  Datum* values = static_cast<Datum*>(MemoryContextAllocZero(context, rows * cache->natts * sizeof(Datum)));
  bool* nulls = static_cast<bool*>(MemoryContextAllocZero(context, rows * cache->natts * sizeof(bool)));
  for (size_t i = 0; i < rows; i++) {
    cache->buf[cache->size + i] = values + i * cache->natts;
    cache->nulls[cache->size + i] = nulls + i * cache->natts;
  }
  cache->size += rows;
}

void init_cache(BatchCache* cache, int natts) {
  constexpr size_t rows = 512;
  *cache = {};
  cache->mem = AllocSetContextCreate(CurrentMemoryContext, "extension tuple cache", ALLOCSET_DEFAULT_SIZES);
  cache->natts = static_cast<size_t>(natts);
  cache->buf = static_cast<Datum**>(palloc(rows * sizeof(Datum*)));
  cache->nulls = static_cast<bool**>(palloc(rows * sizeof(bool*)));
  add_rows(cache, rows);
  cache->next = rows;
}

void reset_cache(BatchCache* cache) {
  MemoryContextReset(cache->mem);
  cache->count = cache->next = 0;
}

/// Keeps a row that the engine delivers.
static bool fill_cache(BatchContext* context) {
  CHECK_FOR_INTERRUPTS();  // a batch can be long: an executor may send all its groups in one
  BatchCache* cache = static_cast<BatchCache*>(context->extra);
  if (cache->count == cache->size) {
    cache->buf = static_cast<Datum**>(repalloc(cache->buf, 2 * cache->size * sizeof(Datum*)));
    cache->nulls = static_cast<bool**>(repalloc(cache->nulls, 2 * cache->size * sizeof(bool*)));
    add_rows(cache, cache->size);
  }
  memcpy(cache->buf[cache->count], context->buf, context->size * sizeof(Datum));
  memcpy(cache->nulls[cache->count], context->nulls, context->size * sizeof(bool));
  cache->count++;
  return true;
}

/// Waits for a batch with rows in it. False at the end of the task's rows.
static bool fetch_batch(uint64 taskid, BatchCache* cache, TupleTableSlot* slot) {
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
    reset_cache(cache);
    MemoryContext old_context = MemoryContextSwitchTo(cache->mem);
    bool more = task_fetch(taskid, &context, seconds_between_interrupt_checks);
    MemoryContextSwitchTo(old_context);
    if (!more && !context.timeout) return false;
    CHECK_FOR_INTERRUPTS();  // after an empty batch too: a filter may leave nothing of a long table
  } while (cache->count == 0);
  return true;
}

TupleTableSlot* cache_fetch_next(uint64 taskid, BatchCache* cache, TupleTableSlot* slot) {
  ExecClearTuple(slot);
  if (cache->next >= cache->count && !fetch_batch(taskid, cache, slot)) return nullptr;
  memcpy(slot->tts_values, cache->buf[cache->next], cache->natts * sizeof(Datum));
  memcpy(slot->tts_isnull, cache->nulls[cache->next], cache->natts * sizeof(bool));
  cache->next++;
  return ExecStoreVirtualTuple(slot);
}
