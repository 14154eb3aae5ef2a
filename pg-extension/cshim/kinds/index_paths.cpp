// The paths of index scans: for each index one with the table's own restrictions, and one for each set of other
// relations whose join clauses can narrow it.

#include <algorithm>
#include <cmath>
#include <initializer_list>

#include "cshim/kinds/custom_indexscan.h"
#include "cshim/kinds/custom_motion.h"
#include "cshim/planning/clauses.h"
#include "cshim/planning/hooks.h"
#include "exports.h"

using Kind = CustomNode<CustomIndexScan>;

/// Restrictions that bound the first columns of an index, and the column of each.
struct IndexQuals {
  List *clauses = NIL, *columns = NIL;
};

// ---- costs ----

/// How many entries lie between the bounds. A column narrows them only if those before it are fixed by equalities.
static double entries_read(PlannerInfo* root, IndexOptInfo* index, IndexQuals quals) {
  int equality = index->relam == HASH_AM_OID ? int(HTEqualStrategyNumber) : int(BTEqualStrategyNumber);
  int fixed_columns = 0;
  List* bounds = NIL;
  ListCell *clause, *column;
  forboth(clause, quals.clauses, column, quals.columns) {
    int position = lfirst_int(column);
    if (position > fixed_columns) break;
    Oid op = reinterpret_cast<OpExpr*>(lfirst_node(RestrictInfo, clause)->clause)->opno;
    if (get_op_opfamily_strategy(op, index->opfamily[position]) == equality) fixed_columns = position + 1;
    bounds = lappend(bounds, lfirst(clause));
  }
  if (index->unique && fixed_columns == index->nkeycolumns) return 1;
  return clauselist_selectivity(root, bounds, int(index->rel->relid), JOIN_INNER, nullptr) * index->rel->tuples;
}

/// Those of the index, and unless it has all columns, those of the table that so many rows at random lie on.
static double pages_read(const IndexOptInfo* index, double entries, bool index_only) {
  double table_pages = index->rel->pages;
  if (index->tuples <= 1 || (index_only ? index->pages : table_pages) <= 1) return index_only ? 1 : 2;
  double index_pages = std::ceil(entries / index->tuples * index->pages);
  if (index_only) return index_pages;
  return index_pages + std::max(0.0, table_pages * (1 - std::pow(1 - 1 / table_pages, entries)));
}

static void cost_custom_indexpath(PlannerInfo* root, IndexOptInfo* index, Path* path, const IndexScanPrivate& scan,
                                  double entries) {
  double random_cost, sequential_cost, pages = pages_read(index, entries, scan.indexOnly);
  get_tablespace_page_costs(index->reltablespace, &random_cost, &sequential_cost);
  Cost disk = scan.indexOnly ? random_cost + std::max(pages - 1, 0.0) * sequential_cost : random_cost * pages;

  List* filters = extract_nonindex_conditions(index->indrestrictinfo, scan.indexquals);
  if (path->param_info)
    filters = list_concat(filters, extract_nonindex_conditions(path->param_info->ppi_clauses, scan.indexquals));
  QualCost filter;
  cost_qual_eval(&filter, filters, root);
  int lookups = scan.indexOnly ? 1 : 2;  // the second goes through the primary key
  Cost per_entry = engine_cpu_share * filter.per_tuple + list_length(scan.indexquals) * cpu_operator_cost +
                   lookups * cpu_index_tuple_cost;

  path->rows = path->param_info ? path->param_info->ppi_rows : index->rel->rows;
  path->total_cost = disk / std::max(scan.parallelism, 1) + entries * per_entry;
  path->startup_cost = first_block_cost(path->total_cost, path->rows);
}

// ---- the paths of one set of clauses ----

