#pragma once
// Expressions of the host as expressions of the engine. What the engine can't evaluate gives none; that is no failure:
// whoever asks decides what it means.

#include "host/host.h"
#include "scalar/constant.hpp"

namespace engine {

/// Numbers the aggregates of one node. All its expressions go through one of these, in a fixed order.
class ExprTransform {
 public:
  /// None is a null pointer.
  Expr expr(const ::Node* node);
  /// All or none. Entries of a target list stand for their expressions.
  std::optional<ExprList> expr_list(const List* list);
  uint64_t next_aggno() { return aggrefs_++; }

 private:
  /// The arguments of a node; none also if it lies too deep inside others.
  std::optional<ExprList> operands(const List* list);
  Expr relabelled(const RelabelType* node);
  Expr op(const OpExpr* node);
  Expr function(const FuncExpr* node);
  Expr boolean(const BoolExpr* node);
  Expr aggref(const Aggref* node);

  uint64_t aggrefs_ = 0;
  int depth_ = 0;
};

/// None for a type that the engine doesn't have and for a value that it can't hold.
std::optional<Constant> transform_datum(Datum datum, bool isnull, Oid type);
inline std::optional<Constant> transform_constant(const Const* constant) {
  return transform_datum(constant->constvalue, constant->constisnull, constant->consttype);
}

/// The name of a collation; none for the id 0.
std::optional<std::string> collation_name(Oid collation);

}  // namespace engine
