/*
 * Builds random SQL text from one seeded generator. A trial draws the column types first, then a
 * select or set operation delivering them, then perhaps an ordering, and last the planner
 * settings. A select writes its FROM clause first, which fills a scope with typed columns, and
 * expressions, links and conditions pick from that scope. Nested queries recurse with a falling
 * depth, which ends the nesting. As every draw moves the same generator, the order of calls
 * decides the text: one draw more or less changes what follows for the same seed.
 */
#pragma once
// Writes queries over the small tables, and settings under which the planner picks all sorts of plans for them.

#include "small_tables.hpp"

class RandomQuery {
 public:
  explicit RandomQuery(uint64_t seed) : random_(seed) {}

  Trial trial() {
    Trial trial;
    Types types = some_types();
    trial.sql = chance(15) ? set_operation(types, {}, 2) : select(types, {}, 2);
    // Without an ORDER BY, ordered_by keeps its initial value.
    if (chance(45)) trial.sql += order(types.size(), &trial.ordered_by);
    trial.settings = settings();
    return trial;
  }

 private:
  /// Values of one of these can be compared with each other. The last is never delivered: which of its equal
  /// spellings stands for a group is anybody's choice.
  enum Type { Integer, Float, Numeric, Text, Char, Moment, Time, Truth, Collated };
  using Types = std::vector<Type>;
  // A piece of SQL and its type. A list of these serves as a scope: what an expression may name at
  // that point.
  struct Term {
    std::string sql;
    Type type;
  };
  using Terms = std::vector<Term>;

  // The bound must not be 0. A plain remainder gives the same number with every standard library,
  // which std::uniform_int_distribution doesn't promise.
  size_t below(size_t bound) { return random_() % bound; }
  bool chance(size_t percent) { return below(100) < percent; }
  std::string one_of(const std::vector<std::string>& choices) { return choices[below(choices.size())]; }
  // Integer comes out in about 61 of 100 draws: 55 directly, and an eighth of the other 45.
  // Passing `last` relies on the enum's order, with Truth just before Collated.
  Type some_type(Type last = Truth) { return chance(55) ? Integer : Type(below(last + 1)); }
  Type compared_type() {
    Type type = some_type(Collated);
    return type == Truth ? Collated : type;  // the engine compares no truth values
  }
  Types some_types() {
    Types types(1 + below(3));
    for (Type& type : types) type = some_type();
    return types;
  }
  static Terms both(Terms a, const Terms& b) {
    a.insert(a.end(), b.begin(), b.end());
    return a;
  }
  /// Each call of `part` is made after the one before it, which a sum of strings doesn't promise.
  static std::string text(std::initializer_list<std::string> parts) {
    std::string all;
    for (const std::string& part : parts) all += part;
    return all;
  }

  // ---- expressions ----

  std::string constant(Type type) {
    // Indexed by Type, so the rows must keep the enum's order. Repeating an entry, as with $1,
    // makes it likelier.
    static const std::vector<std::string> choices[] = {
        {"0", "1", "2", "3", "7", "70000", "4294967297", "$1", "$1", "$2", "$4"},
        {"0.25::float8", "0.1::float8", "1::float4", "$5"},
        {"0.0", "1.5", "10000.00"},
        {"''::text", "'a'::text", "'b'::text", "'the same fifteen bytes, 1'::text", "$3"},
        {"'a'::bpchar(3)", "'ab '::bpchar(3)"},
        {"date '2000-01-01'", "timestamp '2000-01-01 12:00:00'", "$6"},
        {"time '12:00:00'", "time '00:00:01'"},
        {"'t'::bool", "($1 = 5)"},
        {"'A'::text", "'ss'::text", "$3"}};
    if (type == Integer && chance(4)) return "(SELECT count(*) FROM " + one_of({"own", "nothing", "common"}) + ")";
    return one_of(choices[type]);
  }

  // A scope without the type yields a constant, so callers may ask for any type, even with an
  // empty scope.
  std::string column(Type type, const Terms& scope) {
    std::vector<std::string> fitting;
    for (const Term& term : scope)
      if (term.type == type) fitting.push_back(term.sql);
    return fitting.empty() ? constant(type) : one_of(fitting);
  }

