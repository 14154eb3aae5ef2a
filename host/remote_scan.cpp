// The server's own scan of a sharded table: SQL to its storage node.
//
// The server also keeps a copy of each table's rows, for its statistics. It answers from that copy what only rows of
// its own have (system columns, whole rows, samples), and on request everything.

#include "host/hook.h"
#include "host/host.h"
#include "host/remote_sql.h"
#include "host/storage_connection.h"

void define_shards();

namespace {

bool answer_from_copy;

// ---- path and plan ----

Node* create_state(CustomScan* plan);
constexpr CustomScanMethods scan_methods = {"Remote Scan", create_state};

Plan* plan_scan(PlannerInfo* root, RelOptInfo* rel, CustomPath* path, List* tlist, List* clauses, List*) {
  RemotePlan* plan = reinterpret_cast<RemotePlan*>(newNode(sizeof(RemotePlan), T_RemotePlan));
  // The planner gives none where it will set a list of its own.
  plan->scan.plan.targetlist = tlist ? tlist : make_tlist_from_pathtarget(path->path.pathtarget);
  plan->scan.plan.qual = extract_actual_clauses(clauses, false);
  plan->scan.scanrelid = rel->relid;
  plan->flags = path->flags;
  plan->methods = &scan_methods;
  write_remote_sql(root, plan);
  // What follows a `CustomScan` is for extensions that plan on; a copy of the plan has only this.
  plan->custom_exprs = plan->params;
  plan->custom_private = list_make2(makeString(plan->prepared_sql), plan->param_locations);
  ListCell* cell;
  foreach (cell, plan->scan_list) {
    AttrNumber number = AttrNumber(foreach_current_index(cell) + 1);
    plan->custom_scan_tlist =
        lappend(plan->custom_scan_tlist, makeTargetEntry(static_cast<Expr*>(lfirst(cell)), number, nullptr, false));
  }
  return &plan->scan.plan;
}

constexpr CustomPathMethods path_methods = {"Remote Scan", plan_scan, nullptr};

// ---- costs ----

constexpr Cost statement_cost = 10;   // of sending one to a storage node and waiting for its answer
constexpr Cost byte_cost = 0.003;     // of a row, on its way as texts
constexpr Cost row_fetch_cost = 0.2;  // of finding a row by its key, beside reading its page

/// The restrictions that the storage node checks. The others stay with the server, which gets all rows that these
/// leave.
List* restrictions_at_node(PlannerInfo* root, const RelOptInfo* rel) {
  List* checked = NIL;
  ListCell* cell;
  foreach (cell, rel->baserestrictinfo)
    if (node_checks(root, rel->relid, reinterpret_cast<Node*>(lfirst_node(RestrictInfo, cell)->clause)))
      checked = lappend(checked, lfirst(cell));
  return checked;
}

/// The restrictions that bound an index: those on single columns of it, if the first one is among these.
List* bounds_of(const IndexOptInfo* index, List* restrictions) {
  List* bounds = NIL;
  bool bounds_first_column = false;
  ListCell* cell;
  foreach (cell, restrictions) {
    Bitmapset* columns = nullptr;
    pull_varattnos(reinterpret_cast<Node*>(lfirst_node(RestrictInfo, cell)->clause), index->rel->relid, &columns);
    int column;
    if (!bms_get_singleton_member(columns, &column)) continue;
    const int *keys = index->indexkeys, *end = keys + index->nkeycolumns,
              *key = std::find(keys, end, column + FirstLowInvalidHeapAttributeNumber);
    if (key != end) bounds = lappend(bounds, lfirst(cell));
    bounds_first_column |= key == keys;
  }
  return bounds_first_column ? bounds : NIL;
}

/// A node has the table's indexes too, and finds the best way by itself. If the index doesn't hold all that is asked
/// for, each row has to be fetched by its key. For an OR it merges what it finds for each side.
Cost cost_at_node(PlannerInfo* root, RelOptInfo* rel, List* restrictions, const Path* whole_table) {
  Cost least = whole_table->total_cost;
  ListCell* cell;
  foreach (cell, rel->indexlist) {
    IndexOptInfo* index = lfirst_node(IndexOptInfo, cell);
    List* bounds = bounds_of(index, restrictions);
    if (!bounds) continue;
    double share = clauselist_selectivity(root, bounds, 0, JOIN_INNER, nullptr);
    Cost cost = share * (whole_table->total_cost - whole_table->startup_cost);
    if (!check_index_only(root, rel, index)) {
      double rows = share * rel->tuples;
      cost += row_fetch_cost * rows + random_page_cost * index_pages_fetched(rows, rel->pages, index->pages, root);
    }
    least = std::min(least, cost);
  }
  foreach (cell, restrictions) {
    const BoolExpr* either = reinterpret_cast<BoolExpr*>(lfirst_node(RestrictInfo, cell)->orclause);
    if (!either) continue;
    Cost cost = 0;
    ListCell* side;
    foreach (side, either->args)
      cost += cost_at_node(root, rel, make_ands_implicit(static_cast<Expr*>(lfirst(side))), whole_table);
    least = std::min(least, cost);
  }
  return least;
}

// ---- the offer ----

bool needs_own_rows(const RelOptInfo* rel, const RangeTblEntry* rte) {
  if (rte->tablesample) return true;
  Bitmapset* columns = nullptr;
  for (List* exprs : {rel->reltarget->exprs, extract_actual_clauses(rel->baserestrictinfo, false)})
    pull_varattnos(reinterpret_cast<Node*>(exprs), rel->relid, &columns);
  int first = bms_next_member(columns, -1);
  return first >= 0 && first + FirstLowInvalidHeapAttributeNumber <= 0;
}

void offer_scan(PlannerInfo* root, RelOptInfo* rel, Index, RangeTblEntry* rte) {
  if (rte->rtekind != RTE_RELATION || rte->inh || !rel->relshardid || is_dummy_rel(rel)) return;
  if (rel->fdwroutine) return;  // a foreign table has its server in the shard's place
  if (answer_from_copy || needs_own_rows(rel, rte)) return;
  RemotePath* path = reinterpret_cast<RemotePath*>(newNode(sizeof(RemotePath), T_RemotePath));
  const Path* whole_table = create_seqscan_path(root, rel, rel->lateral_relids, 0);
  path->path = *whole_table;
  path->path.type = T_CustomPath;
  path->path.pathtype = T_CustomScan;
  path->path.parallel_safe = false;
  List* checked = restrictions_at_node(root, rel);
  double rows_sent = clauselist_selectivity(root, checked, 0, JOIN_INNER, nullptr) * rel->tuples;
  path->path.startup_cost = statement_cost;
  path->path.total_cost = statement_cost + cost_at_node(root, rel, checked, whole_table) +
                          (cpu_tuple_cost + byte_cost * rel->reltarget->width) * rows_sent;
  path->flags = CUSTOMPATH_SUPPORT_PROJECTION | RemotePath::flag;
  path->methods = &path_methods;
  rel->pathlist = rel->partial_pathlist = NIL;
  add_path(rel, &path->path);
}

// ---- execution ----

struct RemoteScanState : CustomScanState {
  const char* sql;
  List *param_locations, *param_states;
  MemoryContext answer_context;
  const char* answered_sql;  // null before the first scan
  st_mysql_res* answer;
  bool started;
  FmgrInfo* inputs;  // for each column, what makes a value of its text
  Oid* input_params;
};

RemoteScanState* as_remote(CustomScanState* node) { return static_cast<RemoteScanState*>(node); }

void begin_scan(CustomScanState* node, EState* estate, int) {
  RemoteScanState* state = as_remote(node);
  const CustomScan* plan = reinterpret_cast<CustomScan*>(node->ss.ps.plan);
  state->sql = strVal(linitial(plan->custom_private));
  state->param_locations = lsecond_node(List, plan->custom_private);
  state->param_states = ExecInitExprList(plan->custom_exprs, &node->ss.ps);
  state->answer_context = AllocSetContextCreate(estate->es_query_cxt, "answer of a storage node", ALLOCSET_SMALL_SIZES);
  TupleDesc columns = node->ss.ss_ScanTupleSlot->tts_tupleDescriptor;
  state->inputs = static_cast<FmgrInfo*>(palloc(columns->natts * sizeof(FmgrInfo)));
  state->input_params = static_cast<Oid*>(palloc(columns->natts * sizeof(Oid)));
  for (int i = 0; i < columns->natts; i++) {
    Oid input;
    getTypeInputInfo(TupleDescAttr(columns, i)->atttypid, &input, &state->input_params[i]);
    fmgr_info(input, &state->inputs[i]);
  }
}

/// A rescan that would send the same statement again reads the last answer again.
void start(RemoteScanState* state) {
  char* sql =
      remote_sql_with_values(state->sql, state->param_locations, state->param_states, state->ss.ps.ps_ExprContext);
  sql = pg_server_to_any(sql, int(strlen(sql)), PG_UTF8);
  state->started = true;
  if (state->answered_sql && strcmp(sql, state->answered_sql) == 0) return rewind_answer(state->answer);
  state->answered_sql = nullptr;
  MemoryContextReset(state->answer_context);
  MemoryContext old_context = MemoryContextSwitchTo(state->answer_context);
  Oid shard = state->ss.ss_currentRelation->rd_rel->relshardid;
  if (shard == AnyShard) shard = GetRandomShard();
  state->answer = run_sql(GetAsyncStmtInfoNode(shard, GetShardMasterNodeId(shard), false, true)->conn, sql);
  state->answered_sql = pstrdup(sql);
  MemoryContextSwitchTo(old_context);
}

TupleTableSlot* next_slot(ScanState* node) {
  RemoteScanState* state = as_remote(reinterpret_cast<CustomScanState*>(node));
  TupleTableSlot* slot = ExecClearTuple(node->ss_ScanTupleSlot);
  MemoryContext old_context = MemoryContextSwitchTo(node->ps.ps_ExprContext->ecxt_per_tuple_memory);
  if (!state->started) start(state);
  if (char** row = next_row(state->answer)) {
    for (int i = 0; i < slot->tts_tupleDescriptor->natts; i++) {
      const FormData_pg_attribute* column = TupleDescAttr(slot->tts_tupleDescriptor, i);
      char* text = row[i] ? pg_any_to_server(row[i], int(strlen(row[i])), PG_UTF8) : nullptr;
      // The connection's times are in UTC, the session's may not be.
      if (text && column->atttypid == TIMESTAMPTZOID) text = psprintf("%s+00", text);
      slot->tts_isnull[i] = !text;
      slot->tts_values[i] = InputFunctionCall(&state->inputs[i], text, state->input_params[i], column->atttypmod);
    }
    ExecStoreVirtualTuple(slot);
  }
  MemoryContextSwitchTo(old_context);
  return slot;
}

TupleTableSlot* run_scan(CustomScanState* node) {
  return ExecScan(&node->ss, next_slot, [](ScanState*, TupleTableSlot*) { return true; });
}

void end_scan(CustomScanState* node) { MemoryContextDelete(as_remote(node)->answer_context); }

void rescan(CustomScanState* node) {
  ExecScanReScan(&node->ss);
  as_remote(node)->started = false;
}

void explain_scan(CustomScanState* node, List*, ExplainState* es) {
  if (es->verbose) ExplainPropertyText("Remote SQL", as_remote(node)->sql, es);
}

constexpr CustomExecMethods exec_methods = {.CustomName = "Remote Scan",
                                            .BeginCustomScan = begin_scan,
                                            .ExecCustomScan = run_scan,
                                            .EndCustomScan = end_scan,
                                            .ReScanCustomScan = rescan,
                                            .ExplainCustomScan = explain_scan};

Node* create_state(CustomScan*) {
  RemoteScanState* state = reinterpret_cast<RemoteScanState*>(newNode(sizeof(RemoteScanState), T_CustomScanState));
  state->methods = &exec_methods;
  return reinterpret_cast<Node*>(state);
}

// ---- what the planner is told of a table ----

void add_shard_and_keys(PlannerInfo*, Oid relation, bool, RelOptInfo* rel) {
  if (rel->fdwroutine) return;
  Relation table = relation_open(relation, NoLock);
  rel->relshardid = table->rd_rel->relshardid;
  relation_close(table, NoLock);
  if (!rel->relshardid) return;
  ListCell* cell;
  foreach (cell, rel->indexlist) {
    IndexOptInfo* index = lfirst_node(IndexOptInfo, cell);
    Relation opened = index_open(index->indexoid, NoLock);
    index->indisprimary = opened->rd_index->indisprimary;
    index_close(opened, NoLock);
  }
}

}  // namespace

extern "C" {
PG_MODULE_MAGIC;

void _PG_init() {
  define_shards();
  DefineCustomBoolVariable("shards.answer_from_copy", "Answers from the server's copy of the sharded tables.", nullptr,
                           &answer_from_copy, false, PGC_USERSET, 0, nullptr, nullptr, nullptr);
  RegisterCustomScanMethods(&scan_methods);
  put_on<add_shard_and_keys>(get_relation_info_hook);
  put_on<offer_scan>(set_rel_pathlist_hook);
}
}
