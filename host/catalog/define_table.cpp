// From the definition of a table to its records.

#include <cmath>

#include "host/catalog/entries.hpp"
#include "host/catalog/tables.hpp"
#include "host/nodes/traversal.hpp"
#include "host/types/values.hpp"

namespace host {
namespace {

// Serves the page estimate in believe_rows alone, whatever columns a table has.
constexpr double assumed_row_bytes = 100;

NameData make_name(std::string_view text) {
  NameData name = {};
  // Cuts a longer name at NAMEDATALEN - 1 bytes; the zeroed last byte then ends it.
  text.copy(NameStr(name), NAMEDATALEN - 1);
  return name;
}

void init_relation(Relation relation, Oid schema, std::string_view name, char kind, size_t columns) {
  relation->rd_rel = allocate<FormData_pg_class>();
  relation->rd_rel->relname = make_name(name);
  relation->rd_rel->relnamespace = schema;
  relation->rd_rel->relkind = kind;
  // `columns` is only the room for attributes. natts starts at 0 and is counted up as each column
  // is added.
  relation->rd_att = static_cast<TupleDesc>(palloc0(sizeof(tupleDesc) + columns * sizeof(FormData_pg_attribute)));
}

void add_column(Table* table, const Column& column) {
  Typed type = parse_type(column.type);
  const FormData_pg_type* row = type_row(type.type);
  // Positions start at 0 and attnum at 1: the third column has position 2 and attnum 3. `distinct`
  // and `attrs` must already have room for it.
  int position = table->rd_att->natts++;
  table->distinct[position] = column.distinct;
  *TupleDescAttr(table->rd_att, position) = {
      .attname = make_name(column.name),
      .atttypid = type.type,
      .attlen = row->typlen,
      .attnum = static_cast<AttrNumber>(position + 1),
      .atttypmod = type.typmod,
      .attbyval = row->typbyval,
      .attcollation = column.collation.empty() ? row->typcollation : collation_id(column.collation.c_str()),
      .attisdropped = false};
}

const FormData_pg_attribute* find_column(const Table* table, const std::string& name) {
  for (int i = 0; i < table->rd_att->natts; i++)
    if (name == NameStr(TupleDescAttr(table->rd_att, i)->attname)) return TupleDescAttr(table->rd_att, i);
  // An unknown name ends in an ERROR, so callers use the result without a null test.
  ereport(ERROR, (errcode(ERRCODE_UNDEFINED_COLUMN), errmsg("column \"%s\" does not exist", name.c_str())));
}

Form_pg_index add_index(Table* table, std::string_view name, const std::vector<std::string>& columns, Oid method) {
  // indkey.values has a fixed INDEX_MAX_KEYS entries, so this has to come before the loop that
  // fills them.
  if (columns.size() > INDEX_MAX_KEYS) elog(ERROR, "cannot use more than %d columns in an index", INDEX_MAX_KEYS);
  Relation index = allocate<RelationData>();
  init_relation(index, RelationGetNamespace(table), name, RELKIND_INDEX, columns.size());
  index->rd_rel->relam = method;
  index->rd_opfamily = allocate<Oid>(columns.size());
  Form_pg_index form = index->rd_index = allocate<FormData_pg_index>();
  for (const std::string& column_name : columns) {
    int position = index->rd_att->natts++;
    Form_pg_attribute column = TupleDescAttr(index->rd_att, position);
    *column = *find_column(table, column_name);
    // Read before the next line renumbers the copied column. For an index on (c, a) of a table (a,
    // b, c), indkey gets 3 and 1, while the index's own columns are numbered 1 and 2.
    form->indkey.values[position] = column->attnum;
    column->attnum = static_cast<AttrNumber>(position + 1);
    index->rd_opfamily[position] = operator_family(method, column->atttypid);
  }
  add_relation(index);
  form->indnkeyatts = static_cast<int16>(columns.size());
  table->indexes = lappend(table->indexes, index);
  // Handed back so that add_indexes can set the flags for uniqueness and the primary key.
  return form;
}

void add_indexes(Table* table, const TableDefinition& definition) {
  if (!definition.primary_key.empty()) {
    const char* name = psprintf("%s_pkey", RelationGetRelationName(table));
    Form_pg_index key = add_index(table, name, definition.primary_key, BTREE_AM_OID);
    key->indisprimary = key->indisunique = true;
  }
  for (const IndexDefinition& index : definition.indexes)
    add_index(table, index.name, index.columns, index.hash ? HASH_AM_OID : BTREE_AM_OID)->indisunique = index.unique;
}

/// The table of the definition, or one of its partitions.
Table* make_table(const TableDefinition& definition, std::string_view name, Oid shard, const Partitioning& by) {
  // The first dot splits the name: "s.a.b" is table "a.b" in schema "s".
  size_t dot = name.find('.');
  if (dot == name.npos) elog(ERROR, "table \"%s\" has no schema", name.data());
  bool partitioned = !by.partitions.empty();
  Table* table = allocate<Table>();
  init_relation(table, namespace_id(pnstrdup(name.data(), dot)), name.substr(dot + 1),
                partitioned ? RELKIND_PARTITIONED_TABLE : RELKIND_RELATION, definition.columns.size());
  // The shard counts only for a table without partitions; one given for a partitioned table is
  // ignored.
  table->rd_rel->relshardid = partitioned ? InvalidOid : shard;
  table->distinct = allocate<double>(definition.columns.size());
  for (const Column& column : definition.columns) add_column(table, column);
  // The key column is looked up in the table itself, so its columns must have been added by now.
  if (partitioned) table->partitions = make_partitions(find_column(table, by.column), by);
  for (const Partition& part : by.partitions) {
    // A partition gets all the columns and indexes of the definition, and may be partitioned in
    // turn by its own `partitioning`. The list keeps the order of by.partitions.
    Table* partition = make_table(definition, part.name, part.shard, part.partitioning);
    table->partitions->tables = lappend(table->partitions->tables, partition);
  }
  add_relation(table);
  add_indexes(table, definition);
  return table;
}

}  // namespace

void define_table(const TableDefinition& definition) {
  Table* table = make_table(definition, definition.name, definition.shard, definition.partitioning);
  for (const std::vector<Cell>& cells : definition.contents) {
    // The row is laid out by the top table and fits the leaf too, as make_table gives both the
    // same columns.
    LocalRow* row = make_row(table, cells);
    Table* leaf = leaf_for(table, *row);
    leaf->contents = lappend(leaf->contents, row);
  }
  // Rows given outright win over the stated number: with three of them, the table counts 3
  // whatever definition.rows says.
  believe_rows(table, definition.contents.empty() ? definition.rows : static_cast<double>(definition.contents.size()));
}

void believe_rows(Table* table, double rows) {
  table->rows = rows;
  // Rounded up: with blocks of 8192 bytes, 1000 rows make 100000 bytes and so 13 pages.
  table->rd_rel->relpages = static_cast<int32>(std::ceil(rows * assumed_row_bytes / BLCKSZ));
  if (!table->partitions) return;
  List* parts = table->partitions->tables;
  // Shares the number evenly, without regard to what each leaf really holds: 1000 rows over 4
  // partitions make 250 each, divided again where a partition has its own.
  for (Table* part : each<Table>(parts)) believe_rows(part, rows / list_length(parts));
}

LocalRow* make_row(const Table* table, const std::vector<Cell>& cells) {
  int natts = table->rd_att->natts;
  if (std::ssize(cells) != natts) elog(ERROR, "a row of \"%s\" has %d values", RelationGetRelationName(table), natts);
  LocalRow* row = allocate<LocalRow>();
  *row = {allocate<Datum>(natts), allocate<bool>(natts)};
  for (int i = 0; i < natts; i++) {
    const FormData_pg_attribute* column = TupleDescAttr(table->rd_att, i);
    // An absent cell is a null, while an empty text is a value and goes through input_value.
    row->nulls[i] = !cells[i];
    if (cells[i]) row->values[i] = input_value(column->atttypid, column->atttypmod, cells[i]->c_str());
  }
  return row;
}

}  // namespace host