  // Each chance applies to what the lines before it left over: the plain constant gets 15% of the
  // remaining 25%, just under 4% of all calls.
  std::string value(Type type, const Terms& scope) {
    if (chance(75)) return column(type, scope);
    if (chance(15)) return constant(type);
    if (chance(35)) return text({"coalesce(", column(type, scope), ", ", constant(type), ")"});
    if (type == Integer && chance(10)) return "length(" + column(Text, scope) + ")";  // the engine hasn't that
    // The remainder lies between -4 and 4, so it fits int2 whatever the column holds. The test
    // needs the three number types to lead the enum.
    if (type <= Numeric && chance(15))
      return text({"(", column(Integer, scope), " % 5)::",
                   type == Integer ? "int2"
                   : type == Float ? "float4"
                                   : "numeric"});
    // This can't go round in circles: condition asks for values of compared types only, and those
    // are never Truth.
    if (type == Truth) return "(" + condition(scope, 0) + ")";
    if (type == Integer)
      return text({"(", column(type, scope), one_of({" + 1", " - $1", " / 2", " % 3", " * 2"}), ")"});
    if (type == Float || type == Numeric)
      return text({"(", column(type, scope), " + ", column(Integer, scope), " % 5)"});
    return column(type, scope);
  }

  // Swapping the sides leaves the operator as it is, so `x1.a < 3` may come out as `3 < x1.a`,
  // which is another condition and not the same one mirrored.
  std::string comparison(const std::string& left, const std::string& right, size_t equalities = 35) {
    std::string op = chance(equalities) ? " = " : one_of({" < ", " <= ", " > ", " >= ", " <> "});
    return chance(80) ? left + op + right : right + op + left;
  }

  // Only the sub-select branch needs depth. OR and NOT call this again at any depth, but on
  // average a call makes about 0.27 further ones, so the recursion dies out. The OR has its own
  // parentheses because callers put conditions after AND.
  std::string condition(const Terms& scope, int depth) {
    Type type = compared_type();
    if (chance(12)) return text({"(", condition(scope, 0), " OR ", condition(scope, 0), ")"});
    if (chance(3)) return "NOT (" + condition(scope, 0) + ")";
    if (chance(4)) return text({value(type, scope), one_of({" IS NULL", " IS NOT NULL"})});
    if (chance(5)) return one_of({"$1 = 2", "$1 = 5"});
    if (chance(3)) return column(Truth, scope);
    if (depth > 0 && chance(25)) return subselect_condition(scope, depth - 1);
    std::string left = value(type, scope);
    return comparison(left, chance(70) ? constant(type) : value(type, scope));
  }

  // Ties two scopes together, mostly by equality of plain columns. Either side can turn out a
  // constant if its scope lacks the type.
  std::string link(const Terms& left, const Terms& right) {
    Type type = chance(75) ? Integer : compared_type();
    std::string key = chance(85) ? column(type, right) : value(type, right);
    return comparison(key, chance(85) ? column(type, left) : value(type, left), 85);
  }

  std::string subselect_condition(const Terms& outer, int depth) {
    Terms inner;
    // This must come before the links and conditions below, since it fills `inner`, which they
    // pick from.
    std::string from = " FROM " + table(inner);
    if (chance(20)) {
      std::string counted =
          "(SELECT count(*)" + from + " WHERE " + (chance(50) ? link(outer, inner) : condition(inner, 0)) + ")";
      return comparison(column(Integer, outer), counted);
    }
    if (chance(30))
      return text({column(Integer, outer), " IN (", select({Integer}, chance(30) ? outer : Terms(), depth), ")"});
    std::string exists = text({one_of({"", "NOT "}), "EXISTS (SELECT 1", from, " WHERE ", link(outer, inner)});
    return exists + (chance(40) ? " AND " + condition(both(outer, inner), 0) : "") + ")";
  }

  std::string aggregate(Type type, const Terms& scope) {
    std::string distinct = chance(20) ? "(DISTINCT " : "(";
    if (type == Integer && chance(40)) return "count(*)";
    if (type == Integer && chance(60))
      return "count" + distinct + value(chance(90) ? Integer : some_type(), scope) + ")";
    // Addends stay between -99 and 99. PostgreSQL sums int8 as numeric, so the cast brings the
    // result back to an integer.
    if (type == Integer) return "sum" + distinct + column(Integer, scope) + " % 100)::int8";
    if (type == Float && chance(90)) return "sum" + distinct + value(Float, scope) + ")";
    if (type == Truth && chance(90)) return "(" + aggregate(Integer, scope) + " > 2)";
    if (type == Numeric && chance(90)) return "sum" + distinct + value(Numeric, scope) + ")";
    return "min(" + column(type, scope) + ")";  // the engine hasn't that
  }

