// Deep copies of nodes.

#include "host/nodes/node_table.hpp"

using host::Field;
using host::FieldKind;

// All fields but the tag start as zero or null, and the makers rely on it for those they don't
// set. The size must be that of the tag's struct.
Node* newNode(Size size, NodeTag tag) {
  Node* node = static_cast<Node*>(palloc0(size));
  node->type = tag;
  return node;
}

/// The value of a type, in the current context.
Datum datumCopy(Datum value, bool byval, int length) {
  if (byval) return value;
  // A negative length means that the value carries its total size in its own header.
  Size size = length < 0 ? VARSIZE(value) : length;
  return PointerGetDatum(memcpy(palloc(size), DatumGetPointer(value), size));
}

void* copyObjectImpl(const void* node) {
  if (!node) return nullptr;
  NodeTag tag = nodeTag(node);
  if (host::is_list(node)) {
    List* copy = list_copy(static_cast<const List*>(node));
    // list_copy has made new cells, which is enough for integers and oids. Cells of a T_List still
    // point to the original nodes, so each is replaced by a copy.
    if (tag == T_List)
      for (ListCell* cell = copy->head; cell; cell = lnext(cell)) lfirst(cell) = copyObjectImpl(lfirst(cell));
    return copy;
  }
  const host::NodeType& type = host::node_type(node);
  // Brings over the unlisted fields too. Pointers are shared with the original until the visitor
  // below replaces them.
  void* copy = memcpy(palloc(type.size), node, type.size);
  type.any_field([&](const Field& field) {
    if (field.kind == FieldKind::Node) {
      void*& child = field.in<void*>(copy);
      child = copyObjectImpl(child);
    } else if (field.kind == FieldKind::Set) {
      Bitmapset*& set = field.in<Bitmapset*>(copy);
      set = bms_copy(set);
    } else if (field.kind == FieldKind::Text) {
      char*& text = field.in<char*>(copy);
      if (text) text = pstrdup(text);
    }
    // True would end the walk and leave later fields shared.
    return false;
  });
  // constvalue isn't in the field table, because only constbyval and constlen tell whether it is a
  // pointer and to how many bytes.
  if (tag == T_Const) {
    Const* constant = static_cast<Const*>(copy);
    if (!constant->constisnull)
      constant->constvalue = datumCopy(constant->constvalue, constant->constbyval, constant->constlen);
  }
  return copy;
}
