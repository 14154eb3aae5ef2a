#pragma once
// The functions that the module exports. The planner's side (cshim) reaches the engine through them, src/tasks.hpp and
// src/malloc.hpp alone.
//
// A failure in any of them is an ERROR of the host: it jumps.

#include "host/host.h"

#pragma GCC visibility push(default)
extern "C" {

// ---- loading ----

void _PG_init();

/// Switches the allocator's heap profile on or off.
void set_prof_active(bool active);
/// Writes the heap profile to "profile.out" in the host's directory.
void dump_profile();
/// Sets where the engine puts its temporary files; false if there is no such place.
bool set_datadir(const char* path);

// ---- tasks ----

struct BatchContext;
using BatchContextCallback = bool (*)(BatchContext* context);

/// Where the rows of a task go, one after the other.
struct BatchContext {
  Form_pg_attribute attrs;  // what the receiver expects of each column
  Datum* buf;               // the current row
  bool* nulls;
  size_t size;              // columns that the receiver takes
  void* extra;              // the callback's own
  bool timeout;             // set when nothing came in time
  BatchContextCallback cb;  // called for every row; false refuses it
};

/// Values of parameters: ids, and a Const for each.
struct CustomParams {
  List* paramids;
  List* paramvals;
};

/// Makes an engine task of a custom node and everything below it. It starts with the first fetch.
uint64 bind_and_spawn_task(CustomScanState* state);
void task_set_extern_params(uint64 taskid, const CustomParams* params);
/// False if the values that the task reads are the same as before.
bool task_set_params(uint64 taskid, const CustomParams* params);
/// Delivers the next batch of rows, which may be empty. False at the end, and when nothing came in so many seconds or
/// before a signal that the host has to see to; 0 waits for ever.
bool task_fetch(uint64 taskid, BatchContext* context, uint64 wait_seconds);
/// Runs the task again, with its current parameters.
void task_exec(uint64 taskid);
/// Ends the task, running or not. With a measured plan state, what the engine has counted goes into it.
void task_end(uint64 taskid, PlanState* state);

// ---- what the engine can do ----

bool custom_support_expr(Node* expression);
/// Whether the engine has the aggregate; `partial_type` (may be null) gets the type of its partial states.
bool custom_support_agg(Node* expression, Oid* partial_type);
/// Whether the engine can order keys of the type.
bool custom_support_key_comparator(Oid type, Oid collation);

}  // extern "C"
#pragma GCC visibility pop
