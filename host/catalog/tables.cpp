// Tables and indexes by id and by name.

#include "host/catalog/tables.hpp"

#include "host/catalog/entries.hpp"
#include "host/nodes/traversal.hpp"

namespace {

// Ids are positions in `relations` plus this base: the first relation added gets 30001, the third
// 30003. An entry therefore has to keep its place in the list for as long as its id is in use.
constexpr Oid first_id = 30001;
List* relations;

// Null for an id outside the list, so callers decide whether that is an error. The lower bound is
// tested first because Oid is unsigned and the subtraction would wrap for a smaller id.
Relation find_relation(Oid id) {
  bool known = id >= first_id && id - first_id < static_cast<Oid>(list_length(relations));
  return known ? list_nth_node(RelationData, relations, static_cast<int>(id - first_id)) : nullptr;
}

// A mark inside the name is doubled so that it can't end the quoting: a`b becomes `a``b`.
void quote(StringInfo out, const char* name, char mark) {
  appendStringInfoChar(out, mark);
  for (; *name; name++) {
    if (*name == mark) appendStringInfoChar(out, mark);
    appendStringInfoChar(out, *name);
  }
  appendStringInfoChar(out, mark);
}

}  // namespace

char* get_rel_name(Oid id) {
  Relation relation = find_relation(id);
  return relation ? pstrdup(RelationGetRelationName(relation)) : nullptr;
}

Relation relation_open(Oid id) {
  Relation relation = find_relation(id);
  if (!relation) elog(ERROR, "could not open relation with OID %u", id);
  // Counted only once the relation is known to exist; `relation_close` takes the count back.
  host::catalogue_entries_out++;
  return relation;
}

void relation_close(Relation) { host::catalogue_entries_out--; }

Relation index_open(Oid id, LOCKMODE) {
  Relation index = relation_open(id);
  if (!index->rd_index) elog(ERROR, "\"%s\" is not an index", RelationGetRelationName(index));
  return index;
}

void index_close(Relation index, LOCKMODE) { relation_close(index); }

char* make_qualified_name(Oid schema, const char* relation, const char* column) {
  StringInfo out = makeStringInfo();
  const char* parts[] = {get_namespace_name(schema), relation, column};
  for (const char* part : parts) {
    // A null part drops out together with its dot, so without a schema the result is `t`.`c`.
    if (!part) continue;
    if (out->len) appendStringInfoChar(out, '.');
    quote(out, part, '`');
  }
  return out->data;
}

const char* quote_identifier(const char* ident) {
  // `strchr` also finds the terminating zero, so an empty name counts as not plain and gets
  // quoted, as does a name with a capital letter or a leading digit.
  bool plain = !strchr("0123456789", *ident) && !ident[strspn(ident, "abcdefghijklmnopqrstuvwxyz_0123456789")];
  // The caller's own string comes back here, not a copy; only a quoted name is new memory.
  if (plain) return ident;
  StringInfo out = makeStringInfo();
  quote(out, ident, '"');
  return out->data;
}

namespace host {

Table* table(Oid id) { return static_cast<Table*>(find_relation(id)); }

Table* find_table(std::string_view name) {
  Relation found = nullptr;
  // Without a dot this is npos, and npos + 1 wraps to 0, so the whole name is compared below. With
  // one, the part before the first dot must match the schema.
  size_t dot = name.find('.');
  for (Relation relation : each<RelationData>(relations))
    if (!relation->rd_index && name.substr(dot + 1) == RelationGetRelationName(relation) &&
        (dot == name.npos || name.substr(0, dot) == get_namespace_name(RelationGetNamespace(relation))))
      found = relation;
  if (!found)
    ereport(ERROR, (errcode(ERRCODE_UNDEFINED_TABLE),
                    errmsg("relation \"%.*s\" does not exist", static_cast<int>(name.size()), name.data())));
  return static_cast<Table*>(found);
}

const char* column_name(const RangeTblEntry* entry, AttrNumber column) {
  if (entry->rtekind == RTE_SUBQUERY)
    return list_nth_node(TargetEntry, entry->subquery->targetList, column - 1)->resname;
  return NameStr(TupleDescAttr(table(entry->relid)->rd_att, column - 1)->attname);
}

void add_relation(Relation relation) {
  // The length is read before the append, which makes it the index that the new entry is about to
  // take.
  relation->rd_id = first_id + list_length(relations);
  relations = lappend(relations, relation);
}

}  // namespace host
