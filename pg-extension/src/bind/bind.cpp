#include "src/bind/bind.hpp"

#include "scalar/boolexpr.hpp"
#include "scalar/param.hpp"

namespace engine {

namespace {

struct Binder {
  const CustomExecMethods* methods;
  Task (*bind)(const CustomScanState* state, bool root);
};

template <class Kind, auto bind>
constexpr Binder binder = {&CustomNode<Kind>::exec_methods, [](const CustomScanState* state, bool root) {
                             return bind(static_cast<const typename Kind::State*>(state), root);
                           }};

constexpr Binder binders[] = {
    binder<CustomRemoteScan, bind_custom_remotescan>,
    // to come: index scan, sequential scan, hash join, aggregation, motion, nested loop, append, sort, limit
    binder<CustomSubqueryScan, bind_custom_subquery>,
    // to come: unique
    binder<CustomProject, bind_custom_project>,
};

}  // namespace

Task bind_custom_plan(const PlanState* node, bool root) {
  if (!node || !IsA(node, CustomScanState)) fault("the engine has no such plan node");
  auto* state = reinterpret_cast<const CustomScanState*>(node);
  if (!root && node->plan->qual) fault("nobody would apply the host's filter of a node below another one");
  for (const Binder& binder : binders)
    if (binder.methods == state->methods) return binder.bind(state, root);
  fault(std::string("the engine has no plan node for ") + state->methods->CustomName);
}

const PlanState* only_child(const CustomScanState* state) {
  if (!state->custom_ps) fault(std::string(state->methods->CustomName) + " has no plan below it");
  return static_cast<const PlanState*>(linitial(state->custom_ps));
}

TaskBuilder::TaskBuilder(const CustomScanState* state, std::string name) {
  task_.task_id = reinterpret_cast<uint64_t>(state);  // finds the node when the counters come back
  task_.name = std::move(name);
  task_.resultattrs = std::make_shared<std::vector<ColumnType>>();
}

void TaskBuilder::child(const PlanState* state) {
  Task child = bind_custom_plan(state, false);
  task_.paramset.insert(child.paramset.begin(), child.paramset.end());
  task_.extern_paramset.insert(child.extern_paramset.begin(), child.extern_paramset.end());
  if (task_.children.empty()) task_.resultattrs = child.resultattrs;
  task_.add(std::move(child));
}

ExprList TaskBuilder::expressions(const List* list) {
  auto exprs = transform_.expr_list(list);
  if (!exprs) fault("the engine can't evaluate an expression of \"" + task_.name + "\"");
  for (const Expr& expr : *exprs)
    scalar_tree_walk(*expr, [this](const ScalarNode& node) {
      if (auto* param = dynamic_cast<const Parameter*>(&node))
        (param->external ? task_.extern_paramset : task_.paramset).insert(param->paramid);
    });
  return std::move(*exprs);
}

std::optional<Expr> TaskBuilder::quals(const List* clauses) {
  if (!clauses) return std::nullopt;
  return Expr(std::make_shared<ScalarBool>(expressions(clauses), BoolType::AND));
}

std::optional<ExprList> TaskBuilder::targetlist(const List* entries) {
  if (!entries) return std::nullopt;
  ExprList exprs = expressions(entries);
  auto types = std::make_shared<std::vector<ColumnType>>();
  for (const Expr& expr : exprs) types->push_back(expr->typ());
  task_.resultattrs = std::move(types);
  return exprs;
}

Task TaskBuilder::finish(std::unique_ptr<PlanNode> plan) && {
  task_.plan = std::move(plan);
  return std::move(task_);
}

}  // namespace engine
