/*
 * Defines the module's settings with the host and holds the variables behind them. Three tables
 * describe the settings, and register_custom_variables walks through them; from then on the host
 * writes the values straight into the globals that the planner code reads. Most settings have no
 * hooks. The profiling switches and the data directory do, because a change to them has to reach
 * the allocator or the engine. The host runs these hooks already while a setting is being defined,
 * with its first value.
 */
#include "cshim/variables.h"

#include "exports.h"
#include "src/malloc.hpp"

// Zero until register_custom_variables has run; the defaults are in the tables below.
bool enable_custom_planner, enable_custom_indexscan, enable_custom_seqscan, enable_custom_sqlscan,
    enable_custom_nestloop, enable_custom_hashjoin, enable_custom_aggregate, enable_custom_append, enable_custom_sort,
    enable_custom_limit, enable_partition_prune, aggregate_ignore_work_mem, enable_snapshot_donor;
int max_custom_indexscan_parallelism, custom_hashjoin_parallelism, custom_nestloop_parallelism,
    custom_aggregate_parallelism, custom_sort_parallelism, custom_batch_size, channel_size;

static bool enable_jemalloc_profile, dump_jemalloc_profile;
static char* data_dir;

/// Refused here, where the host goes on with the old value. An ERROR of the assign hook would end the whole server if
/// the configuration file says so.
static bool check_enable_jemalloc_profile(bool* newval, void**, GucSource) {
  // Switching off is accepted without a look at the allocator, so the default of false passes on a
  // server without profiling.
  if (!*newval || heap_has_profile()) return true;
  GUC_check_errdetail("The server has to start with jemalloc, and with MALLOC_CONF=prof:true.");
  return false;
}

// By now the check hook has accepted the value, so nothing is tested here.
static void assign_enable_jemalloc_profile(bool newval, void*) { set_prof_active(newval); }

static void assign_dump_jemalloc_profile(bool newval, void*) {
  // An ERROR in the postmaster, or while a transaction ends and nothing may interrupt it, would end the whole server.
  // Parallel workers only take over the setting.
  if (!newval || !IsUnderPostmaster || InterruptHoldoffCount > 0 || InitializingParallelWorker) return;
  // Reads the other switch's current value, so profiling has to be switched on before a dump is
  // asked for.
  if (enable_jemalloc_profile)
    dump_profile();
  else
    ereport(WARNING, errmsg("enable_jemalloc_profile = off, nothing will be done."));
}

static void assign_data_dir(const char* newval, void*) {
  // Null means that no directory is given, and the engine isn't told. The default is a real path,
  // so it does reach set_datadir.
  if (newval && !set_datadir(newval))
    ereport(ERROR, errmsg("Failed to set vectorization engine's data dir: %s", newval));
}

struct BoolVariable {
  const char* name;
  // The host keeps this pointer and writes through it for as long as the server runs, so it has to
  // point to a static variable.
  bool* value;
  bool boot;
  const char* description;
  // Null means no hook. These two come last so that plain switches can leave them out.
  GucBoolAssignHook assign = nullptr;
  GucBoolCheckHook check = nullptr;
};

static const BoolVariable switches[] = {
    {"extension.enable_custom_planner", &enable_custom_planner, true,
     "enable custom planner to create pipelined plans"},
    {"extension.enable_custom_indexscan", &enable_custom_indexscan, true,
     "enable custom planner to create pipelined indexscan paths"},
    {"extension.enable_custom_seqscan", &enable_custom_seqscan, true,
     "enable custom planner to create pipelined seqscan paths"},
    {"extension.enable_custom_sqlscan", &enable_custom_sqlscan, true,
     "enable custom planner to create sql based pipelined remote scan paths"},
    {"extension.enable_custom_nestloop", &enable_custom_nestloop, true,
     "enable custom planner to create pipelined nestloop paths"},
    {"extension.enable_custom_hashjoin", &enable_custom_hashjoin, true,
     "enable custom planner to create pipelined hashjoin paths"},
    {"extension.enable_custom_aggregate", &enable_custom_aggregate, true,
     "enable custom planner to create pipelined aggregation paths"},
    {"extension.enable_custom_append", &enable_custom_append, true,
     "enable custom planner to create pipelined append paths"},
    {"extension.enable_custom_sort", &enable_custom_sort, true, "enable custom planner to create pipelined sort paths"},
    {"extension.enable_custom_limit", &enable_custom_limit, true,
     "enable custom planner to create pipelined limit paths"},
    {"extension.enable_partition_prune", &enable_partition_prune, true, "enable partition prune at runtime"},
    {"extension.aggregate_ignore_work_mem", &aggregate_ignore_work_mem, true,
     "Hash aggregation ignore the work_mem limitation"},
    {"extension.enable_snapshot_donor", &enable_snapshot_donor, true,
     "enable snapshot donor to share mvcc read view between multi tasks"},
};