/// The clauses that the engine can use, as far as every column has one. Adds the relations that they need to `outer`.
static IndexQuals usable_clauses(IndexOptInfo* index, const IndexClauseSet& set, Relids* outer) {
  IndexQuals usable, expanded;
  Relation relation = index_open(index->indexoid, NoLock);
  for (int column = 0; column < index->nkeycolumns; column++) {
    Oid type = TupleDescAttr(RelationGetDescr(relation), column)->atttypid;
    if (!custom_support_key_comparator(type, index->indexcollations[column])) break;
    int before = list_length(usable.clauses);
    for (RestrictInfo* clause : each<RestrictInfo>(set.indexclauses[column])) {
      if (!custom_support_expr(as_node(clause->clause))) continue;
      usable = {lappend(usable.clauses, clause), lappend_int(usable.columns, column)};
      *outer = bms_add_members(*outer, clause->clause_relids);
    }
    if (list_length(usable.clauses) == before) break;
  }
  index_close(relation, NoLock);
  expand_indexqual_conditions(index, usable.clauses, usable.columns, &expanded.clauses, &expanded.columns);
  return expanded;
}

/// The order in which executors deliver an index, whatever it was declared with.
static List* order_of(PlannerInfo* root, IndexOptInfo* index) {
  for (int column = 0; column < index->nkeycolumns && index->reverse_sort; column++) {
    Oid collation = index->indexcollations[column];
    if (index->reverse_sort[column] || index->nulls_first[column]) return NIL;
    if (collation && !custom_support_key_comparator(TEXTOID, collation)) return NIL;
  }
  return truncate_useless_pathkeys(root, index->rel, build_index_pathkeys(root, index, ForwardScanDirection));
}

static void build_custom_indexpaths(PlannerInfo* root, IndexOptInfo* index, const IndexClauseSet& set) {
  RelOptInfo* rel = index->rel;
  Relids outer_relids = bms_copy(rel->lateral_relids);
  IndexQuals quals = usable_clauses(index, set, &outer_relids);
  ParamPathInfo* outer = get_baserel_parampathinfo(root, rel, bms_del_member(outer_relids, int(rel->relid)));
  if (!custom_support_outer_clauses(outer)) return;

  List* order = has_useful_pathkeys(root, rel) ? order_of(root, index) : NIL;
  bool index_only = check_index_only(root, rel, index);
  if (!quals.clauses && !order && !index_only) return;

  double entries = entries_read(root, index, quals);
  auto add = [&](List* pathkeys, int parallelism) {
    IndexScanPrivate scan = {index->indexoid, index_only, parallelism, quals.clauses, NIL};
    CustomPath* path = Kind::new_path(rel, rel->reltarget, NIL);
    path->path.param_info = outer;
    path->path.pathkeys = pathkeys;
    path->custom_private = encode_private(scan);
    cost_custom_indexpath(root, index, &path->path, scan, entries);
    add_remote_custom_path(rel, &path->path);
  };
  add(order, 0);
  // Workers that share an index deliver it in no order.
  double pages = pages_read(index, entries, index_only);
  if (index_only && pages > pages_per_worker) add(NIL, scan_parallelism(pages));
}

// ---- the sets of outer relations ----

/// The clauses that match an index, and the sets of relations for which its paths have been built.
struct IndexMatches {
  IndexOptInfo* index;
  IndexClauseSet restrictions, joins, equivalences;
  List* considered;
  int clauses_seen;
};

static void build_indexpaths_with_outerelids(PlannerInfo* root, IndexMatches& matches, Relids relids) {
  if (has_set(matches.considered, relids)) return;
  IndexClauseSet set = {};
  for (int column = 0; column < matches.index->nkeycolumns; column++) {
    List*& clauses = set.indexclauses[column];
    for (RestrictInfo* clause : each<RestrictInfo>(matches.joins.indexclauses[column]))
      if (bms_is_subset(clause->clause_relids, relids)) clauses = lappend(clauses, clause);
    for (RestrictInfo* clause : each<RestrictInfo>(matches.equivalences.indexclauses[column])) {
      if (!bms_is_subset(clause->clause_relids, relids)) continue;
      clauses = lappend(clauses, clause);
      break;  // the others say the same
    }
    clauses = list_concat(clauses, list_copy(matches.restrictions.indexclauses[column]));
    set.nonempty |= clauses != NIL;
  }
  if (set.nonempty) build_custom_indexpaths(root, matches.index, set);
  matches.considered = lcons(relids, matches.considered);
}

/// Whether these relations already bring a clause that says the same.
static bool eclass_already_used(const RestrictInfo* clause, Relids relids, List* clauses) {
  if (!clause->parent_ec) return false;
  for (RestrictInfo* other : each<RestrictInfo>(clauses))
    if (other->parent_ec == clause->parent_ec && bms_is_subset(other->clause_relids, relids)) return true;
  return false;
}

