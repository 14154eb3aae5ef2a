// Nodes as text, for people.

#include "host/nodes/node_table.hpp"

using host::Field;
using host::FieldKind;

namespace {

// Turns a tree of nodes into readable text by mutual recursion. nodeToString starts a buffer, and
// print_node writes a node as its name and fields in braces. It hands lists to print_list and each
// field to print_field, which comes back to print_node for a child. All of them append to the same
// StringInfo, so the order of the calls is the order of the text.
void print_node(StringInfo out, const void* node);

void print_list(StringInfo out, const List* list) {
  appendStringInfoChar(out, '(');
  ListCell* cell;
  foreach (cell, list) {
    if (cell != list->head) appendStringInfoChar(out, ' ');
    // Only a T_List has pointers in its cells. The other kinds hold plain numbers, which must not
    // be followed as nodes.
    if (list->type == T_List)
      print_node(out, lfirst(cell));
    else
      appendStringInfo(out, "%d", lfirst_int(cell));
  }
  appendStringInfoChar(out, ')');
}

void print_set(StringInfo out, const Bitmapset* set) {
  appendStringInfoChar(out, '[');
  // The search starts after the number it is given, so -1 lets member 0 be found. The set of 1 and
  // 3 prints as [ 1 3 ], an empty one as [ ].
  for (int x = -1; (x = bms_next_member(set, x)) >= 0;) appendStringInfo(out, " %d", x);
  appendStringInfoString(out, " ]");
}

void print_field(StringInfo out, const Field& field, const void* node) {
  switch (field.kind) {
    case FieldKind::Node:
      return print_node(out, field.in<void*>(node));
    case FieldKind::Set:
      return print_set(out, field.in<Bitmapset*>(node));
    case FieldKind::Text:
      return appendStringInfo(out, "\"%s\"", field.in<char*>(node) ? field.in<char*>(node) : "");
    case FieldKind::Number:
      return appendStringInfo(out, "%g", field.in<double>(node));
    case FieldKind::Scalar:
      break;
  }
  // The width decides how much is read, so that a one-byte flag doesn't take in the bytes of its
  // neighbours.
  int value = field.size == 1   ? field.in<int8_t>(node)
              : field.size == 2 ? field.in<int16>(node)
                                : field.in<int32>(node);
  appendStringInfo(out, "%d", value);
}

void print_node(StringInfo out, const void* node) {
  if (!node) return appendStringInfoString(out, "<>");
  NodeTag tag = nodeTag(node);
  if (host::is_list(node)) return print_list(out, static_cast<const List*>(node));
  const host::NodeType& type = host::node_type(node);
  appendStringInfo(out, "{%s", type.name);
  // The lambda answers false to go on to the next field; true would end the loop.
  type.any_field([=](const Field& field) {
    appendStringInfo(out, " %s=", field.name);
    print_field(out, field, node);
    return false;
  });
  // The value of a constant is written apart from the table's fields. Only one passed by value can
  // be shown as a number; one passed by reference becomes three dots.
  if (tag == T_Const) {
    const Const* constant = static_cast<const Const*>(node);
    if (!constant->constisnull)
      appendStringInfo(out, " constvalue=%s", constant->constbyval ? psprintf("%ld", constant->constvalue) : "...");
  }
  appendStringInfoChar(out, '}');
}

}  // namespace

char* nodeToString(const void* node) {
  StringInfo out = makeStringInfo();
  print_node(out, node);
  return out->data;
}