  // ---- queries ----

  /// Adds its columns to the scope.
  std::string table(Terms& scope) {
    static const Terms columns = {{"id", Integer}, {"a", Integer}, {"a", Integer}, {"b", Integer}, {"s", Integer},
                                  {"f", Float},    {"r", Float},   {"m", Numeric}, {"t", Text},    {"c", Char},
                                  {"d", Moment},   {"ts", Moment}, {"tm", Time},   {"k", Truth},   {"ci", Collated}};
    // Numbers are never reused within an object, so an inner table can't hide an outer one that a
    // correlated condition names.
    std::string alias = "x" + std::to_string(aliases_++);
    for (const Term& column : columns) scope.push_back({alias + "." + column.sql, column.type});
    // Most joins should find both sides on one shard.
    return (chance(home_) ? one_of({"heap1", "keyed1", "keyed1", "listed", "nested", "common"})
                          : one_of(small_table_names)) +
           " " + alias;
  }

  std::string source(Terms& scope, const Terms& before, int depth) {
    if (depth == 0 || chance(78)) return table(scope);
    Types types = some_types();
    // Makes sure that any scope built from a source has an Integer column, as tables do, for links
    // and grouping keys to use.
    types[0] = Integer;
    // The terms in `before` include tables to the left in the same FROM, which a subquery sees
    // only if it is LATERAL. Otherwise it gets no outer terms at all.
    bool lateral = !before.empty() && chance(40);
    Terms outer = lateral ? before : Terms();
    std::string query = chance(25) ? set_operation(types, outer, depth - 1) : select(types, outer, depth - 1);
    if (chance(25)) query += order(types.size(), nullptr);
    std::string alias = "x" + std::to_string(aliases_++);
    // The names c1, c2 and so on are those that select gives its outputs.
    for (size_t i = 0; i < types.size(); i++) scope.push_back({alias + ".c" + std::to_string(i + 1), types[i]});
    return (lateral ? "LATERAL (" : "(") + query + ") " + alias;
  }

  std::string from_where(Terms& scope, const Terms& outer, int depth) {
    std::string sql = " FROM " + source(scope, outer, depth);
    // Depth 2 allows up to three joins at 50% each, depth 1 two and depth 0 one at 25% each; the
    // first miss ends the loop.
    for (int joins = 0; joins < depth + 1 && chance(depth == 2 ? 50 : 25); joins++) {
      Terms added;
      // `source` has to fill `added` before `link` reads it, which the braced list's left-to-right
      // order guarantees.
      sql += text({chance(65) ? " JOIN " : " LEFT JOIN ", source(added, both(scope, outer), depth), " ON ",
                   link(scope, added)});
      scope = both(scope, added);
      if (chance(30)) sql += " AND " + condition(chance(50) ? added : scope, 0);
    }
    std::string word = " WHERE ";
    // The exchange hands out WHERE once and AND from then on. The next line can write AND
    // outright, because under the same test this one has already used up WHERE.
    if (!outer.empty()) sql += std::exchange(word, " AND ") + link(outer, scope);
    if (!outer.empty() && chance(15)) sql += " AND " + condition(outer, 0);  // the same for all rows of one run
    while (chance(40)) sql += std::exchange(word, " AND ") + condition(scope, depth);
    return sql;
  }

