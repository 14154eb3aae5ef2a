#pragma once
// The rows that a task has delivered and the host has not yet asked for.

#include "exports.h"

struct BatchCache {
  MemoryContext mem;  // what the values point to
  Datum* values;      // row after row
  bool* nulls;
  size_t natts;
  size_t size, count, next;  // rows there is room for, rows there are, the next one to hand out
  size_t bytes;              // in these rows
  bool keeps;                // whether the host may want the same rows again, and often
  bool dropped;              // whether rows of this run are gone
};

/// For a new run.
void reset_cache(BatchCache* cache);
/// Hands out the run's rows from the first one on again. False if that is gone.
bool rewind_cache(BatchCache* cache);
/// The next row of the task in the slot, or null at the end of its rows. Serves interrupts while it waits. The cache
/// lives in the context.
TupleTableSlot* cache_fetch_next(uint64 taskid, BatchCache* cache, TupleTableSlot* slot, MemoryContext context);
