/*
 * Times how fast an expression tree is written as text and read back, beside rapidjson merely
 * parsing that text. The tree of 1000 nodes and its text are made once, before any timing, and
 * every run uses them again. Times are per node.
 */
#include <rapidjson/document.h>

#include "bench.hpp"
#include "scalar/constant.hpp"
#include "scalar/function_register.hpp"
#include "scalar/variable.hpp"

using namespace engine;

namespace {

constexpr const char* operators[] = {"+(int8,int8)", "*(int4,int8)", "<(int4,int4)",      "=(int8,int2)",
                                     "-(int4,int4)", "%(int8,int4)", ">=(float8,float4)", "/(float8,float8)"};

Expr leaf(size_t number) {
  // Numbers divisible by 3 give constants, the others variables with column numbers from 0 to 19.
  if (number % 3 == 0)
    return std::make_shared<Constant>(Value{ColumnType::INT4, int32_t(number * 977)}, ColumnType::INT4);
  return std::make_shared<Variable>(ColumnType::INT4, VarKind::InnerVar, number % 20);
}

/// A balanced tree of operators that are numbered from `first` on. Nobody evaluates it, so the types needn't fit.
Expr tree(size_t first, size_t nodes) {
  if (nodes == 1) return leaf(first);
  // The node itself takes one number: `tree(0, 1000)` gives 1 to 500 to the left and 501 to 999 to
  // the right. With two nodes nothing is left for the right, and the operator gets a single input.
  size_t left = nodes / 2, right = nodes - 1 - left;
  ExprList inputs = {tree(first + 1, left)};
  if (right > 0) inputs.push_back(tree(first + 1 + left, right));
  return (*lookup_scalar_func(operators[first % std::size(operators)]))(std::move(inputs), ColumnType::INT8, "");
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
