#pragma once
// The server from outside: define tables, load extensions, run queries.
//
//   host::Server server;
//   server.create_table({.name = "shop.orders", .columns = {{"id", "int4"}, {"note", "varchar(20)"}}, .shard = 1});
//   auto found = server.run("SELECT note FROM orders WHERE id < $1", {{"int4", "10"}});
//
// A query is a SELECT: expressions with casts, typed literals and `$n`; comma, inner, left and LATERAL joins;
// sub-selects in FROM, as values and after EXISTS and IN; GROUP BY, HAVING and aggregates with DISTINCT; ORDER BY,
// LIMIT and OFFSET; UNION and UNION ALL.

#include <functional>
#include <optional>
#include <string>
#include <vector>

struct TupleTableSlot;

namespace host {

/// How a statement fails. It is thrown.
struct Error : std::exception {
  Error(std::string sqlstate, std::string message) : sqlstate(std::move(sqlstate)), message(std::move(message)) {}

  std::string sqlstate, message, detail, context;

  const char* what() const noexcept override { return message.c_str(); }
};

using Cell = std::optional<std::string>;  // as text; absent for null

// ---- tables ----

struct Column {
  std::string name;
  std::string type;            // like "int4", "numeric(10,2)" or "varchar(20)"
  std::string collation = {};  // empty: by bytes
  double distinct = 0;         // how many values the planner believes it has; 0: it guesses
};

struct IndexDefinition {
  std::string name;  // as the storage node knows it
  std::vector<std::string> columns;
  bool unique = false;
  bool hash = false;  // else a tree
};

struct Partition;

/// Ranges are given in ascending order. Of n hash partitions, which need an integer key, the i-th has remainder i.
struct Partitioning {
  enum Strategy { Range = 'r', List = 'l', Hash = 'h' };

  Strategy by;
  std::string column;
  std::vector<Partition> partitions;  // none: the table isn't partitioned
};

/// A table of its own, with the columns and indexes of the whole.
struct Partition {
  std::string name;  // "schema.table"
  unsigned shard = 0;
  Cell from = {}, to = {};        // of a range, without its end; absent: open
  std::vector<Cell> values = {};  // of a list
  bool is_default = false;        // has the rows that belong to no other range or list
  Partitioning partitioning = {};
};

struct TableDefinition {
  std::string name;  // "schema.table"
  std::vector<Column> columns;
  std::vector<std::string> primary_key = {};
  std::vector<IndexDefinition> indexes = {};
  unsigned shard = 0;                            // 0: lives in this server; 2147483647: on every shard
  double rows = 1000;                            // what the planner believes, unless there are contents
  std::vector<std::vector<Cell>> contents = {};  // of a table, or of partitions, in this server
  Partitioning partitioning = {};
};

struct NodeAddress {
  std::string hostaddr = "127.0.0.1";
  unsigned short port = 3306;
  std::string user_name, passwd;
};

// ---- queries ----

/// The value of `$n`, which also gives it its type.
struct Parameter {
  std::string type;
  Cell value;
};

struct Rows {
  std::vector<std::string> columns;
  std::vector<std::vector<Cell>> rows;

  /// "1|red|NULL" for each row.
  std::vector<std::string> lines() const;
};

/// Ids in the catalogue, for expressions made by hand; 0 for an unknown one. Aggregates are functions, and
/// one of all rows has argument 0.
unsigned operator_id(const char* name, unsigned left_type, unsigned right_type);
unsigned function_id(const char* name, unsigned argument_type);

// ---- the server ----

/// There is one in a process; every object stands for it. All calls but `cancel` come from one thread.
class Server {
 public:
  Server();

  /// A line of the configuration file, read when an extension defines the setting.
  void configure(const std::string& name, const std::string& value);
  void load(const std::string& library);
  void set(const std::string& name, const std::string& value, bool superuser = true);
  std::string show(const std::string& name);

  void add_shard(unsigned shard, const NodeAddress& master);
  /// Takes the place of an earlier table of its name.
  void create_table(const TableDefinition& table);
  /// Changes how many rows the planner believes a table or a partition has.
  void believe_rows(const std::string& table, double rows);
  /// The "schema.table" that holds such a row of the table: the partition on the lowest level, or the table itself.
  std::string partition_of(const std::string& table, const std::vector<Cell>& row);

  Rows run(const std::string& sql, const std::vector<Parameter>& parameters = {});
  /// Shows every row to `receive` as the executor delivers it, and returns how many there were.
  size_t run(const std::string& sql, const std::vector<Parameter>& parameters,
             const std::function<void(const TupleTableSlot&)>& receive);

  enum class Format { Text, Yaml };
  std::string explain(const std::string& sql, const std::vector<Parameter>& parameters = {},
                      Format format = Format::Text);
  /// Runs the query too.
  std::string explain_analyze(const std::string& sql, const std::vector<Parameter>& parameters = {},
                              Format format = Format::Text);
  /// Ends the running statement, from any thread.
  void cancel();

  /// Warnings and notices since the last call: "WARNING: text".
  std::vector<std::string> take_notices();
};

}  // namespace host
