/*
 * Turns a tree of the host's custom plan states into a tree of engine tasks. bind_custom_plan
 * finds the node's binder in a table and hands it a fresh TaskBuilder; the binder binds the plans
 * below through that builder, which comes back to bind_custom_plan, and ends with finish. On the
 * way up, the parameters that a child reads are added to those of its parent, so the root's sets
 * tell what has to come from outside.
 */
#include "src/bind/bind.hpp"

#include "scalar/aggref.hpp"
#include "scalar/boolexpr.hpp"
#include "scalar/param.hpp"
#include "src/sys/setjump.hpp"

namespace engine {

namespace {

// Ties a kind of node, known by the address of its methods, to the function that binds it.
struct Binder {
  const CustomExecMethods* methods;
  const char* task_name;
  Task (*bind)(const CustomScanState* state, TaskBuilder& task);
};

// The lambda captures nothing, so it converts to the plain function pointer that the table holds.
// Its downcast relies on bind_custom_plan having compared the methods first.
template <class Kind, auto bind>
constexpr Binder binder(const char* task_name) {
  return {&CustomNode<Kind>::exec_methods, task_name, [](const CustomScanState* state, TaskBuilder& task) {
            return bind(static_cast<const typename Kind::State*>(state), task);
          }};
}

constexpr Binder binders[] = {
    binder<CustomRemoteScan, bind_custom_remotescan>("remote scan"),
    binder<CustomIndexScan, build_custom_indexscan>("index scan"),
    binder<CustomSeqScan, bind_custom_seqscan>("sequence scan"),
    binder<CustomHashJoin, bind_custom_hashjoin>("hash join"),
    binder<CustomGroupAgg, bind_custom_hashgrouping>("Agg"),
    binder<CustomMotion, bind_custom_motion>("motion"),
    binder<CustomNestLoop, bind_custom_nestloop>("nestloop"),
    binder<CustomAppend, bind_custom_append>("Append"),
    binder<CustomSort, bind_custom_sort>("sort"),
    binder<CustomLimit, bind_custom_limit>("limit"),
    binder<CustomSubqueryScan, bind_custom_subquery>("subquery"),
    binder<CustomUnique, bind_custom_unique>("Unique"),
    binder<CustomProject, bind_custom_project>("project"),
};

}  // namespace

Task bind_custom_plan(const PlanState* node, Place place) {
  if (!node || !IsA(node, CustomScanState)) fault("the engine has no such plan node");
  auto* state = reinterpret_cast<const CustomScanState*>(node);
  if (!place.root && node->plan->qual) fault("nobody would apply the host's filter of a node below another one");
  for (const Binder& binder : binders) {
    if (binder.methods != state->methods) continue;
    TaskBuilder task(state, binder.task_name, place);
    return binder.bind(state, task);
  }
  fault(std::string("the engine has no plan node for ") + state->methods->CustomName);
}

const PlanState* nth_child(const CustomScanState* state, int n) {
  if (n >= list_length(state->custom_ps)) fault(std::string(state->methods->CustomName) + " lacks a plan below it");
  return list_nth_node(PlanState, state->custom_ps, n);
}

// The cap comes before the conversion, as a double beyond the range of the integer has no defined
// result. 2.5 gives 2 and 3e9 gives 1048575; zero, negative numbers and NaN give 0.
uint64_t expected_groups(double estimate) {
  constexpr double most_believed = (1 << 20) - 1;  // 8 MiB of slots, and each worker has a table for the whole guess
  return estimate > 0 ? uint64_t(std::min(estimate, most_believed)) : 0;
}

std::vector<std::optional<std::string>> collation_name_list(const List* exprs) {
  std::vector<std::optional<std::string>> names;
  for (const ::Node* expr : each<::Node>(exprs)) {
    // The list may hold target entries or bare expressions; what counts is the expression inside.
    if (IsA(expr, TargetEntry)) expr = as_node(reinterpret_cast<const TargetEntry*>(expr)->expr);
    names.push_back(collation_name(host_call([&] { return exprCollation(expr); })));
  }
  return names;
}

TaskBuilder::TaskBuilder(const CustomScanState* state, std::string name, Place place) : place(place) {
  task_.task_id = reinterpret_cast<uint64_t>(state);  // finds the node when the counters come back
  task_.name = std::move(name);
  // Starts as an empty list and not as null, for a node that has neither a child nor a target
  // list.
  task_.resultattrs = std::make_shared<std::vector<ColumnType>>();
}

Task TaskBuilder::bind_below(const PlanState* state, const ShardNode* shard) {
  Task below = bind_custom_plan(state, {false, shard});
  // Each child adds its parameters here, so a binder may call supplies only after it has bound the
  // children that read the parameter.
  task_.paramset.insert(below.paramset.begin(), below.paramset.end());
  task_.extern_paramset.insert(below.extern_paramset.begin(), below.extern_paramset.end());
  // Until targetlist sets other types, a task delivers the columns of its first child. A binder
  // therefore has to bind that child before it calls targetlist, or the child's types would
  // replace those of the list.
  if (task_.children.empty()) task_.resultattrs = below.resultattrs;
  return below;
}

const Task& TaskBuilder::child(const PlanState* state) {
  task_.add(bind_below(state, place.shard));
  return *task_.children.back();
}

// The parameters and columns of the shipped plan still count for this task, as bind_below notes
// them here too.
std::shared_ptr<const Task> TaskBuilder::shipped(const PlanState* state, const ShardNode& shard) {
  return std::make_shared<Task>(bind_below(state, &shard));
}

void TaskBuilder::note_parameters(const Expr& expr) {
  scalar_tree_walk(*expr, [this](const ScalarNode& node) {
    if (auto* param = dynamic_cast<const Parameter*>(&node))
      (param->external ? task_.extern_paramset : task_.paramset).insert(param->paramid);
    // Goes through the arguments of an aggregate explicitly, so that the parameter in sum(x + $1)
    // is noted as well.
    if (auto* aggregate = dynamic_cast<const ScalarAggref*>(&node))
      for (const Expr& argument : aggregate->children_) note_parameters(argument);
  });
}

// Takes all or nothing: if one expression fails, no parameter of the list is noted.
std::optional<ExprList> TaskBuilder::try_expressions(const List* list) {
  std::optional<ExprList> exprs = transform_.expr_list(list);
  if (exprs)
    for (const Expr& expr : *exprs) note_parameters(expr);
  return exprs;
}

ExprList TaskBuilder::expressions(const List* list) {
  std::optional<ExprList> exprs = try_expressions(list);
  if (!exprs) cannot_evaluate();
  return std::move(*exprs);
}

Expr TaskBuilder::expression(const void* node) {
  Expr expr = transform_.expr(static_cast<const ::Node*>(node));
  if (!expr) cannot_evaluate();
  note_parameters(expr);
  return expr;
}

void TaskBuilder::cannot_evaluate() const {
  fault("the engine can't evaluate an expression of \"" + task_.name + "\"");
}

// A single clause is wrapped in an AND too, so callers can count on one boolean expression.
std::optional<Expr> TaskBuilder::quals(const List* clauses) {
  if (!clauses) return std::nullopt;
  return Expr(std::make_shared<ScalarBool>(expressions(clauses), BoolType::AND));
}

// Also makes the types of the entries those that the task delivers. Without entries the types stay
// as the children left them.
std::optional<ExprList> TaskBuilder::targetlist(const List* entries) {
  if (!entries) return std::nullopt;
  ExprList exprs = expressions(entries);
  auto types = std::make_shared<std::vector<ColumnType>>();
  for (const Expr& expr : exprs) types->push_back(expr->typ());
  task_.resultattrs = std::move(types);
  return exprs;
}

}  // namespace engine
