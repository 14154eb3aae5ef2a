// Nodes, lists, sets and memory.

#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <set>

#include "host/host.h"
#include "host/nodes/node_table.hpp"
#include "host/server.hpp"

namespace {

using host::Field;
using host::FieldKind;

// gtest builds the fixture anew for each test, so a server is alive while the body runs, although
// no body calls it.
class Nodes : public testing::Test {
  host::Server server_;
};

/// A node of that kind with something in every field.
Node* filled_node(NodeTag tag) {
  Node prototype = {tag};
  const host::NodeType& type = host::node_type(&prototype);
  Node* node = newNode(type.size, tag);
  // change() relies on what is put here: a Var with attribute 2 at the head of a list, a set whose
  // one member, 70, lies past the first word, a text that isn't empty, and a byte of 1. The null
  // in the list makes copying, comparing and walking meet an empty entry.
  type.any_field([node](const Field& field) {
    if (field.kind == FieldKind::Node)
      field.in<void*>(node) = list_make2(makeVar(1, 2, INT4OID, -1, InvalidOid, 0), nullptr);
    else if (field.kind == FieldKind::Set)
      field.in<Bitmapset*>(node) = bms_make_singleton(70);
    else if (field.kind == FieldKind::Text)
      field.in<char*>(node) = pstrdup("text");
    else
      field.in<char>(node) = 1;
    return false;
  });
  // The value, length and by-value flag of a Const have to agree, which bytes filled in field by
  // field don't ensure, so a whole text constant replaces them.
  if (tag == T_Const)
    *reinterpret_cast<Const*>(node) = *makeConst(TEXTOID, -1, 100, -1, CStringGetTextDatum("a"), false, false);
  return node;
}

// Makes one field differ from what filled_node() put there: attribute 2 becomes 3, the set {70}
// becomes {0, 70}, "text" becomes "Text", and 1 ^ 2 gives 3.
void change(const Field& field, Node* node) {
  if (field.kind == FieldKind::Node)
    lfirst_node(Var, list_head(field.in<List*>(node)))->varattno = 3;
  else if (field.kind == FieldKind::Set)
    field.in<Bitmapset*>(node)->words[0] |= 1;
  else if (field.kind == FieldKind::Text)
    field.in<char*>(node)[0] = 'T';
  else
    field.in<char>(node) ^= 2;
}

bool count_vars(Node* node, void* context) {
  *static_cast<int*>(context) += IsA(node, Var);
  // Returning true would end the walk. No call here starts one, so the count covers the whole tree
  // below.
  return expression_tree_walker(node, count_vars, context);
}

Node* move_vars(Node* node, void* context) {
  if (!IsA(node, Var)) return expression_tree_mutator(node, move_vars, context);
  // The Var is copied before it is changed because a mutator must leave its input alone; the test
  // compares the original's text afterwards.
  Var* moved = copyObject(reinterpret_cast<Var*>(node));
  moved->varattno = 3;
  return reinterpret_cast<Node*>(moved);
}

TEST_F(Nodes, EveryKindIsCopiedComparedAndWalked) {
  int kinds = 0;
  for (int tag = T_Integer; tag < T_PlannerInfo; tag++) {
    const Node* node = filled_node(static_cast<NodeTag>(tag));
    const host::NodeType& type = host::node_type(node);
    kinds++;
    std::string text = nodeToString(node);
    EXPECT_EQ(text.find(std::string("{") + type.name), 0u);
    int children = 0;
    type.any_field([&](const Field& field) {
      // A change in any field of a copy makes a difference, and the original doesn't see it.
      Node* copy = copyObject(const_cast<Node*>(node));
      EXPECT_TRUE(equal(node, copy)) << text;
      change(field, copy);
      EXPECT_FALSE(equal(node, copy)) << type.name << " " << field.name;
      EXPECT_EQ(text, nodeToString(node));
      children += field.kind == FieldKind::Node;
      return false;
    });
    // A Var is left out because move_vars() would change the node itself rather than a child, and
    // the counts below are of children.
    if (!type.expression || tag == T_Var) continue;
    int visited = 0, moved = 0;
    expression_tree_walker(const_cast<Node*>(node), count_vars, &visited);
    EXPECT_EQ(visited, children) << type.name;
    Node* mutated = move_vars(const_cast<Node*>(node), nullptr);
    expression_tree_walker(mutated, count_vars, &moved);
    EXPECT_EQ(moved, children);
    EXPECT_EQ(equal(node, mutated), children == 0);
    EXPECT_EQ(text, nodeToString(node));
  }
  EXPECT_GT(kinds, 25);
}

TEST_F(Nodes, SetsAreSets) {
  std::mt19937 random(1);
  // Every seventh round, from 0 on, adds nothing and so passes both sets as null pointers, which
  // stand for the empty set.
  for (int round = 0; round < 300; round++) {
    std::set<int> a, b, both, united, rest;
    Bitmapset *x = nullptr, *y = nullptr;
    for (int i = 0; i < round % 7; i++) {
      int in_a = static_cast<int>(random() % 150), in_b = static_cast<int>(random() % 70);
      a.insert(in_a), b.insert(in_b);
      x = bms_add_member(x, in_a), y = bms_add_member(y, in_b);
      if (i % 3 == 0) b.insert(in_a), y = bms_add_member(y, in_a);
      if (i % 5 == 4) a.erase(in_a), x = bms_del_member(x, in_a);
    }
    auto members = [](const Bitmapset* set) {
      std::set<int> result;
      for (int member = -1; (member = bms_next_member(set, member)) >= 0;) result.insert(member);
      EXPECT_EQ(bms_num_members(set), static_cast<int>(result.size()));
      EXPECT_EQ(bms_is_empty(set), result.empty());
      return result;
    };
    std::set_intersection(a.begin(), a.end(), b.begin(), b.end(), std::inserter(both, both.end()));
    std::set_union(a.begin(), a.end(), b.begin(), b.end(), std::inserter(united, united.end()));
    std::set_difference(a.begin(), a.end(), b.begin(), b.end(), std::inserter(rest, rest.end()));
    EXPECT_EQ(members(x), a);
    EXPECT_EQ(members(bms_intersect(x, y)), both);
    EXPECT_EQ(members(bms_union(x, y)), united);
    EXPECT_EQ(members(bms_difference(x, y)), rest);
    EXPECT_EQ(bms_overlap(x, y), !both.empty());
    EXPECT_EQ(bms_nonempty_difference(x, y), !rest.empty());
    // The order counts: equal sets have an empty `rest` too, so equality is asked first. With x
    // {1} and y {1, 2}, `rest` is empty and the answer is BMS_SUBSET1.
    EXPECT_EQ(bms_subset_compare(x, y), a == b         ? BMS_EQUAL
                                        : rest.empty() ? BMS_SUBSET1
                                        : united == a  ? BMS_SUBSET2
                                                       : BMS_DIFFERENT);
  }
}

TEST_F(Nodes, ListsShrinkAndGrowAtBothEnds) {
  auto text = [](List* list) { return std::string(nodeToString(list)); };
  List* list = lappend_int(lappend_int(lcons_int(1, NIL), 2), 3);
  list = list_delete_cell(list, list->tail, lnext(list->head));  // the tail moves with it
  list = lappend_int(list, 4);
  EXPECT_EQ(text(list), "(1 2 4)");
  // The copies keep `list` as it is for the next line, since list_concat() and list_truncate() may
  // change their first argument in place.
  EXPECT_EQ(text(list_concat(list_copy(list), list_make2_int(7, 8))), "(1 2 4 7 8)");
  EXPECT_EQ(text(lappend_int(list_truncate(list_copy(list), 1), 9)), "(1 9)");
  List* names = list_make3(makeString(pstrdup("a")), makeString(pstrdup("b")), makeString(pstrdup("c")));
  List* others = list_make1(makeString(pstrdup("b")));
  EXPECT_TRUE(list_member(names, linitial(others)));
  EXPECT_FALSE(list_member_ptr(names, linitial(others)));
  EXPECT_EQ(text(list_difference(names, others)), text(list_delete_ptr(names, lsecond(names))));
}

TEST_F(Nodes, MemoryGoesWithItsContext) {
  Size before = MemoryContextMemAllocated(TopMemoryContext);
  MemoryContext outer = AllocSetContextCreate(TopMemoryContext, "outer", ALLOCSET_DEFAULT_SIZES);
  MemoryContext inner = AllocSetContextCreate(outer, "inner", ALLOCSET_DEFAULT_SIZES);
  struct {
    char* data;
    Size size;
    char filling;
  } pieces[300] = {};
  std::mt19937 random(1);
  for (int step = 0; step < 20000; step++) {
    auto& [data, old_size, filling] = pieces[random() % 300];
    Size size = random() % (step % 50 ? 300 : 20000);
    // Odd steps resize a piece that exists; otherwise it is freed, if there is one, and allocated
    // afresh. A step divisible by 50 is even, so sizes of 300 and more come from fresh allocations
    // alone, and repalloc() meets them only as old sizes to shrink.
    bool keep = step % 2 && data;
    if (keep) data = static_cast<char*>(repalloc(data, size));
    // Reads back the bytes that must have survived: after a resize the smaller of both sizes,
    // before a free all of them. A piece that overlapped another would show a foreign filling.
    for (Size i = 0; i < (keep ? std::min(size, old_size) : old_size); i++) ASSERT_EQ(data[i], filling);
    if (!keep && data) pfree(data);
    if (!keep) data = static_cast<char*>(MemoryContextAllocZero(inner, size));
    ASSERT_EQ(GetMemoryChunkContext(data), inner);
    memset(data, filling = static_cast<char>(step), old_size = size);
  }
  // The pieces still held aren't freed one by one; deleting `outer` takes `inner` and them with
  // it, and the total must return to where it started.
  MemoryContextDelete(outer);
  EXPECT_EQ(MemoryContextMemAllocated(TopMemoryContext), before);
}

}  // namespace