struct IntVariable {
  const char* name;
  // The star belongs to value alone; the other three are plain numbers. The default has to lie
  // between min and max.
  int *value, boot, min, max;
  const char* description;
};

// The numbers are default, minimum and maximum: custom_batch_size starts at 4096 and takes 1024 to
// 10240. The minimum of 1 for the parallelism settings keeps a worker count that is capped by one
// of them from being forced to zero.
static const IntVariable sizes[] = {
    {"extension.max_custom_indexscan_parallelism", &max_custom_indexscan_parallelism, 8, 1, 32,
     "The max parallelism of custom index scan "},
    {"extension.custom_hashjoin_parallelism", &custom_hashjoin_parallelism, 8, 1, 32,
     "The parallelism of  custom hash join"},
    {"extension.custom_nestloop_parallelism", &custom_nestloop_parallelism, 8, 1, 32,
     "The parallelism of  custom nestloop join"},
    {"extension.custom_aggregate_parallelism", &custom_aggregate_parallelism, 8, 1, 32,
     "The parallelism of  custom aggregate"},
    {"extension.custom_sort_parallelism", &custom_sort_parallelism, 4, 1, 32, "The parallelism of  custom sort"},
    {"extension.custom_batch_size", &custom_batch_size, 4096, 1024, 10240,
     "The max size of each the datablock pass between operators"},
    {"extension.channel_size", &channel_size, 10, 1, 10000, "The length of the channel between tasks"},
};

// The dump's hook reads enable_jemalloc_profile, which is therefore listed, and so defined, first.
static const BoolVariable profile_switches[] = {
    {"extension.enable_jemalloc_profile", &enable_jemalloc_profile, false, "enable profile of jemalloc",
     assign_enable_jemalloc_profile, check_enable_jemalloc_profile},
    {"extension.dump_jemalloc_profile", &dump_jemalloc_profile, false, "dump profile of jemalloc",
     assign_dump_jemalloc_profile},
};

static void define(const BoolVariable& variable) {
  // PGC_SUSET lets a superuser change the setting in a running session. The nulls are the long
  // description and the show hook.
  DefineCustomBoolVariable(variable.name, variable.description, nullptr, variable.value, variable.boot, PGC_SUSET, 0,
                           variable.check, variable.assign, nullptr);
}

void register_custom_variables() {
  for (const BoolVariable& variable : switches) define(variable);
  // The ranges are checked by the host, so code that reads these variables can rely on them once
  // they are defined.
  for (const IntVariable& variable : sizes)
    DefineCustomIntVariable(variable.name, variable.description, nullptr, variable.value, variable.boot, variable.min,
                            variable.max, PGC_SUSET, 0, nullptr, nullptr, nullptr);
  for (const BoolVariable& variable : profile_switches) define(variable);
  // A PGC_POSTMASTER setting can be defined only while the server loads its preloaded libraries;
  // the host refuses it later with a fatal error. It is then fixed until the next start, so the
  // directory can't change under a running engine.
  DefineCustomStringVariable("extension.data_dir", " Sets the engine's data directory.", nullptr, &data_dir, "/tmp",
                             PGC_POSTMASTER, 0, nullptr, assign_data_dir, nullptr);
}
