// A library for servers under test: settings that make the planner pick the plan which a test is about.
//
//   SET steering.rows = 'orders=3000000 items=30'   the rows that tables are believed to have
//   SET steering.own_node_cost = 1000000            what each node of the server's own costs more
//
// Loaded between `shards` and `module`: at each hook, the server's paths are there and the module's aren't.

#include <map>
#include <regex>

#include "host/hook.h"
#include "host/host.h"

extern "C" {
#include <catalog/partition.h>
#include <catalog/pg_inherits.h>
}

namespace {

char* believed_rows;
double own_node_cost;

// ---- sizes ----

/// An exception would end the server: `rows_of` must find numbers.
bool check_rows(char** value, void**, GucSource) {
  return std::regex_match(*value, std::regex(R"(\s*([^\s=]+=\d{1,18}(\s+|$))*)"));
}

/// Partitions share their table's rows, unless they are named. Negative if nothing is known.
double rows_of(Oid relation) {
  const std::string name = std::string(" ") + get_rel_name(relation) + "=", all = std::string(" ") + believed_rows;
  if (size_t at = all.find(name); at != all.npos) return std::stod(all.substr(at + name.size()));
  if (!get_rel_relispartition(relation)) return -1;
  Oid parent = get_partition_parent(relation, true);
  return rows_of(parent) / list_length(find_inheritance_children(parent, NoLock));
}

void tell_size(PlannerInfo*, Oid relation, bool, RelOptInfo* rel) {
  constexpr double row_bytes = 100, index_entry_bytes = 40;
  double rows = rows_of(relation);
  if (rows < 0) return;
  rel->tuples = rows;
  rel->pages = BlockNumber(std::ceil(rows * row_bytes / BLCKSZ));
  ListCell* cell;
  foreach (cell, rel->indexlist) {
    IndexOptInfo* index = lfirst_node(IndexOptInfo, cell);
    index->tuples = rows;
    index->pages = index->indisprimary ? rel->pages  // storage nodes keep the rows there
                                       : BlockNumber(std::ceil(rows * index_entry_bytes / BLCKSZ));
  }
}

// ---- the costs of the server's own nodes ----

/// The paths that have been charged, with their costs since. One that has been freed may have given another its place.
std::map<Path*, Cost> charged;

bool is_of_module(Path* path) {
  if (IsA(path, ProjectionPath)) return is_of_module(reinterpret_cast<ProjectionPath*>(path)->subpath);
  return IsA(path, CustomPath);
}

void charge(RelOptInfo* rel) {
  ListCell* cell;
  foreach (cell, rel->pathlist) {
    Path* path = static_cast<Path*>(lfirst(cell));
    if (own_node_cost == 0 || is_of_module(path)) continue;
    if (charged.contains(path) && charged[path] == path->total_cost) continue;
    path->startup_cost += own_node_cost;
    charged[path] = path->total_cost += own_node_cost;
  }
}

void charge_scans(PlannerInfo*, RelOptInfo* rel, Index, RangeTblEntry*) { charge(rel); }
void charge_joins(PlannerInfo*, RelOptInfo* rel, RelOptInfo*, RelOptInfo*, JoinType, JoinPathExtraData*) {
  charge(rel);
}
void charge_upper(PlannerInfo*, UpperRelationKind, RelOptInfo*, RelOptInfo* rel, void*) { charge(rel); }

}  // namespace

extern "C" {
PG_MODULE_MAGIC;

void _PG_init() {
  DefineCustomStringVariable("steering.rows", "The rows that tables are believed to have: TABLE=ROWS ...", nullptr,
                             &believed_rows, "", PGC_USERSET, 0, check_rows, nullptr, nullptr);
  DefineCustomRealVariable("steering.own_node_cost", "What each node of the server's own costs more.", nullptr,
                           &own_node_cost, 0, 0, 1e10, PGC_USERSET, 0, nullptr, nullptr, nullptr);
  put_on<tell_size>(get_relation_info_hook);
  put_on<charge_scans>(set_rel_pathlist_hook);
  put_on<charge_joins>(set_join_pathlist_hook);
  put_on<charge_upper>(create_upper_paths_hook);
}
}
