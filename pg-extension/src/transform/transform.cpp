/*
 * Translates the host's expression trees into the engine's. `expr` chooses by node type, and
 * nested arguments come back to it, mostly through `operands`, which limits the depth. An empty
 * `Expr` or `nullopt` says that the engine can't do something, and makes the expressions around it
 * unsupported too; a tree that makes no sense is a fault instead. Depth and aggregate numbers
 * belong to the transform object, so its calls depend on the ones before.
 */
#include "src/transform/transform.hpp"

#include "collation/ctype_lib.hpp"
#include "cshim/planning/signatures.h"
#include "log.hpp"
#include "scalar/aggref.hpp"
#include "scalar/boolexpr.hpp"
#include "scalar/coalesce.hpp"
#include "scalar/function_register.hpp"
#include "scalar/param.hpp"
#include "scalar/variable.hpp"
#include "src/sys/setjump.hpp"
#include "src/types.hpp"
#include "utf8.hpp"

namespace engine {

namespace {

template <class Node, class... Args>
Expr make(Args&&... args) {
  return Expr(std::make_shared<Node>(std::forward<Args>(args)...));
}

// The host marks columns of a node's inner and outer input with special numbers. Any other number
// counts as a column of the scanned relation itself.
VarKind var_kind(decltype(Var::varno) varno) {
  return varno == INNER_VAR ? VarKind::InnerVar : varno == OUTER_VAR ? VarKind::OuterVar : VarKind::DirectVar;
}

/// Users may give theirs the name and types of one that the engine has.
bool is_built_in(Oid object) { return object < FirstNormalObjectId; }

/// Empty, like that of an unknown function, if the host's names aren't UTF-8.
template <class Node>
std::string signature(char* (*build)(const Node*), const Node* node) {
  // Only a bare pointer leaves the trap, as nothing inside may own memory. The string is made
  // after it.
  const char* text = host_call([&] { return build(node); });
  return utf8_error(text) ? "" : text;
}

}  // namespace

// Absent both for an invalid oid and for a collation whose name the host doesn't find, so callers
// can't tell the two apart.
std::optional<std::string> collation_name(Oid collation) {
  if (!OidIsValid(collation)) return std::nullopt;
  const char* name = host_call([&] { return get_collation_name(collation); });
  if (!name) return std::nullopt;
  return make_string(name);
}

// `nullopt` means that the type or the value can't be represented. A null is no such case: it
// becomes a `Constant` without a value, and that works even for a type without `from_datum`.
std::optional<Constant> transform_datum(Datum datum, bool isnull, Oid type_id) {
  const HostType* type = find_host_type(type_id);
  if (!type) return std::nullopt;
  if (isnull) return Constant(std::nullopt, type->type);
  if (!type->from_datum) return std::nullopt;
  std::optional<MatValue> value = type->from_datum(datum);
  if (!value) return std::nullopt;
  return Constant(lend(value), type->type);
}

Expr ExprTransform::expr(const ::Node* node) {
  if (!node) fault("an expression is missing");
  switch (node->type) {
    case T_Var: {
      auto* var = reinterpret_cast<const Var*>(node);
      const HostType* type = find_host_type(var->vartype);
      return type ? make<Variable>(type->type, var_kind(var->varno), static_cast<uint64_t>(var->varattno)) : Expr();
    }
    case T_Const: {
      auto constant = transform_constant(reinterpret_cast<const Const*>(node));
      // Infinity and NaN stay with the host, also where nothing is shipped: it alone orders NaN above all numbers.
      return constant && constant->has_wire_form() ? make<Constant>(std::move(*constant)) : Expr();
    }
    case T_Param: {
      auto* param = reinterpret_cast<const Param*>(node);
      const HostType* type = find_host_type(param->paramtype);
      bool external = param->paramkind == PARAM_EXTERN;
      return type ? make<Parameter>(external, static_cast<uint32_t>(param->paramid), type->type) : Expr();
    }
    case T_TargetEntry:
      return expr(reinterpret_cast<const ::Node*>(reinterpret_cast<const TargetEntry*>(node)->expr));
    case T_RelabelType:
      return relabelled(reinterpret_cast<const RelabelType*>(node));
    case T_CoalesceExpr: {
      auto args = operands(reinterpret_cast<const CoalesceExpr*>(node)->args);
      return args ? make<ScalarCoalesce>(std::move(*args)) : Expr();
    }
    case T_OpExpr:
      return op(reinterpret_cast<const OpExpr*>(node));
    case T_FuncExpr:
      return function(reinterpret_cast<const FuncExpr*>(node));
    case T_BoolExpr:
      return boolean(reinterpret_cast<const BoolExpr*>(node));
    case T_Aggref:
      return aggref(reinterpret_cast<const Aggref*>(node));
    default:
      return Expr();
  }
}

std::optional<ExprList> ExprTransform::expr_list(const List* list) {
  ExprList result;
  bool complete = true;
  ListCell* cell;
  foreach (cell, list) {  // all of them: aggregates are counted and gaps logged whatever comes before
    Expr element = expr(static_cast<::Node*>(lfirst(cell)));
    complete = complete && element;
    result.push_back(std::move(element));
  }
  if (!complete) return std::nullopt;
  return result;
}

/// Whoever evaluates it needs up to 760 bytes of stack for a level. Threads have 2 MB where the system sets no limit.
static constexpr int deepest_expression = 1000;

// Each list of operands inside another is one level. Counting from 0, 1000 of them may be open at
// once; the next one gives `nullopt`, and the expression around it becomes unsupported instead of
// exhausting the stack.
std::optional<ExprList> ExprTransform::operands(const List* list) {
  if (depth_ == deepest_expression) return std::nullopt;
  depth_++;
  std::optional<ExprList> result = expr_list(list);
  depth_--;
  return result;
}

/// The value as it is, if the engine takes it for one of the new type.
Expr ExprTransform::relabelled(const RelabelType* node) {
  const HostType* type = find_host_type(node->resulttype);
  const ::Node* arg = reinterpret_cast<const ::Node*>(node->arg);
  Expr value = expr(arg);
  // The engine has a bpchar without the blanks at its end. Those of another text would count.
  bool has_blanks = node->resulttype == BPCHAROID && host_call([&] { return exprType(arg); }) != BPCHAROID;
  // No node is made for the relabelling, so the inner value must already have the engine's type
  // for the result. Otherwise whoever reads it would expect another type than it gets.
  return type && value && value->typ() == type->type && !has_blanks ? value : Expr();
}

/// The host counts months and days in the session's time zone, which the engine doesn't know.
static bool needs_time_zone(const ExprList& args) {
  // Only a timestamptz first and an interval last can depend on the zone here; other operands
  // pass.
  if (args.front()->typ() != ColumnType::TIMESTAMPTZ || args.back()->typ() != ColumnType::INTERVAL) return false;
  auto* constant = dynamic_cast<const Constant*>(args.back().get());
  // What an interval holds is known only for a constant. Any other may turn out to have months or
  // days, so it counts as needing the zone.
  if (!constant) return true;
  if (!constant->val) return false;
  Interval interval = std::get<Interval>(constant->val->payload);
  // A constant of 2 hours has 0 months and 0 days and passes; one of 1 day or 1 month doesn't.
  return interval.month != 0 || interval.day != 0;
}

Expr ExprTransform::op(const OpExpr* node) {
  const HostType* type = find_host_type(node->opresulttype);
  if (!type) return Expr();
  std::string name = signature(operator_signature, node);
  const ScalarConstructor* constructor = lookup_scalar_func(name);
  // Runs before the operator is judged, so that aggregates among the operands get their numbers
  // even if the operator is refused.
  auto args = operands(node->args);
  if (!constructor || !is_built_in(node->opno) || !args || needs_time_zone(*args)) return Expr();
  std::string collation = collation_name(node->inputcollid).value_or("");
  bool of_texts = args->front()->typ() == ColumnType::BINARY;
  // The result for texts may depend on the collation, so the engine must have the same one.
  // Operands of other types pass whatever their collation is.
  if (of_texts && !collation::get_collation_by_name(collation)) return Expr();
  return (*constructor)(std::move(*args), type->type, std::move(collation));
}

Expr ExprTransform::function(const FuncExpr* node) {
  const HostType* type = find_host_type(node->funcresulttype);
  if (!type) return Expr();
  std::string name = signature(func_signature, node);
  // A user's function isn't looked up at all, and is logged below like one that the engine lacks.
  const ScalarConstructor* constructor = is_built_in(node->funcid) ? lookup_cast_func(name) : nullptr;
  auto args = operands(node->args);
  if (!constructor) log_line(Level::Info, "Got unsupported function \"", name, "\" ");
  if (!constructor || !args) return Expr();
  return (*constructor)(std::move(*args), type->type, "");
}

Expr ExprTransform::boolean(const BoolExpr* node) {
  auto args = operands(node->args);
  if (!args) return Expr();
  switch (node->boolop) {
    case AND_EXPR:
    case OR_EXPR:
      // With one operand, AND and OR both yield that operand, so it stands for the whole node.
      if (args->size() == 1) return std::move(args->front());
      return make<ScalarBool>(std::move(*args), node->boolop == AND_EXPR ? BoolType::AND : BoolType::OR);
    case NOT_EXPR:
      return make<ScalarBool>(std::move(*args), BoolType::NOT);
  }
  // Each case above returns, so this is reached only with a value that is none of the three.
  fault("invalid bool expr type: " + std::to_string(node->boolop));
}

Expr ExprTransform::aggref(const Aggref* node) {
  // The engine's aggregate has no place for a filter or an ordering of its input. Leaving them out
  // would change the result, so the aggregate is refused.
  if (node->aggfilter || node->aggorder || !is_built_in(node->aggfnoid)) return Expr();
  ScalarAggref result;
  std::optional<ExprList> args;
  Oid result_type = node->aggtype;
  // The split decides about arguments and result. Simple and initial aggregates transform the
  // host's arguments, while a final one reads the states of an earlier step. The result type is
  // the host's `aggtype` except for an initial one.
  switch (node->aggsplit) {
    case AGGSPLIT_SIMPLE:
      result.split = AggSplitKind::Simple;
      args = operands(node->args);
      break;
    case AGGSPLIT_INITIAL_SERIAL:  // yields states, which travel as bytes
      result.split = AggSplitKind::Initial;
      result_type = INTERNALOID;
      args = operands(node->args);
      break;
    case AGGSPLIT_FINAL_DESERIAL:  // takes columns of such states, whatever the host calls their type
      result.split = AggSplitKind::Final;
      args.emplace();
      ListCell* cell;
      foreach (cell, node->args) {
        auto* var = reinterpret_cast<const Var*>(lfirst_node(TargetEntry, cell)->expr);
        // A final aggregate can only combine states that the plan below has computed, so its
        // argument has to be a plain column.
        if (!IsA(var, Var)) fault("a partial state is no column");
        args->push_back(make<Variable>(ColumnType::BINARY, var_kind(var->varno), static_cast<uint64_t>(var->varattno)));
      }
      break;
    default:
      fault("unexpected aggregate split strategy: " + std::to_string(node->aggsplit));
  }
  const HostType* type = find_host_type(result_type);
  // An aggregate refused here takes no number, since `next_aggno` comes after the last refusal.
  if (!type || !args) return Expr();
  result.typ_ = type->type;
  result.children_ = std::move(*args);
  ListCell* cell;
  // Runs over the same list as the arguments did, so entry i belongs to child i. An argument
  // without a collation still adds an absent entry, which keeps the two in step.
  foreach (cell, node->args) {
    const ::Node* argument = reinterpret_cast<const ::Node*>(lfirst_node(TargetEntry, cell)->expr);
    result.input_collation.push_back(collation_name(host_call([&] { return exprCollation(argument); })));
  }
  result.aggno = next_aggno();  // those in the arguments come first
  // Unlike an operator's, this signature isn't looked up here. Whether the engine has the
  // aggregate shows when `make_aggfn` is called on the node, as `custom_support_agg` does.
  result.signature = signature(aggref_signature, node);
  result.distinct = node->aggdistinct != NIL;
  result.location = node->location;
  return make<ScalarAggref>(std::move(result));
}

}  // namespace engine
