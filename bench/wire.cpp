#include "wire/wire.hpp"

#include <rapidjson/document.h>

#include "bench.hpp"

using namespace engine;

namespace {

enum class Type { INT4, INT8 };
WIRE_NAMES(Type, "INT4", "INT8")
enum class Side { Inner, Outer };
WIRE_NAMES(Side, "InnerVar", "OuterVar")
struct Value : std::variant<int32_t, int64_t, double> {
  using variant::variant;
};
WIRE_NAMES(Value, "INT4", "INT8", "FLOAT8")

struct Expression {
  static constexpr std::string_view wire_interface = "Expression";
  static void wire_register(wire::Registry<Expression>& types);
  virtual wire::View wire_view() const = 0;
  virtual ~Expression() = default;
};
using Expr = std::unique_ptr<Expression>;

struct Constant : wire::Tagged<Constant, Expression> {
  std::optional<Value> val;
  Type typ;
  WIRE(Constant, val, typ)
};
struct Variable : wire::Tagged<Variable, Expression> {
  Type ty;
  Side varno;
  uint64_t attrno;
  WIRE(Variable, ty, varno, attrno)
};
struct Operator : Expression {
  const std::string& name;
  std::vector<Expr> inputs;
  explicit Operator(const std::string& name) : name(name) {}
  WIRE(Operator, inputs)
  wire::View wire_view() const override { return wire::View::of(name, *this); }
};

// As many types as real plans choose from.
const std::vector<std::string> operators = [] {
  std::vector<std::string> names;
  for (const char* operation : {"EQ", "NEq", "LT", "LE", "GT", "GE", "Plus", "Minus", "Times", "Over", "Mod"}) {
    for (const char* types : {"i2i2", "i2i4", "i2i8", "i4i2", "i4i4", "i4i8", "i8i2", "i8i4", "i8i8", "f4f4",
                              "f4f8", "f8f4", "f8f8", "dd",   "tt",   "ddi",  "tti",  "zz",   "bb",   "ss"}) {
      names.push_back(std::string(operation) + types);
    }
  }
  return names;
}();

void Expression::wire_register(wire::Registry<Expression>& types) {
  types.add<Constant>();
  types.add<Variable>();
  for (const std::string& name : operators) types.add<Operator>(name, name);
}

Expr leaf(size_t number) {
  if (number % 3 == 0) {
    auto constant = std::make_unique<Constant>();
    constant->val = int32_t(number * 977);
    return constant;
  }
  auto variable = std::make_unique<Variable>();
  variable->attrno = number % 20;
  return variable;
}

/// A balanced tree of operators that are numbered from `first` on.
Expr tree(size_t first, size_t nodes) {
  if (nodes == 1) return leaf(first);
  auto node = std::make_unique<Operator>(operators[first % operators.size()]);
  size_t left = nodes / 2, right = nodes - 1 - left;
  node->inputs.push_back(tree(first + 1, left));
  if (right > 0) node->inputs.push_back(tree(first + 1 + left, right));
  return node;
}

}  // namespace

int main(int argc, char** argv) {
  Bench bench(argc, argv);
  constexpr size_t nodes = 1000;
  Expr plan = tree(0, nodes);
  std::string text = wire::write(plan);
  auto parse = [&] {
    rapidjson::Document document;
    document.Parse(text.data(), text.size());
    keep(document);
  };
  auto read = [&] { keep(wire::read<Expr>(text)); };
  auto write_and_read = [&] {
    keep(wire::write(plan));
    read();
  };
  bench.compare("wire/read an expression node (rival: parse)", nodes, read, parse);
  bench.compare("wire/write and read one (rival: parse)", nodes, write_and_read, parse);
}
