#pragma once
// Which functions and operators of the host the engine can evaluate, by signature: "<(int4,int8)", "int4(int2)".

#include <functional>
#include <string>
#include <string_view>
#include <unordered_map>

#include "scalar/scalar.hpp"

namespace engine {

/// Makes a node from its operands, the result type and the name of the input collation.
using ScalarConstructor = std::function<Expr(ExprList input, ColumnType type, std::string collation)>;

class FunctionMap {
 public:
  void add(std::string signature, ScalarConstructor constructor);
  const ScalarConstructor* find(std::string_view signature) const;

 private:
  struct Hash : std::hash<std::string_view> {
    using is_transparent = void;
  };
  std::unordered_map<std::string, ScalarConstructor, Hash, std::equal_to<>> map_;
};

/// Makes the tables that the others look into. Whoever forks does it before, and else the first query does.
void make_function_tables();
/// The constructor of an operator, or null, with a note in the log, if the engine doesn't have it.
const ScalarConstructor* lookup_scalar_func(std::string_view signature);
/// The constructor of a cast, or null.
const ScalarConstructor* lookup_cast_func(std::string_view signature);

}  // namespace engine
