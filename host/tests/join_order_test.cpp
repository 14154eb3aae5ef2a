// Random trees of joins, in whatever order and with whatever parameterised scans the planner chooses, against the same
// trees evaluated as they are written.

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <random>

#include "host/server.hpp"
#include "testing/storage_node.hpp"

namespace {

// Columns are numbered across the whole query as table * columns_each plus 0 for k or 1 for v, so
// t3.v is 3 * 2 + 1 = 7. A Row is indexed by that number.
constexpr int most_tables = 5, columns_each = 2;

using Value = std::optional<int>;
using Row = std::array<Value, most_tables * columns_each>;  // of all tables of a query; null where one isn't joined
using Rows = std::vector<Row>;

struct Table {
  const char* name;
  std::vector<std::array<Value, columns_each>> rows;
};
constexpr auto null = std::nullopt;
// The order counts: create_tables() recognises the sharded and the partitioned table by their
// addresses in this array. Nulls and repeated keys let a row find no match, one or several.
const Table tables[] = {{"here", {{1, 2}, {2, null}, {2, 1}}},
                        {"sharded", {{1, 1}, {2, 3}, {3, null}, {null, 2}}},
                        {"parted", {{1, 2}, {2, 2}, {3, 1}, {3, null}}}};

struct Condition {
  std::string sql;
  std::function<bool(const Row&)> holds;  // no condition is negated, so null is as good as false
};

/// A join of the tables from `first` up to `end`.
struct Tree {
  std::string sql;
  Rows rows;
  int first, end;
};

// One random sequence makes the choices, so a seed stands for one query. Draws sit in separate
// declarators or braced lists, which are evaluated left to right; two draws among the arguments of
// one call could come in either order and change what a seed means.
class Generator {
 public:
  explicit Generator(unsigned seed) : random_(seed) {}

  /// Its rows as the server shows them, sorted.
  std::pair<std::string, std::vector<std::string>> query() {
    // Two to five tables, of which the first `joined`, at least one, go into FROM and the others
    // into an EXISTS. With count 4 and a draw of 3, joined is 1 and t1 to t3 are left for the
    // subquery.
    int count = 2 + below(most_tables - 1), joined = count - below(count);
    Tree from = tree(0, joined);
    Condition where = condition(from, from);
    std::erase_if(from.rows, std::not_fn(where.holds));
    // exists() also removes rows from `from`, so it has to run before the lines are made.
    // Appending AND keeps the meaning because condition() puts parentheses around an OR.
    if (joined < count) where.sql += " AND " + exists(from, tree(joined, count));

    int shown[] = {column_in(from), column_in(from)};
    std::vector<std::string> lines;
    for (const Row& row : from.rows) lines.push_back(text(row[shown[0]]) + "|" + text(row[shown[1]]));
    std::ranges::sort(lines);
    return {"SELECT " + name(shown[0]) + ", " + name(shown[1]) + " FROM " + from.sql + " WHERE " + where.sql, lines};
  }

  int below(int limit) { return static_cast<int>(random_() % limit); }

  static std::string text(Value value) { return value ? std::to_string(*value) : "NULL"; }

 private:
  static std::string name(int column) {
    return "t" + std::to_string(column / columns_each) + (column % columns_each ? ".v" : ".k");
  }
  int column_in(const Tree& tree) { return tree.first * columns_each + below((tree.end - tree.first) * columns_each); }

  // `a` comes from the left tree and `b` from the right, which are the same tree for a WHERE.
  // Three of the twelve cases recurse, twice each, so a call leads to half a further call on
  // average and the recursion dies out.
  Condition condition(const Tree& left, const Tree& right) {
    int a = column_in(left), b = column_in(right), one = below(2) ? a : b;
    switch (below(12)) {
      case 0:
      case 1:
      case 2: {
        Condition x = condition(left, right), y = condition(left, right);
        if (below(3) == 0)
          return {"(" + x.sql + " OR " + y.sql + ")", [=](const Row& row) { return x.holds(row) || y.holds(row); }};
        return {x.sql + " AND " + y.sql, [=](const Row& row) { return x.holds(row) && y.holds(row); }};
      }
      case 3:
        return {name(one) + " IS NULL", [=](const Row& row) { return !row[one]; }};
      case 4:
        return {name(one) + " > 1", [=](const Row& row) { return row[one] > 1; }};
      case 5:
        return {"coalesce(" + name(a) + ", 2) = coalesce(" + name(b) + ", 2)",
                [=](const Row& row) { return row[a].value_or(2) == row[b].value_or(2); }};
      case 6: {
        bool truth = below(4);
        // The test passes 1 as $1, so `$1 = 1` holds and the other two texts don't. Three draws in
        // four make it true.
        return {truth ? "$1 = 1" : below(2) ? "$1 = 0" : "false", [=](const Row&) { return truth; }};
      }
      case 7:
        // An empty optional compares as less than any number, while SQL gives null, so row[a] has
        // to be checked. A null row[b] fails by itself.
        return {name(a) + " <= " + name(b), [=](const Row& row) { return row[a] && row[a] <= row[b]; }};
      case 8: {  // may need both inputs of a join, and an outer row too
        int c = column_in(right);
        return {
            name(a) + " = " + name(b) + " AND " + name(a) + " + " + name(b) + " > " + name(c) + " * 2",
            [=](const Row& row) { return row[a] && row[a] == row[b] && row[c] && *row[a] + *row[b] > *row[c] * 2; }};
      }
      default:
        // Two empty optionals are equal in C++, but NULL = NULL doesn't hold in SQL, hence the
        // check of row[a].
        return {name(a) + " = " + name(b), [=](const Row& row) { return row[a] && row[a] == row[b]; }};
    }
  }

