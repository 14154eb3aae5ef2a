#pragma once
// The rows that a task has delivered and the host has not yet asked for.

#include "exports.h"

struct BatchCache {
  MemoryContext mem;  // what the values of the current batch point to
  Datum* values;      // row after row
  bool* nulls;
  size_t natts;
  size_t size, count, next;  // rows there is room for, rows there are, the next one to hand out
};

void reset_cache(BatchCache* cache);
/// The next row of the task in the slot, or null at the end of its rows. Serves interrupts while it waits. The cache
/// lives in the context.
TupleTableSlot* cache_fetch_next(uint64 taskid, BatchCache* cache, TupleTableSlot* slot, MemoryContext context);