/// Tries the relations of each clause alone, and together with each set that was tried before.
static void consider_join_clauses(PlannerInfo* root, IndexMatches& matches, List* clauses) {
  constexpr int most_sets_per_clause = 10;
  matches.clauses_seen += list_length(clauses);
  for (RestrictInfo* clause : each<RestrictInfo>(clauses)) {
    Relids own = clause->clause_relids;
    if (!custom_support_expr(as_node(clause->clause)) || has_set(matches.considered, own)) continue;
    for (Relids earlier : each<Bitmapset>(list_copy(matches.considered))) {  // it grows meanwhile
      if (bms_subset_compare(own, earlier) != BMS_DIFFERENT || eclass_already_used(clause, earlier, clauses)) continue;
      if (list_length(matches.considered) >= most_sets_per_clause * matches.clauses_seen) break;
      build_indexpaths_with_outerelids(root, matches, bms_union(own, earlier));
    }
    build_indexpaths_with_outerelids(root, matches, own);
  }
}

static void add_paths_of_index(PlannerInfo* root, IndexOptInfo* index) {
  IndexMatches matches = {};
  matches.index = index;
  match_restriction_clauses_to_index(index->rel, index, &matches.restrictions);
  build_custom_indexpaths(root, index, matches.restrictions);

  // A join of partitions would have the path refer to a partition, and can't do that in its private list.
  if (enable_partitionwise_join && IS_OTHER_REL(index->rel)) return;
  List* or_clauses = NIL;
  match_join_clauses_to_index(root, index->rel, index, &matches.joins, &or_clauses);
  match_eclass_clauses_to_index(root, index, &matches.equivalences);
  for (int column = 0; column < index->nkeycolumns; column++)
    for (IndexClauseSet* set : {&matches.joins, &matches.equivalences})
      consider_join_clauses(root, matches, set->indexclauses[column]);
}

/// That is the one which a scan reads where rows are only counted.
static bool can_read_first_column(const IndexOptInfo* index) {
  Relation relation = index_open(index->indexoid, NoLock);
  Oid type = TupleDescAttr(RelationGetDescr(relation), 0)->atttypid;
  index_close(relation, NoLock);
  return can_read_type(type);
}

/// Whether it is in the order that storage nodes know. Users may have defined others.
static bool has_usual_order(const IndexOptInfo* index) {
  return std::all_of(index->opfamily, index->opfamily + index->nkeycolumns,
                     [](Oid order) { return order < FirstNormalObjectId; });
}

static bool can_read(const IndexOptInfo* index) {
  return (index->relam == BTREE_AM_OID || index->relam == HASH_AM_OID) && index->nkeycolumns <= INDEX_MAX_KEYS &&
         (!index->indpred || index->predOK) && !index->indexprs && has_usual_order(index);
}

static void custom_indexscan_add_path(PlannerInfo* root, RelOptInfo* rel, Index, RangeTblEntry* rte) {
  if (!enable_custom_indexscan || !rel->indexlist || !can_scan(rel, rte)) return;
  bool reads_columns = columns_read(rel);
  for (IndexOptInfo* index : each<IndexOptInfo>(rel->indexlist))
    if (can_read(index) && (reads_columns || can_read_first_column(index))) add_paths_of_index(root, index);
  mark_has_pseudo_constant(root, rel, rel->baserestrictinfo);
  add_motions<CustomIndexScan>(rel);
}

void register_set_rel_indexpathlist_hook() { install_hook<custom_indexscan_add_path>(set_rel_pathlist_hook); }

List* get_custom_indexscan_indexclause(Path* path) {
  Assert(Kind::is_path(path));
  return decode_private<IndexScanPrivate>(as_custom(path)->custom_private).indexquals;
}

Path* reparameterize_custom_indexscan_path(PlannerInfo* root, Path* path, Relids required_outer) {
  Assert(Kind::is_path(path) && bms_is_subset(PATH_REQ_OUTER(path), required_outer));
  Path* copy = copy_custom_path(path);
  copy->param_info = get_baserel_parampathinfo(root, path->parent, required_outer);
  return custom_support_outer_clauses(copy->param_info) ? copy : nullptr;
}
