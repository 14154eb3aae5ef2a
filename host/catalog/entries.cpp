#include "host/catalog/entries.hpp"

namespace {

constexpr int32 no_typmod = -1;

// Fixed-length types up to a word are values in themselves; -1 is a length of their own.
const FormData_pg_type types[] = {
    {BOOLOID, {"bool"}, 1, true, no_typmod, InvalidOid},
    {BYTEAOID, {"bytea"}, -1, false, no_typmod, InvalidOid},
    {NAMEOID, {"name"}, NAMEDATALEN, false, no_typmod, InvalidOid},
    {INT8OID, {"int8"}, 8, true, no_typmod, InvalidOid},
    {INT2OID, {"int2"}, 2, true, no_typmod, InvalidOid},
    {INT4OID, {"int4"}, 4, true, no_typmod, InvalidOid},
    {TEXTOID, {"text"}, -1, false, no_typmod, host::default_collation},
    {FLOAT4OID, {"float4"}, 4, true, no_typmod, InvalidOid},
    {FLOAT8OID, {"float8"}, 8, true, no_typmod, InvalidOid},
    {BPCHAROID, {"bpchar"}, -1, false, no_typmod, host::default_collation},
    {VARCHAROID, {"varchar"}, -1, false, no_typmod, host::default_collation},
    {DATEOID, {"date"}, 4, true, no_typmod, InvalidOid},
    {TIMEOID, {"time"}, 8, true, no_typmod, InvalidOid},
    {TIMESTAMPOID, {"timestamp"}, 8, true, no_typmod, InvalidOid},
    {TIMESTAMPTZOID, {"timestamptz"}, 8, true, no_typmod, InvalidOid},
    {INTERVALOID, {"interval"}, sizeof(Interval), false, no_typmod, InvalidOid},
    {NUMERICOID, {"numeric"}, -1, false, no_typmod, InvalidOid},
    {INTERNALOID, {"internal"}, 8, true, no_typmod, InvalidOid},
};

/// Names with ids in the order in which they were first asked for.
struct Names {
  Oid first;
  List* list;

  Oid id(const char* name) {
    Oid id = first;
    ListCell* cell;
    foreach (cell, list) {
      if (!strcmp(static_cast<char*>(lfirst(cell)), name)) return id;
      id++;
    }
    MemoryContext old_context = MemoryContextSwitchTo(TopMemoryContext);
    list = lappend(list, pstrdup(name));
    MemoryContextSwitchTo(old_context);
    return id;
  }

  const char* name(Oid id) const {
    return id >= first && id - first < static_cast<Oid>(list_length(list))
               ? static_cast<char*>(list_nth(list, static_cast<int>(id - first)))
               : nullptr;
  }
};

Names collations = {host::default_collation, NIL};
Names namespaces = {2200, NIL};

constexpr Oid first_table = 30001;
List* tables;  // host::Table

int rows_out, relations_open;

void quote(StringInfo out, const char* part) {
  if (out->len) appendStringInfoChar(out, '.');
  appendStringInfoChar(out, '`');
  for (; *part; part++) {
    if (*part == '`') appendStringInfoChar(out, '`');
    appendStringInfoChar(out, *part);
  }
  appendStringInfoChar(out, '`');
}

}  // namespace

// ---- rows ----

HeapTuple SearchSysCache1(SysCacheIdentifier cache, Datum key) {
  Oid id = DatumGetObjectId(key);
  const void* row = nullptr;
  if (cache == TYPEOID)
    row = host::type_row(id);
  else if (cache == OPEROID)
    row = static_cast<const FormData_pg_operator*>(host::operator_row(id));
  else if (cache == PROCOID)
    row = static_cast<const FormData_pg_proc*>(host::function_row(id));
  if (!row) return nullptr;
  HeapTuple tuple = static_cast<HeapTuple>(palloc(sizeof(HeapTupleData)));
  tuple->row = row;
  rows_out++;
  return tuple;
}

void ReleaseSysCache(HeapTuple tuple) {
  pfree(tuple);
  rows_out--;
}

void get_typlenbyval(Oid type, int16* length, bool* byval) {
  const FormData_pg_type* row = host::type_row(type);
  if (!row) elog(ERROR, "cache lookup failed for type %u", type);
  *length = row->typlen;
  *byval = row->typbyval;
}

char* get_collation_name(Oid collation) {
  const char* name = collations.name(collation);
  return name ? pstrdup(name) : nullptr;
}

char* get_namespace_name(Oid schema) {
  const char* name = namespaces.name(schema);
  return name ? pstrdup(name) : nullptr;
}

// ---- relations ----

char* get_rel_name(Oid relation) {
  const host::Table* table = host::table(relation);
  return table ? pstrdup(RelationGetRelationName(table)) : nullptr;
}

Relation relation_open(Oid relation) {
  host::Table* table = host::table(relation);
  if (!table) elog(ERROR, "could not open relation with OID %u", relation);
  relations_open++;
  return table;
}

void relation_close(Relation) { relations_open--; }

char* make_qualified_name(Oid schema, const char* relation, const char* column) {
  StringInfoData out;
  initStringInfo(&out);
  if (const char* name = namespaces.name(schema)) quote(&out, name);
  if (relation) quote(&out, relation);
  if (column) quote(&out, column);
  return out.data;
}

namespace host {

const FormData_pg_type* type_row(Oid id) {
  for (const FormData_pg_type& row : types)
    if (row.oid == id) return &row;
  return nullptr;
}

const FormData_pg_type* find_type(const char* name) {
  for (const FormData_pg_type& row : types)
    if (!strcmp(NameStr(row.typname), name)) return &row;
  return nullptr;
}

Oid collation_id(const char* name) { return collations.id(name); }

Oid namespace_id(const char* name) { return namespaces.id(name); }

Table* find_table(const char* schema, const char* name) {
  Oid wanted = namespaces.id(schema);
  ListCell* cell;
  foreach (cell, tables) {
    Table* table = static_cast<Table*>(lfirst(cell));
    if (table->rd_rel->relnamespace == wanted && !strcmp(RelationGetRelationName(table), name)) return table;
  }
  return nullptr;
}

Table* table(Oid id) {
  bool known = id >= first_table && id - first_table < static_cast<Oid>(list_length(tables));
  return known ? static_cast<Table*>(list_nth(tables, static_cast<int>(id - first_table))) : nullptr;
}

Oid add_table(Table* table) {
  table->rd_id = first_table + list_length(tables);
  MemoryContext old_context = MemoryContextSwitchTo(TopMemoryContext);
  tables = lappend(tables, table);
  MemoryContextSwitchTo(old_context);
  return table->rd_id;
}

void check_released(bool report) {
  int rows = rows_out, relations = relations_open;
  rows_out = relations_open = 0;
  if (report && (rows || relations))
    elog(WARNING, "a query has left %d catalogue rows and %d relations unreleased", rows, relations);
}

}  // namespace host
