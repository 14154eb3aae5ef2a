// Comparison of nodes.

#include "host/nodes/node_table.hpp"

using host::Field;
using host::FieldKind;

namespace {

bool equal_lists(const List* a, const List* b) {
  if (a->length != b->length) return false;
  ListCell *in_a, *in_b;
  // The lengths are equal, so both lists end together. Order counts. Integer lists also go through
  // lfirst_oid, which reads the same 32 bits and is enough to tell whether they are equal.
  forboth(in_a, a, in_b, b) {
    if (a->type == T_List ? !equal(lfirst(in_a), lfirst(in_b)) : lfirst_oid(in_a) != lfirst_oid(in_b)) return false;
  }
  return true;
}

bool equal_values(const Const* a, const Const* b) {  // their types are equal
  // Two nulls are equal whatever their constvalue holds. The flags of a stand for both, since the
  // listed fields were compared before.
  if (a->constisnull || a->constbyval) return a->constisnull || a->constvalue == b->constvalue;
  const char *left = DatumGetPointer(a->constvalue), *right = DatumGetPointer(b->constvalue);
  Size size = a->constlen < 0 ? VARSIZE(left) : a->constlen;
  // Values with a header must have the same total size before memcmp, which would otherwise read
  // past the end of the shorter one.
  return (a->constlen >= 0 || VARSIZE(right) == size) && memcmp(left, right, size) == 0;
}

bool equal_texts(const char* a, const char* b) { return a && b ? strcmp(a, b) == 0 : a == b; }

}  // namespace

bool equal(const void* a, const void* b) {
  if (a == b) return true;
  if (!a || !b || nodeTag(a) != nodeTag(b)) return false;
  NodeTag tag = nodeTag(a);
  if (host::is_list(a)) return equal_lists(static_cast<const List*>(a), static_cast<const List*>(b));
  // The visitor answers whether a field differs, so the walk ends at the first difference.
  bool different = host::node_type(a).any_field([=](const Field& field) {
    switch (field.kind) {
      case FieldKind::Node:
        return !equal(field.in<void*>(a), field.in<void*>(b));
      case FieldKind::Set:
        return !bms_equal(field.in<Bitmapset*>(a), field.in<Bitmapset*>(b));
      case FieldKind::Text:
        return !equal_texts(field.in<char*>(a), field.in<char*>(b));
      default:
        // Numbers are compared by their bytes as well: 0.0 and -0.0 differ, while a NaN equals one
        // with the same bits.
        return memcmp(&field.in<char>(a), &field.in<char>(b), field.size) != 0;
    }
  });
  if (different) return false;
  // This has to come after the fields, because equal_values assumes that constlen, constbyval and
  // constisnull already match.
  return tag != T_Const || equal_values(static_cast<const Const*>(a), static_cast<const Const*>(b));
}
