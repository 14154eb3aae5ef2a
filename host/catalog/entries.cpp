/*
 * Answers catalogue lookups from constant tables and from two lists of names that grow as they are
 * used. SearchSysCache1 finds a type, operator or function row by id and wraps it in a small
 * tuple, which ReleaseSysCache has to free; the shared counter catalogue_entries_out rises and
 * falls with them, and check_released reads and clears it. Text becomes a type id and a modifier
 * in parse_type, while long_type_name turns an id back into words. Collations and namespaces have
 * no rows here: an id exists from the first time its name is asked for.
 */
#include "host/catalog/entries.hpp"

#include <cstdio>

#include "host/nodes/traversal.hpp"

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

/// How types are written for people, where that isn't their name.
constexpr struct {
  Oid type;
  const char* name;
} long_names[] = {{BOOLOID, "boolean"},
                  {INT2OID, "smallint"},
                  {INT4OID, "integer"},
                  {INT8OID, "bigint"},
                  {FLOAT4OID, "real"},
                  {FLOAT8OID, "double precision"},
                  {BPCHAROID, "character"},
                  {VARCHAROID, "character varying"},
                  {TIMEOID, "time without time zone"},
                  {TIMESTAMPOID, "timestamp without time zone"},
                  {TIMESTAMPTZOID, "timestamp with time zone"}};

/// Names with ids in the order in which they were first asked for.
struct Names {
  // The nth name, counted from 0, has the id first + n, so names may be added at the end but never
  // removed or reordered.
  Oid first;
  List* list;

  Oid id(const char* name) {
    Oid id = first;
    for (void* known : host::each<void>(list)) {
      if (!strcmp(static_cast<char*>(known), name)) return id;
      id++;
    }
    // The list and the copy of the name have to outlast the current query, so both are made in the
    // top context, and the caller's context is put back afterwards.
    MemoryContext old_context = MemoryContextSwitchTo(TopMemoryContext);
    list = lappend(list, pstrdup(name));
    MemoryContextSwitchTo(old_context);
    return id;
  }

  const char* name(Oid id) const {
    // Ids are unsigned: without the first test, one below first would wrap to a huge number in the
    // subtraction.
    return id >= first && id - first < static_cast<Oid>(list_length(list))
               ? static_cast<char*>(list_nth(list, static_cast<int>(id - first)))
               : nullptr;
  }
};

// The first name asked for gets 100, the second 101; until then there is no name for 100.
Names collations = {host::default_collation, NIL};
Names namespaces = {2200, NIL};

}  // namespace

HeapTuple SearchSysCache1(SysCacheIdentifier cache, Datum key) {
  Oid id = DatumGetObjectId(key);
  // Operator and function rows are turned into their base struct before the type is lost in a void
  // pointer, so a reader can cast straight back to that struct. A null stays null.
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
  host::catalogue_entries_out++;
  return tuple;
}

void ReleaseSysCache(HeapTuple tuple) {
  // Only the wrapper is freed; the row it points to belongs to a table that lives as long as the
  // server.
  pfree(tuple);
  host::catalogue_entries_out--;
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

char* format_operator(Oid operator_oid) {
  const host::OperatorRow* row = host::operator_row(operator_oid);
  // An unknown id is printed as a bare number, a known one like <(integer,bigint).
  if (!row) return psprintf("%u", operator_oid);
  return psprintf("%s(%s,%s)", NameStr(row->oprname), host::long_type_name(row->oprleft),
                  host::long_type_name(row->oprright));
}

namespace host {

const FormData_pg_type* type_row(Oid id) {
  for (const FormData_pg_type& row : types)
    if (row.oid == id) return &row;
  return nullptr;
}

const char* long_type_name(Oid id) {
  for (const auto& entry : long_names)
    if (entry.type == id) return entry.name;
  // The id must have a row in the table above, as the result of the lookup is used at once.
  return NameStr(type_row(id)->typname);
}

Typed parse_type(std::string_view text) {
  std::string_view name = text.substr(0, text.find('('));
  char* whole = pnstrdup(text.data(), text.size());
  int first = 0, second = 0;
  // Without a parenthesis the scan starts at the terminating zero and finds nothing. For
  // numeric(10,2) it reads both numbers and the modifier is (10 << 16 | 2) + 4 = 655366;
  // varchar(20) gives 20 + 4 = 24. A missing second number stays 0.
  bool modified = sscanf(whole + name.size(), "(%d,%d)", &first, &second) > 0;
  for (const FormData_pg_type& row : types)
    if (name == NameStr(row.typname) || name == long_type_name(row.oid))
      return {row.oid, modified ? (row.oid == NUMERICOID ? first << 16 | second : first) + VARHDRSZ : no_typmod};
  ereport(ERROR, (errcode(ERRCODE_UNDEFINED_OBJECT), errmsg("type \"%s\" does not exist", whole)));
}

Oid collation_id(const char* name) { return collations.id(name); }

const char* collation_name(Oid id) { return collations.name(id); }

Oid namespace_id(const char* name) { return namespaces.id(name); }

int catalogue_entries_out;

void check_released(bool report) {
  // The counter is cleared even when nothing is reported, so that one query's leftovers aren't
  // blamed on the next.
  int count = catalogue_entries_out;
  catalogue_entries_out = 0;
  if (report && count) elog(WARNING, "a query has left %d catalogue rows and relations unreleased", count);
}

}  // namespace host
