/*
 * Builds, at compile time, an array indexed by node tag that tells the name, size and fields of a
 * node. Each TYPE line, or a shorthand for it, turns a list of members into Field entries, whose
 * kind follows from the member's C++ type, and specialises description for one tag. all_types
 * gathers these in the order of the tags, and node_type looks them up. Copying and comparing go by
 * the result, so a member left out of a list here is neither deep-copied nor compared.
 */
#include "host/nodes/node_table.hpp"

#include <array>
#include <type_traits>
#include <utility>

#include "host/nodes/own_plans.hpp"

namespace host {
namespace {

// Any pointer other than to characters or a Bitmapset counts as a Node. Such a member may be
// listed only if it points to something with a node tag, because copyObjectImpl and equal read the
// tag behind it.
template <typename Member>
consteval FieldKind kind_of() {
  using Target = std::remove_const_t<std::remove_pointer_t<Member>>;
  if (std::is_floating_point_v<Member>) return FieldKind::Number;
  if (!std::is_pointer_v<Member>) return FieldKind::Scalar;
  if (std::is_same_v<Target, char>) return FieldKind::Text;
  if (std::is_same_v<Target, Bitmapset>) return FieldKind::Set;
  return FieldKind::Node;
}

// FIELDS(Type, a, b, c) is the three entries {…a…}, {…b…}, {…c…}.
#define PARENS ()
// A macro isn't expanded inside its own expansion, so EACH can't simply repeat itself. Every
// EXPAND level makes the preprocessor scan the text again, and each scan can release a further
// member. The sixteen innermost scans are enough for the longest list here, the thirteen fields of
// Plan; a much longer list would need another level.
#define EXPAND(...) EXPAND2(EXPAND2(EXPAND2(EXPAND2(__VA_ARGS__))))
#define EXPAND2(...) EXPAND1(EXPAND1(EXPAND1(EXPAND1(__VA_ARGS__))))
#define EXPAND1(...) __VA_ARGS__
#define FIELDS(Type, ...) EXPAND(EACH(Type, __VA_ARGS__))
// EACH_AGAIN stands apart from its parentheses, so it becomes a call only in the next scan.
// __VA_OPT__ drops it after the last member, which ends the repetition.
#define EACH(Type, member, ...) FIELD(Type, member) __VA_OPT__(EACH_AGAIN PARENS(Type, __VA_ARGS__))
#define EACH_AGAIN() EACH
// Works on a member expression instead of a plain name, so nested ones such as join.jointype are
// possible. The doubled parentheses make decltype yield a reference, which is then removed.
#define FIELD(Type, member)                                                                                       \
  {#member, kind_of<std::remove_reference_t<decltype((std::declval<Type&>().member))>>(), offsetof(Type, member), \
   sizeof(std::declval<Type&>().member)},

// What a tag without a TYPE line gets: its name is null, and node_type recognises it by that.
template <NodeTag>
constexpr NodeType description{};

// Tag and Type are separate because several tags can share a struct: Sort, Unique and Agg are all
// OrderingPlan, yet each needs its own entry.
#define TYPE(Tag, Type, expression, inherited, ...)             \
  constexpr Field Tag##_fields[] = {FIELDS(Type, __VA_ARGS__)}; \
  template <>                                                   \
  constexpr NodeType description<T_##Tag> = {#Tag, sizeof(Type), expression, inherited, Tag##_fields};

constexpr std::span<const Field> none;
#define EXPRESSION(Type, ...) TYPE(Type, Type, true, none, __VA_ARGS__)
#define RECORD(Type, ...) TYPE(Type, Type, false, none, __VA_ARGS__)

// Both tags use Value, but each lists only the val member that its maker sets. Thus only a
// T_String has its text duplicated and compared as text.
TYPE(Integer, Value, true, none, val.ival)
TYPE(String, Value, true, none, val.str)

EXPRESSION(Var, varno, varattno, vartype, vartypmod, varcollid, varlevelsup)
EXPRESSION(Const, consttype, consttypmod, constcollid, constlen, constisnull, constbyval)  // the value: see its users
EXPRESSION(Param, paramkind, paramid, paramtype, paramtypmod, paramcollid)
EXPRESSION(Aggref, aggfnoid, aggtype, aggcollid, inputcollid, aggargtypes, args, aggorder, aggdistinct, aggfilter,
           aggstar, aggsplit)
EXPRESSION(FuncExpr, funcid, funcresulttype, funccollid, inputcollid, args)
EXPRESSION(OpExpr, opno, opresulttype, opcollid, inputcollid, args)
EXPRESSION(BoolExpr, boolop, args)
EXPRESSION(RelabelType, arg, resulttype, resulttypmod, resultcollid)
EXPRESSION(CoalesceExpr, coalescetype, coalescecollid, args)
EXPRESSION(NullTest, arg, nulltesttype)
EXPRESSION(SubPlan, subLinkType, testexpr, plan_id, plan_name, firstColType, firstColTypmod, firstColCollation,
           setParam, parParam, args)
EXPRESSION(PlaceHolderVar, phexpr, phrels, phid, phlevelsup)
EXPRESSION(TargetEntry, expr, resno, resname, ressortgroupref, resjunk)
EXPRESSION(RestrictInfo, clause, is_pushed_down, can_join, pseudoconstant, leakproof, security_level, clause_relids,
           required_relids, outer_relids, nullable_relids, left_relids, right_relids)
EXPRESSION(NestLoopParam, paramno, paramval)
EXPRESSION(SortGroupClause, tleSortGroupRef, sortop, nulls_first, hashable)
EXPRESSION(PartitionPruneStepOp, step.step_id, opstrategy, exprs, cmpfns, nullkeys)
EXPRESSION(PartitionPruneStepCombine, step.step_id, combineOp, source_stepids)

RECORD(RangeTblEntry, rtekind, relid, relkind, eref, subquery, inh, updatedCols)
RECORD(RangeTblRef, rtindex)
RECORD(JoinExpr, jointype, larg, rarg, quals)
RECORD(SetOperationStmt, op, all, larg, rarg, colTypes, colTypmods, colCollations)
RECORD(SubLink, subLinkType, testexpr, subselect)
RECORD(Query, rtable, jointree, quals, targetList, hasAggs, groupClause, groupingSets, havingQual, sortClause,
       limitOffset, limitCount, setOperations)
RECORD(PlannedStmt, planTree, rtable, subplans, paramExecTypes)

constexpr Field plan_fields[] = {FIELDS(Plan, startup_cost, total_cost, plan_rows, plan_width, parallel_aware,
                                        parallel_safe, targetlist, qual, lefttree, righttree, initPlan, extParam,
                                        allParam)};
// The offsets in plan_fields are those within Plan, so Plan must be at the very start of every
// struct described this way.
#define PLAN(Type, ...) TYPE(Type, Type, false, plan_fields, __VA_ARGS__)
PLAN(Result, resconstantqual)
PLAN(Append, appendplans, part_prune_infos)
PLAN(SeqScan, scanrelid)
PLAN(SubqueryScan, scan.scanrelid, subplan)
PLAN(RemotePlan, scan.scanrelid, scan_list, prepared_sql, params, param_locations)
PLAN(CustomScan, scan.scanrelid, flags, custom_plans, custom_exprs, custom_private, custom_scan_tlist)
PLAN(NestLoop, join.jointype, join.inner_unique, join.joinqual, nestParams)
PLAN(Agg, keys)
PLAN(Sort, keys)
PLAN(Unique, keys)
PLAN(Limit, limitOffset, limitCount)
RECORD(PartitionedRelPruneInfo, reloid, subplan_map, subpart_map, initial_pruning_steps, exec_pruning_steps)

template <size_t... tags>
constexpr std::array<NodeType, sizeof...(tags)> all_types(std::index_sequence<tags...>) {
  // One entry for each number from 0 up, so that the position in the array is the tag.
  return {description<static_cast<NodeTag>(tags)>...};
}
constexpr auto types = all_types(std::make_index_sequence<NUMBER_OF_NODE_TAGS>());

}  // namespace

const NodeType& node_type(const void* node) {
  unsigned tag = nodeTag(node);
  // As an unsigned number a negative tag is too large as well, so one test covers both ends. Lists
  // have no entry, so callers must handle them with is_list first, and the node must not be null.
  if (tag >= types.size() || !types[tag].name) elog(ERROR, "unrecognized node type: %u", tag);
  return types[tag];
}

}  // namespace host
