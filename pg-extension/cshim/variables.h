/*
 * Declares plain globals that other code reads directly, without a getter, as the binder of
 * appends does with enable_partition_prune before it takes over the host's pruning. The
 * definitions belong in a source file.
 */
#pragma once
// The module's settings, "extension.NAME" to users.

#include "host/host.h"

extern bool enable_custom_planner;  // the master switch
extern bool enable_custom_indexscan, enable_custom_seqscan, enable_custom_sqlscan, enable_custom_nestloop,
    enable_custom_hashjoin, enable_custom_aggregate, enable_custom_append, enable_custom_sort, enable_custom_limit;
extern bool enable_partition_prune, aggregate_ignore_work_mem, enable_snapshot_donor;
extern int max_custom_indexscan_parallelism, custom_hashjoin_parallelism, custom_nestloop_parallelism,
    custom_aggregate_parallelism, custom_sort_parallelism, custom_batch_size, channel_size;

void register_custom_variables();
