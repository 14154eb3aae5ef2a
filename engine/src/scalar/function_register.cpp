/*
 * Keeps two tables from signatures to node constructors, one for operators and one for casts, and
 * looks signatures up in them. Each table is filled on first use and not changed afterwards, so
 * the pointers that lookups return stay valid. Separately, it registers the node types for the
 * wire format.
 */
#include "scalar/function_register.hpp"

#include "log.hpp"
#include "scalar/aggref.hpp"
#include "scalar/boolexpr.hpp"
#include "scalar/coalesce.hpp"
#include "scalar/constant.hpp"
#include "scalar/num_cast.hpp"
#include "scalar/operator_binary.hpp"
#include "scalar/operator_string_cmp.hpp"
#include "scalar/param.hpp"
#include "scalar/variable.hpp"

namespace engine {

void FunctionMap::add(std::string signature, ScalarConstructor constructor) {
  auto [at, added] = map_.emplace(std::move(signature), std::move(constructor));
  // The signature passed in may have been moved from by now, so the message uses the equal key
  // that is already in the map.
  if (!added) fault("Find conflict scalar function digest: \"" + at->first + "\"");
}

const ScalarConstructor* FunctionMap::find(std::string_view signature) const {
  auto at = map_.find(signature);
  return at == map_.end() ? nullptr : &at->second;
}

static const FunctionMap& operators() {
  // Threads that come here first at the same time wait for one initialization. The table is never
  // destroyed, so it can still be used during exit.
  static const auto& operators = *new FunctionMap([] {
    FunctionMap operators;
    register_binary_operators(operators);
    register_string_comparisons(operators);
    return operators;
  }());
  return operators;
}

static const FunctionMap& casts() {
  static const auto& casts = *new FunctionMap([] {
    FunctionMap casts;
    register_num_casts(casts);
    return casts;
  }());
  return casts;
}

void make_function_tables() {
  operators();
  casts();
}

const ScalarConstructor* lookup_scalar_func(std::string_view signature) {
  const ScalarConstructor* found = operators().find(signature);
  if (!found) log_line(Level::Info, "Got unsupported function \"", signature, "\" ");
  return found;
}

const ScalarConstructor* lookup_cast_func(std::string_view signature) { return casts().find(signature); }

// The register functions called here are the overloads for the wire registry, not those that fill
// the signature tables.
void ScalarNode::wire_register(wire::Registry<ScalarNode>& types) {
  types.add<Constant>();
  types.add<Variable>();
  types.add<ScalarAggref>();
  types.add<Parameter>();
  types.add<ScalarBool>();
  types.add<ScalarCoalesce>();
  register_num_casts(types);
  register_binary_operators(types);
  register_string_comparisons(types);
}

}  // namespace engine
