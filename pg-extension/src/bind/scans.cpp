/*
 * Builds the tasks that read tables, in order or through an index. Each entry point fills in what
 * is particular to its scan and passes it to `finish_scan`, which adds the read columns, filters,
 * target list and snapshot donor before the builder finishes the task. An index scan with keys
 * also gets comparators, which the keys' columns determine.
 */
#include "plan/indexscan/indexscan.hpp"
#include "plan/seqscan.hpp"
#include "src/bind/bind.hpp"
#include "src/comparator.hpp"
#include "src/sys/setjump.hpp"
#include "src/types.hpp"

namespace engine {

/// Fills in what both scans have.
template <class Scan>
static Task finish_scan(Scan scan, const char* name, const TableScanState* state, TaskBuilder& task) {
  // The shard comes down from above in `task.place`. The snapshot donor is looked up by it, so a
  // scan without one is refused.
  const ShardNode* shard = task.place.shard;
  if (!shard) throw Error::internal("Missing Motion node on top of " + std::string(name));
  for (const FormData_pg_attribute* column : each<FormData_pg_attribute>(state->read_columns))
    scan.read_fields.emplace_back(make_string(NameStr(column->attname)), column_type(column->atttypid));
  scan.quals = task.quals(state->quals);
  scan.targetlist = task.targetlist(state->target_list);
  // The motion's shard is the table's, and the one that counts for a table that every shard has.
  scan.snapshot_donor = host_call([&] { return get_mysql_snapshot_donor_thread(shard->shard, shard->node); });
  return task.finish(std::move(scan));
}

Task bind_custom_seqscan(const CustomSeqScanState* state, TaskBuilder& task) {
  SeqScan scan;
  scan.schema = make_string(state->db);
  scan.table = make_string(state->table);
  scan.parallelism = state->parallelism;
  return finish_scan(std::move(scan), "SeqScan", state, task);
}

static ScanKeys bind_scan_keys(const CustomIndexScanState* state, TaskBuilder& task) {
  ScanKeys keys;
  int columns = 0;
  for (const CustomIndexKey* key : each<CustomIndexKey>(state->scanKeys)) {
    Expr argument = task.expression(key->argument);
    keys.scankeys.push_back(
        {{uint64_t(key->attno)}, {column_type(key->typid)}, numbered_strategy(key->strategy), {argument}});
    // The largest `attno` becomes the number of comparators: keys with 1 and 3 give 3, for the
    // index parts at 0, 1 and 2. So a column between two keys has its comparator too, and the
    // position in `comparators` stays that in the index.
    columns = std::max(columns, key->attno);
  }
  for (int i = 0; i < columns; i++) {
    auto* column = list_nth_node(FormData_pg_attribute, state->index_parts, i);
    keys.comparators.push_back(to_keycomparator(column->atttypid, column->attcollation));
    // Null means that the engine has no order for this type or collation.
    if (!keys.comparators.back())
      fault("unsupported key comparator for column \"" + std::string(NameStr(column->attname)) + '"');
  }
  return keys;
}

Task build_custom_indexscan(const CustomIndexScanState* state, TaskBuilder& task) {
  IndexScan scan;
  scan.index = {make_string(state->db), make_string(state->table), make_string(state->index), {}};
  for (const FormData_pg_attribute* column : each<FormData_pg_attribute>(state->index_parts))
    scan.index.columns.push_back(make_string(NameStr(column->attname)));
  if (state->scanKeys) scan.scankeys = bind_scan_keys(state, task);
  scan.index_only = state->indexOnly;
  scan.parallelism = state->parallelism;
  return finish_scan(std::move(scan), "IndexScan", state, task);
}

}  // namespace engine
