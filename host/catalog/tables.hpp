#pragma once
// Tables with their indexes and partitions, as the catalogue keeps them.

#include <string_view>

#include "host/catalog.h"
#include "host/server.hpp"

namespace host {

struct LocalRow {
  Datum* values;
  bool* nulls;
};

/// A table's partitions, by one of its columns.
struct Partitions {
  const FormData_pg_attribute* key;
  PartitionSchemeData scheme;
  PartitionBoundInfoData bounds;
  List* tables;  // Table
};

struct Table : RelationData {
  double rows;             // estimated
  double* distinct;        // values of each column, estimated; 0 is unknown
  List* indexes;           // RelationData
  Partitions* partitions;  // or null
  List* contents;          // LocalRow, of a table that lives in this server
};

Table* table(Oid id);
/// The latest table of that name, with or without its schema; an ERROR when there is none.
Table* find_table(std::string_view name);
/// Of a table or a subquery.
const char* column_name(const RangeTblEntry* entry, AttrNumber column);
/// Gives it its id. Everything that the record refers to must live in the top context.
void add_relation(Relation relation);

/// Raises ERRORs, and leaves what it makes in the current context.
void define_table(const TableDefinition& definition);
/// Partitions get equal shares.
void believe_rows(Table* table, double rows);
LocalRow* make_row(const Table* table, const std::vector<Cell>& cells);

// ---- partitions, by their positions ----

/// The partitions of a table as yet without them; their tables are the caller's to add.
Partitions* make_partitions(const FormData_pg_attribute* key, const Partitioning& partitioning);
Bitmapset* all_partitions(const Partitions& partitions);
/// Those that may have a key which compares with the value as the strategy of an order says; 0 stands for `<>`.
Bitmapset* matching_partitions(const Partitions& partitions, int strategy, Oid type, Datum value);
Bitmapset* partitions_with_null(const Partitions& partitions);
/// The table without partitions that the row belongs to; an ERROR when there is none.
Table* leaf_for(Table* table, const LocalRow& row);

}  // namespace host
