// Which comparisons belong together. The types that can be compared with each other make one family for orders and
// one for hashing.

#include "host/catalog/entries.hpp"

namespace {

/// A family's id is its access method's times this, plus the id of its widest type.
constexpr Oid ids_per_method = 10000;

constexpr const char* order_names[] = {nullptr, "<", "<=", "=", ">=", ">"};  // by strategy

Oid method_of(Oid family) { return family / ids_per_method; }

}  // namespace

Oid host::operator_family(Oid access_method, Oid type) {
  if (type == INT2OID || type == INT4OID) type = INT8OID;
  if (type == FLOAT4OID) type = FLOAT8OID;
  if (type == DATEOID && access_method == BTREE_AM_OID) type = TIMESTAMPOID;  // they don't hash alike
  return access_method * ids_per_method + operand_type(type);
}

int host::order_strategy(Oid op) {
  for (int strategy = BTLessStrategyNumber; strategy <= BTGreaterStrategyNumber; strategy++)
    if (!strcmp(NameStr(operator_row(op)->oprname), order_names[strategy])) return strategy;
  return InvalidStrategy;
}

int get_op_opfamily_strategy(Oid opno, Oid opfamily) {
  const host::OperatorRow* row = host::operator_row(opno);
  Oid method = method_of(opfamily);
  for (Oid type : {row->oprleft, row->oprright})
    if (host::operator_family(method, type) != opfamily) return InvalidStrategy;
  int strategy = host::order_strategy(opno);
  if (method == BTREE_AM_OID) return strategy;
  return strategy == BTEqualStrategyNumber ? int{HTEqualStrategyNumber} : int{InvalidStrategy};
}

void get_op_opfamily_properties(Oid opno, Oid opfamily, bool, int* strategy, Oid* lefttype, Oid* righttype) {
  *strategy = get_op_opfamily_strategy(opno, opfamily);
  if (!*strategy) elog(ERROR, "operator %u is not a member of opfamily %u", opno, opfamily);
  *lefttype = host::operator_row(opno)->oprleft;
  *righttype = host::operator_row(opno)->oprright;
}

Oid get_opfamily_member(Oid opfamily, Oid lefttype, Oid righttype, int16 strategy) {
  if (strategy < BTLessStrategyNumber || strategy > BTGreaterStrategyNumber) return InvalidOid;
  const char* name = method_of(opfamily) == HASH_AM_OID ? "=" : order_names[strategy];
  const host::OperatorRow* row = host::find_operator(name, lefttype, righttype);
  return row && get_op_opfamily_strategy(row->oid, opfamily) == strategy ? row->oid : InvalidOid;
}
