// Slots and the shapes of rows.

#include "host/executor.h"
#include "host/nodes/traversal.hpp"

using namespace host;

// Builds row descriptors from target lists, and the slots that carry one row at a time. A slot is
// filled in a fixed order: clear it, write the value and null arrays, then mark it as stored.
TupleDesc ExecTypeFromTL(List* targetList, bool) {
  Size size = sizeof(tupleDesc) + list_length(targetList) * sizeof(FormData_pg_attribute);
  TupleDesc descriptor = static_cast<TupleDesc>(palloc0(size));
  for (TargetEntry* entry : each<TargetEntry>(targetList)) {
    const Node* expr = as<Node>(entry->expr);
    Form_pg_attribute attribute = TupleDescAttr(descriptor, descriptor->natts);
    // The zeroed block keeps the last byte of a cut name zero.
    if (entry->resname) strncpy(NameStr(attribute->attname), entry->resname, NAMEDATALEN - 1);
    // The index above counts from 0 and `attnum` from 1: the first entry goes to index 0 with
    // number 1.
    attribute->attnum = static_cast<AttrNumber>(++descriptor->natts);
    attribute->atttypid = exprType(expr);
    attribute->atttypmod = exprTypmod(expr);
    attribute->attcollation = exprCollation(expr);
    get_typlenbyval(attribute->atttypid, &attribute->attlen, &attribute->attbyval);
  }
  return descriptor;
}

TupleTableSlot* ExecAllocTableSlot(TupleDesc descriptor) {
  TupleTableSlot* slot = makeNode(TupleTableSlot);
  slot->tts_isempty = true;
  slot->tts_tupleDescriptor = descriptor;
  slot->tts_values = allocate<Datum>(descriptor->natts);
  slot->tts_isnull = allocate<bool>(descriptor->natts);
  return slot;
}

TupleTableSlot* ExecClearTuple(TupleTableSlot* slot) {
  // Only the marks change; the arrays keep their old contents.
  slot->tts_isempty = true;
  slot->tts_nvalid = 0;
  return slot;
}

TupleTableSlot* ExecStoreVirtualTuple(TupleTableSlot* slot) {
  // Storing into a slot that wasn't cleared first is an error.
  Assert(slot->tts_isempty);
  slot->tts_isempty = false;
  slot->tts_nvalid = slot->tts_tupleDescriptor->natts;
  return slot;
}