  // `outer` is a copy that serves as the work row: each inner row overwrites just the inner
  // tables' columns, so the outer values stay there for `on` to read. Joins and EXISTS both go
  // through here.
  static Rows matches(Row outer, const Tree& inner, const Condition& on) {
    Rows found;
    for (const Row& row : inner.rows) {
      for (int i = inner.first * columns_each; i < inner.end * columns_each; i++) outer[i] = row[i];
      if (on.holds(outer)) found.push_back(outer);
    }
    return found;
  }

  Tree tree(int first, int end) {
    Tree result = {"", {}, first, end};
    if (end - first == 1) {
      const Table& table = tables[below(std::size(tables))];
      result.sql = table.name + (" t" + std::to_string(first));
      // emplace_back() makes a row of nulls and only this table's two columns are filled in. That
      // is why a LEFT JOIN can keep an unmatched row just as it is.
      for (const auto& values : table.rows)
        std::ranges::copy(values, &result.rows.emplace_back()[first * columns_each]);
      return result;
    }
    int middle = first + 1 + below(end - first - 1);
    Tree left = tree(first, middle), right = tree(middle, end);
    Condition on = condition(left, right);
    bool keeps_unmatched = below(2);
    result.sql = "(" + left.sql + (keeps_unmatched ? " LEFT JOIN " : " JOIN ") + right.sql + " ON " + on.sql + ")";
    for (const Row& row : left.rows) {
      Rows found = matches(row, right, on);
      if (found.empty() && keeps_unmatched) found = {row};
      result.rows.insert(result.rows.end(), found.begin(), found.end());
    }
    return result;
  }

  /// Takes the rows that fail it from `outer`.
  std::string exists(Tree& outer, const Tree& inner) {
    Condition on = condition(outer, inner);
    bool negated = below(2);
    // For EXISTS a row goes when it has no match (true != false), for NOT EXISTS when it has one
    // (false != true).
    std::erase_if(outer.rows, [&](const Row& row) { return matches(row, inner, on).empty() != negated; });
    return std::string(negated ? "NOT " : "") + "EXISTS (SELECT 1 FROM " + inner.sql + " WHERE " + on.sql + ")";
  }

  std::mt19937 random_;
};

/// The first table lives in the server, the second on the node, and the third has a partition on each.
void create_tables(host::Server& server, StorageNode& node) {
  node.run("CREATE DATABASE t; CREATE TABLE t.sharded (k INT, v INT); CREATE TABLE t.high LIKE t.sharded");
  server.add_shard(1, {node.host, node.port(), node.user, node.password});
  host::TableDefinition definition = {
      .name = "", .columns = {{"k", "int4"}, {"v", "int4"}}, .indexes = {{"k", {"k"}}, {"v", {"v"}}}};
  // By reference, as the address of `table` is compared below. The partitioned table has to come
  // last, because the definition is reused and its partitioning isn't cleared between tables.
  for (const Table& table : tables) {
    definition.name = std::string("t.") + table.name;
    definition.shard = &table == &tables[1];
    if (&table == &tables[2])
      definition.partitioning = {
          host::Partitioning::Range, "k", {{.name = "t.low", .to = "2"}, {.name = "t.high", .shard = 1, .from = "2"}}};
    definition.contents.clear();
    for (auto [k, v] : table.rows) {
      auto cell = [](Value value) { return value ? host::Cell(std::to_string(*value)) : null; };
      definition.contents.push_back({cell(k), cell(v)});
    }
    server.create_table(definition);
    for (const auto& row : definition.contents)
      if (std::string home = server.partition_of(table.name, row); home == "t.sharded" || home == "t.high")
        node.run("INSERT INTO " + home + " VALUES (" + row[0].value_or("NULL") + ", " + row[1].value_or("NULL") + ")");
  }
}

TEST(JoinOrders, ChangeNoRow) {
  StorageNode node;
  host::Server server;
  create_tables(server, node);
  const unsigned queries = getenv("QUERIES") ? atoi(getenv("QUERIES")) : 2000;
  unsigned with_rows = 0, with_lookups = 0;
  for (unsigned seed = 0; seed < queries; seed++) {
    Generator generator(seed);
    auto [sql, expected] = generator.query();
    for (const Table& table : tables) server.believe_rows(table.name, generator.below(2) ? 3 : 1e6);
    std::string plan = server.explain(sql, {{"int4", "1"}});
    std::vector<std::string> rows = server.run(sql, {{"int4", "1"}}).lines();
    std::ranges::sort(rows);
    ASSERT_EQ(rows, expected) << "seed " << seed << ": " << sql << "\n" << plan;
    with_rows += !rows.empty();
    with_lookups += plan.find("= ?") != plan.npos || plan.find("? =") != plan.npos;
  }
  // Keeps the comparison from becoming hollow: of 2000 queries, more than 666 must return rows and
  // more than 400 must have an equality with ? in their plan.
  EXPECT_GT(with_rows, queries / 3);
  EXPECT_GT(with_lookups, queries / 5);
}

}  // namespace