  std::string select(const Types& types, const Terms& outer, int depth) {
    Terms scope, keys;
    // Built first though it's written last: the outputs need the scope it fills.
    std::string rest = from_where(scope, outer, depth);
    bool grouped = chance(35);
    std::string list;
    for (size_t i = 0; i < types.size(); i++) {
      std::string output = value(types[i], chance(90) ? scope : both(scope, outer));
      // An output without both an x and a dot names no column, like `7` or `'a'::text`, and is
      // replaced by an aggregate. As a key, a bare 7 would be read by GROUP BY as the seventh
      // output. If no output becomes a key here, all are aggregates, which is valid without GROUP
      // BY.
      if (grouped &&
          (chance(types[i] <= Numeric ? 50 : 5) || output.find('x') == output.npos || output.find('.') == output.npos))
        output = aggregate(types[i], scope) + (types[i] == Integer && chance(15) ? " + $1" : "");
      else if (grouped)
        keys.push_back({output, types[i]});
      list += (i > 0 ? ", " : "") + output + " AS c" + std::to_string(i + 1);
    }
    // A key that may not be among the outputs, so that several groups can deliver equal rows.
    if (grouped && chance(20)) keys.push_back({column(Integer, scope), Integer});
    for (size_t i = 0; i < keys.size(); i++) rest += (i > 0 ? ", " : " GROUP BY ") + keys[i].sql;
    if (grouped && chance(30)) {
      // HAVING may name only keys and aggregates, so conditions pick from these instead of the
      // scope. The aggregate is added last, where back() finds it.
      Terms known = both(keys, {{aggregate(Integer, scope), Integer}});
      rest += " HAVING " + comparison(known.back().sql, one_of({"1", "3", "$1"}));
      if (chance(40)) rest += " OR " + condition(known, 0);
    }
    return "SELECT " + list + rest;
  }

  std::string set_operation(const Types& types, const Terms& outer, int depth) {
    // Both sides get the same types, so their columns match. The parentheses keep a side's ORDER
    // BY and LIMIT from applying to the whole union, and keep nested operations grouped as drawn.
    auto side = [&] {
      if (depth > 0 && chance(25)) return "(" + set_operation(types, outer, depth - 1) + ")";
      std::string query = select(types, outer, std::min(depth, 1));
      return chance(10) ? "(" + query + order(types.size(), nullptr) + ")" : query;
    };
    return text({side(), one_of({" UNION ", " UNION ALL "}), side()});
  }

  /// Which rows a limit leaves is certain only if all columns are keys.
  std::string order(size_t columns, size_t* ordered_by) {
    // Without `ordered_by` the query is nested and sorts by all columns. With it, half the
    // orderings take no limit and may sort by fewer: of three columns, a draw of 1 gives `ORDER BY
    // 1, 2` and reports 2.
    bool limited = !ordered_by || chance(50);
    size_t keys = limited ? columns : 1 + below(columns);
    if (ordered_by) *ordered_by = keys;
    std::string sql;
    for (size_t i = 1; i <= keys; i++)
      sql += text({i > 1 ? ", " : " ORDER BY ", std::to_string(i),
                   one_of({"", "", "", " DESC", " NULLS FIRST", " DESC NULLS LAST"})});
    if (limited && chance(90)) sql += " LIMIT " + one_of({"0", "1", "3", "10", "$2"});
    if (limited && chance(30)) sql += " OFFSET " + one_of({"1", "5", "$2"});
    return sql;
  }

  // Returns name=value pairs, each followed by a space. A name can occur twice, as
  // net_motion_penalty may, with the larger value after the smaller.
  std::string settings() {
    std::string all;
    for (const std::string& table : small_table_names)
      if (chance(70)) all += table + "=" + one_of({"1", "30", "5000", "200000", "3000000"}) + " ";
    for (std::string kind :
         {"indexscan", "seqscan", "sqlscan", "nestloop", "hashjoin", "aggregate", "append", "sort", "limit"})
      if (chance(kind == "hashjoin" ? 30 : 8)) all += "enable_custom_" + kind + "=off ";
    for (std::string kind : {"hashjoin", "nestloop", "aggregate", "sort"})
      all += "custom_" + kind + "_parallelism=" + one_of({"1", "3", "8"}) + " ";
    if (chance(70)) all += "own_node_cost=1000000 ";
    for (const char* setting :
         {"channel_size=1", "work_mem=64", "aggregate_ignore_work_mem=off", "enable_seqscan=off",
          "enable_partition_prune=off", "enable_snapshot_donor=off", "net_motion_penalty=0",
          "net_motion_penalty=100000", "cpu_tuple_cost=1", "enable_partitionwise_join=on", "random_page_cost=0"})
      if (chance(15)) all += std::string(setting) + " ";
    return all;
  }

  // Must be declared before home_, whose initializer already draws from it.
  std::mt19937_64 random_;
  // The percentage of tables taken from the short list in `table`, drawn once per object: at 0
  // none are, at 99 nearly all.
  size_t home_ = below(100);
  // Not reset between trials, so a trial's text also depends on the ones made before it by the
  // same object.
  int aliases_ = 0;
};
