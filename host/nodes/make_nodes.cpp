// Making of nodes, and the types of expressions.

#include "host/nodes/traversal.hpp"
#include "host/planner.h"

using host::as;

Value* makeInteger(int value) {
  Value* node = as<Value>(newNode(sizeof(Value), T_Integer));
  node->val.ival = value;
  return node;
}

Value* makeString(char* value) {
  Value* node = as<Value>(newNode(sizeof(Value), T_String));
  // The string isn't copied and must live as long as the node.
  node->val.str = value;
  return node;
}

Const* makeConst(Oid consttype, int32 consttypmod, Oid constcollid, int constlen, Datum constvalue, bool constisnull,
                 bool constbyval) {
  Const* node = makeNode(Const);
  node->consttype = consttype;
  node->consttypmod = consttypmod;
  node->constcollid = constcollid;
  node->constlen = constlen;
  // A value passed by reference is stored as the pointer, so the node shares it with the caller
  // until copyObjectImpl makes a copy.
  node->constvalue = constvalue;
  node->constisnull = constisnull;
  node->constbyval = constbyval;
  node->location = -1;
  return node;
}

Const* makeNullConst(Oid consttype, int32 consttypmod, Oid constcollid) {
  int16 length;
  bool byval;
  // The type's real length and passing are filled in even for a null, because equal compares
  // constlen and constbyval. The value 0 is never looked at.
  get_typlenbyval(consttype, &length, &byval);
  return makeConst(consttype, consttypmod, constcollid, length, 0, true, byval);
}

Node* makeBoolConst(bool value, bool isnull) {
  return as<Node>(makeConst(BOOLOID, -1, InvalidOid, 1, BoolGetDatum(value), isnull, true));
}

Var* makeVar(Index varno, AttrNumber varattno, Oid vartype, int32 vartypmod, Oid varcollid, Index varlevelsup) {
  Var* node = makeNode(Var);
  // varnoold and varoattno start out the same as the current pair. They aren't in the node table,
  // so equal ignores them if they drift apart later.
  node->varno = node->varnoold = varno;
  node->varattno = node->varoattno = varattno;
  node->vartype = vartype;
  node->vartypmod = vartypmod;
  node->varcollid = varcollid;
  node->varlevelsup = varlevelsup;
  node->location = -1;
  return node;
}

// A reference to an output column of a lower plan or subquery: resno becomes the attribute number,
// and the type is that of the column's expression.
Var* makeVarFromTargetEntry(Index varno, TargetEntry* tle) {
  const Node* expr = as<Node>(tle->expr);
  return makeVar(varno, tle->resno, exprType(expr), exprTypmod(expr), exprCollation(expr), 0);
}

TargetEntry* makeTargetEntry(Expr* expr, AttrNumber resno, char* resname, bool resjunk) {
  TargetEntry* node = makeNode(TargetEntry);
  node->expr = expr;
  node->resno = resno;
  node->resname = resname;
  node->resjunk = resjunk;
  return node;
}

Expr* makeBoolExpr(BoolExprType boolop, List* args, int location) {
  BoolExpr* node = makeNode(BoolExpr);
  node->boolop = boolop;
  node->args = args;
  node->location = location;
  return as<Expr>(node);
}

// May be applied only once to an aggregate. In the serial case the node yields its transition
// state as bytes, and exprType then reports BYTEAOID, as it reads aggtype.
void mark_partial_aggref(Aggref* agg, AggSplit aggsplit) {
  Assert(agg->aggsplit == AGGSPLIT_SIMPLE);
  agg->aggsplit = aggsplit;
  if (aggsplit == AGGSPLIT_INITIAL_SERIAL) agg->aggtype = BYTEAOID;
}

Param* host::make_param(ParamKind kind, int id, Oid type, int32 typmod, Oid collation) {
  Param* param = makeNode(Param);
  *param = {{T_Param}, kind, id, type, typmod, collation, -1};
  return param;
}

namespace {

// What exprType, exprTypmod and exprCollation each take one part of, so that a new kind of node
// needs only one case. A typmod of -1 means none.
struct Typing {
  Oid type;
  int32 typmod;
  Oid collation;
};

Typing typing(const Node* expr) {
  switch (expr->type) {
// Each use becomes a case of its own. The arguments are expressions over node, which the macro
// declares with the right type.
#define TYPING(Tag, type, typmod, collation) \
  case T_##Tag: {                            \
    const Tag* node = as<Tag>(expr);         \
    return {type, typmod, collation};        \
  }
    TYPING(Var, node->vartype, node->vartypmod, node->varcollid)
    TYPING(Const, node->consttype, node->consttypmod, node->constcollid)
    TYPING(Param, node->paramtype, node->paramtypmod, node->paramcollid)
    TYPING(Aggref, node->aggtype, -1, node->aggcollid)
    TYPING(FuncExpr, node->funcresulttype, -1, node->funccollid)
    TYPING(OpExpr, node->opresulttype, -1, node->opcollid)
    TYPING(RelabelType, node->resulttype, node->resulttypmod, node->resultcollid)
    TYPING(CoalesceExpr, node->coalescetype, -1, node->coalescecollid)
    TYPING(SubPlan, node->firstColType, node->firstColTypmod, node->firstColCollation)
#undef TYPING
    case T_BoolExpr:
    case T_NullTest:
      return {BOOLOID, -1, InvalidOid};
    case T_SubLink: {
      const SubLink* sublink = as<SubLink>(expr);
      // Only this kind yields the value of its subquery, so its type is that of the first target
      // column. The other kinds count as boolean.
      if (sublink->subLinkType != EXPR_SUBLINK) return {BOOLOID, -1, InvalidOid};
      const Query* subselect = sublink->subselect;
      return typing(as<Node>(linitial_node(TargetEntry, subselect->targetList)->expr));
    }
    // A wrapper has the type of what it wraps, however deeply nested.
    case T_PlaceHolderVar:
      return typing(as<Node>(as<PlaceHolderVar>(expr)->phexpr));
    case T_RestrictInfo:
      return typing(as<Node>(as<RestrictInfo>(expr)->clause));
    // Some nodes that the node table marks as expressions end here too, such as TargetEntry and
    // SortGroupClause: they have no type of their own.
    default:
      elog(ERROR, "unrecognized node type: %d", expr->type);
  }
}

}  // namespace

// A missing expression has no type, modifier or collation and raises no error.
Oid exprType(const Node* expr) { return expr ? typing(expr).type : InvalidOid; }
int32 exprTypmod(const Node* expr) { return expr ? typing(expr).typmod : -1; }
Oid exprCollation(const Node* expr) { return expr ? typing(expr).collation : InvalidOid; }
