#pragma once
// The server from outside: define tables, load extensions, run queries.
//
//   host::Server server;
//   server.create_table({.name = "shop.orders", .columns = {{"id", "int4"}, {"note", "varchar(20)"}}, .shard = 1});
//   auto found = server.run(Query().from("shop.orders").select("note").where("id", "<", 10));

#include <concepts>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

struct PlannedStmt;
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
};

struct TableDefinition {
  std::string name;  // "schema.table"
  std::vector<Column> columns;
  unsigned shard = 0;                            // 0: lives in this server; 2147483647: on every shard
  double rows = 1000;                            // what the planner believes of a sharded table
  std::vector<std::vector<Cell>> contents = {};  // of a table in this server
};

struct NodeAddress {
  std::string hostaddr = "127.0.0.1";
  unsigned short port = 3306;
  std::string user_name, passwd;
};

// ---- queries ----

class Query;

/// An expression, by name. Numbers and texts stand for literals, whose type follows from the other side of their
/// operator.
struct Term {
  enum Kind { Column, Literal, Null, Parameter, Operator, Function, And, Or, Not, IsNull, Coalesce, Subselect };

  Term(const char* literal) : kind(Literal), text(literal) {}
  Term(int literal) : kind(Literal), text(std::to_string(literal)) {}
  Term(Kind kind, std::string text, std::vector<Term> args = {})
      : kind(kind), text(std::move(text)), args(std::move(args)) {}
  /// The one value of a sub-select.
  Term(Query subselect);

  Kind kind;
  std::string text;  // a name, or a literal's value
  std::string type;  // of a literal that has one, and of a parameter
  std::vector<Term> args;
  std::shared_ptr<const Query> subselect;
};

/// A column of the query, or of one around it: "id" or "orders.id".
Term col(std::string name);
Term literal(std::string value, std::string type);
Term null(std::string type);
/// The caller's n-th parameter, from 1.
Term param(int number, std::string type);
Term op(Term left, std::string name, Term right);
Term call(std::string function, Term argument);
Term is_null(Term value);
Term negate(Term condition);
Term every(std::vector<Term> conditions);
Term any(std::vector<Term> conditions);
Term coalesce(std::vector<Term> values);

/// The sources are joined in the order given; a subquery may refer to those before it.
class Query {
 public:
  Query& from(std::string table, std::string alias = "");
  Query& from(Query subquery, std::string alias);
  Query& select(std::string column);
  Query& select(Term value, std::string name);
  Query& where(Term condition);
  Query& where(const char* column, std::string op, Term right) {
    return where(col(column), std::move(op), std::move(right));
  }
  Query& where(Term left, std::string op, Term right) {
    return where(host::op(std::move(left), std::move(op), std::move(right)));
  }

  struct Source {
    std::string table, alias;
    std::shared_ptr<const Query> subquery;
  };
  struct Output {
    Term value;
    std::string name;
  };
  std::vector<Source> sources;
  std::vector<Output> outputs;
  std::vector<Term> conditions;
};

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

/// Ids in the catalogue, for plans and expressions made by hand; 0 for an unknown one. Aggregates are functions, and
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
  void create_table(const TableDefinition& table);

  /// What to run: a query, or a function that makes a plan by hand. It is called in the memory of the planner, which
  /// is gone when the plan runs.
  struct Statement {
    Statement(const Query& query);
    template <std::invocable Function>
    Statement(Function plan) : plan(std::move(plan)) {}
    std::function<PlannedStmt*()> plan;
  };

  Rows run(const Statement& statement, const std::vector<Parameter>& parameters = {});
  /// Shows every row to `receive` as the executor delivers it, and returns how many there were.
  size_t run(const Statement& statement, const std::vector<Parameter>& parameters,
             const std::function<void(const TupleTableSlot&)>& receive);
  std::string explain(const Statement& statement, const std::vector<Parameter>& parameters = {});
  /// Runs the statement too.
  std::string explain_analyze(const Statement& statement, const std::vector<Parameter>& parameters = {});
  /// Ends the running statement, from any thread.
  void cancel();

  /// Warnings and notices since the last call: "WARNING: text".
  std::vector<std::string> take_notices();
};

}  // namespace host
