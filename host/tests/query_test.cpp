// What the server answers on its own. The rows here were worked out by hand: every other test of whole queries trusts
// this server.

#include <gtest/gtest.h>

#include <algorithm>

#include "host/server.hpp"

namespace {

using host::Partitioning;
constexpr auto null = std::nullopt;

struct Case {
  const char* sql;
  // Columns are joined by | and rows by one blank, so a result without rows is the empty string.
  // Sorting as text puts 30 before 9.
  const char* rows;  // with blanks between them; sorted as texts unless the query has an order of its own
  const char* in_plan = "";
  // A plan without an empty line doesn't contain this default, so a case that names nothing
  // passes. The search is for a substring: p_mid also rules out p_mid_uv, p_mid_w and p_mid_rest.
  const char* not_in_plan = "\n\n";
};

class Queries : public testing::Test {
 protected:
  // Runs once for the whole suite. The fixture's own `server` answers from the tables made through
  // this short-lived one, so they outlast it and are shared by the tests; a test that changed a
  // row would disturb the others.
  static void SetUpTestSuite() {
    host::Server server;
    // Ids 2 and 3 share x, and their s differs only in case, which the collation ignores, so
    // grouping by s gives three groups. Id 4 is null everywhere but in its key.
    server.create_table({.name = "t.a",
                         .columns = {{"id", "int4"}, {"x", "int4"}, {"s", "varchar(5)", "utf8mb4_general_ci"}},
                         .primary_key = {"id"},
                         .contents = {{"1", "10", "b"}, {"2", "20", "A"}, {"3", "20", "a"}, {"4", null, null}}});
    // Has a repeated id and nulls in both columns. The row with id 2 and no y is a real match that
    // looks like a missing one if only y is examined.
    server.create_table({.name = "t.b",
                         .columns = {{"id", "int8"}, {"y", "int4"}},
                         .contents = {{"1", "10"}, {"2", null}, {"2", "5"}, {"5", "20"}, {null, "7"}}});
    server.create_table({.name = "t.c",
                         .columns = {{"k", "int2"}, {"n", "numeric(5,2)"}},
                         .contents = {{"5", "1.5"}, {"10", "2"}, {"10", null}}});
    server.create_table({.name = "t.nothing", .columns = {{"z", "int4"}}});

    // Null is listed together with w, so `w IS NULL` leads to t.p_mid_w. A word in neither list,
    // such as z, goes to the default partition.
    Partitioning by_word = {Partitioning::List,
                            "w",
                            {{.name = "t.p_mid_uv", .values = {"v", "u"}},
                             {.name = "t.p_mid_w", .values = {"w", null}},
                             {.name = "t.p_mid_rest", .is_default = true}}};
    // Bounds include `from` and exclude `to`: 9 is in t.p_low and 10 in t.p_mid, where w picks
    // among three more partitions. Keys from 20 to 29 and null fit no range and land in t.p_gap.
    // That makes six partitions that hold rows themselves, the number from which the tests count
    // removed subplans.
    server.create_table({.name = "t.p",
                         .columns = {{"k", "int4"}, {"w", "varchar(3)"}},
                         .contents = {{"-5", "u"},
                                      {"9", "v"},
                                      {"10", "u"},
                                      {"12", "w"},
                                      {"15", null},
                                      {"19", "z"},
                                      {"20", "u"},
                                      {"30", "v"},
                                      {null, "w"}},
                         .partitioning = {Partitioning::Range,
                                          "k",
                                          {{.name = "t.p_low", .to = "10"},
                                           {.name = "t.p_mid", .from = "10", .to = "20", .partitioning = by_word},
                                           {.name = "t.p_high", .from = "30"},
                                           {.name = "t.p_gap", .is_default = true}}}});
    server.create_table(
        {.name = "t.h",
         .columns = {{"k", "int8"}},
         .contents = {{"0"}, {"1"}, {"2"}, {"-3"}, {"5000000000"}, {null}},
         .partitioning = {Partitioning::Hash, "k", {{"t.h0"}, {"t.h1"}, {"t.h2"}, {"t.h3"}, {"t.h4"}}}});
  }

  /// The rows, or the failure.
  std::string answer(const std::string& sql) {
    std::vector<std::string> lines;
    try {
      lines = server.run(sql, parameters).lines();
    } catch (const host::Error& error) {
      // A failure becomes text too, SQLSTATE first, so check() reports it as a wrong answer and
      // MistakesAreNamed can compare it.
      return error.sqlstate + " " + error.message;
    }
    // The lines are sorted unless the last ORDER BY belongs to the query itself. A ") " after it
    // with no "(" before that closes a subquery around it, so the lines of `ORDER BY y DESC LIMIT
    // 1) s` are sorted, while those of `ORDER BY sum(id) DESC` keep the server's order. With
    // neither found, npos < npos is false and the order is kept as well.
    if (size_t order = sql.rfind("ORDER BY"); order == sql.npos || sql.find(") ", order) < sql.find("(", order))
      std::ranges::sort(lines);
    std::string text;
    for (const std::string& line : lines) text += (text.empty() ? "" : " ") + line;
    return text;
  }

  /// Whatever the planner believes of the tables, and so in whichever order it joins them.
  void check(std::initializer_list<Case> cases) {
    for (const Case& test : cases)
      for (int big = 0; big < 8; big++) {
        // The three bits of `big` choose the sizes: 5 is binary 101, so a and c count as 10,000
        // rows and b as 3. The expected rows and the texts sought in the plan must hold for all
        // eight combinations.
        for (int i = 0; i < 3; i++) server.believe_rows({"abc"[i]}, big >> i & 1 ? 10'000 : 3);
        std::string plan = server.explain(test.sql, parameters);
        SCOPED_TRACE(test.sql + ("\n" + plan));
        EXPECT_EQ(answer(test.sql), test.rows);
        EXPECT_NE(plan.find(test.in_plan), plan.npos) << test.in_plan;
        EXPECT_EQ(plan.find(test.not_in_plan), plan.npos) << test.not_in_plan;
        if (HasFailure()) break;
      }
    EXPECT_EQ(server.take_notices(), std::vector<std::string>());
  }

  host::Server server;
  // $1 to $4 are 2, null, 12 and 'u', handed to each query whether it uses them or not. $5 is the
  // first without a value, which MistakesAreNamed needs.
  std::vector<host::Parameter> parameters = {{"int4", "2"}, {"int4", null}, {"int8", "12"}, {"text", "u"}};
};

// NOT binds less tightly than a comparison but more than AND, and OR comes last, so the second
// case is true and false or null, which is null. 1.005 rounds away from zero to 1.01, and 2024 has
// a February 29. A condition that is constantly false must leave no scan in the plan.
TEST_F(Queries, Expressions) {
  check({
      {"SELECT 1 + 2 * 3, (1 + 2) * 3, 7 - 2 - 1, -2 * -3, -(1 + 1), 7 % 4, 'a' || 'b''c'", "7|9|4|6|-2|3|ab'c"},
      {"select not 1 = 2 and 1 <> 1 or null, null is null, not null is not null", "NULL|t|t"},
      {"SELECT CAST(1.5 AS integer), 3000000000 + 1, .5e1, 1.005::numeric(4,2), date '2024-02-28' + 2",
       "2|3000000001|5|1.01|2024-03-01"},
      {"SELECT coalesce(x, 0.5, NULL), coalesce(NULL, s, 'none') FROM a WHERE id > 2", "0.5|none 20|a"},
      {"SELECT id, $1 + id, $2 FROM t.a AS \"T\" WHERE \"T\".s = 'a';", "2|4|NULL 3|5|NULL"},
      {"SELECT c.*, * FROM c WHERE n < 2", "5|1.50|5|1.50"},
      {"SELECT count(*) FROM (SELECT FROM a) s", "4"},
      {"SELECT 1 WHERE $1 = 3", ""},
      {"SELECT id FROM a WHERE 1 > 2", "", "One-Time Filter: f", "Seq Scan"},
  });
}

// In the last case, a joined to b gives one row for id 1 and two for id 2. Its y of 10 meets two
// rows of c and the others come through once, so 4 rows times 3^5 = 243 make 972. In the case with
// 15, k is 10 where n is 2, which leaves a.id + b.id = 5: 3 + 2 twice and 4 + 1.
TEST_F(Queries, InnerJoins) {
  check({
      {"SELECT a.id, y FROM a JOIN b ON a.id = b.id", "1|10 2|5 2|NULL"},
      {"SELECT a.id, b.id FROM a, b WHERE x = y AND a.id < b.id", "2|5 3|5"},
      {"SELECT a.id, n FROM c, a, b WHERE a.id = b.id AND y = k", "1|2.00 1|NULL 2|1.50"},
      {"SELECT count(*) FROM a CROSS JOIN b, c", "60"},
      {"SELECT a.id FROM a, b, c WHERE a.id + b.id + k = 15 AND n = 2", "3 3 4"},
      {"SELECT count(*) FROM a, b WHERE $1 = 2", "20", "One-Time Filter: ($1 = 2)\n"},
      {"SELECT count(*) FROM a JOIN b ON $1 = 3", "0"},
      {"SELECT a.id FROM a, b WHERE a.id = 1 AND b.id = NULL + 1", ""},
      {"SELECT a.id, f.id FROM a, a b, a c, a d, a e, a f WHERE a.x = f.x AND a.id = b.id AND b.id = c.id AND "
       "c.id < d.id AND d.id = e.id AND e.id = f.id",
       "2|3"},
      {"SELECT count(*) FROM a, c c1, c c2, c c3, c c4, c c5, b LEFT JOIN c ON y = c.k WHERE a.id = b.id", "972"},
  });
}

// An Anti Join fits only where the WHERE clause can't hold for a matched row. A matched b.id can't
// be null, but id 2 matches a row whose y is null, so `y IS NULL` must stay a Left Join and return
// 2 as well. For the parentheses, follow id 3: with c joined last, its null y becomes 5 and finds
// k 5; with c joined inside, there is no row of b for it and k stays null.
TEST_F(Queries, LeftJoins) {
  check({
      {"SELECT a.id, y FROM a LEFT JOIN b ON a.id = b.id", "1|10 2|5 2|NULL 3|NULL 4|NULL"},
      // The same condition in ON and in WHERE: on the inner side, the outer side, both, and neither.
      {"SELECT a.id, y FROM a LEFT JOIN b ON a.id = b.id AND y > 5", "1|10 2|NULL 3|NULL 4|NULL"},
      {"SELECT a.id, y FROM a LEFT JOIN b ON a.id = b.id WHERE y > 5", "1|10"},
      {"SELECT a.id, y FROM a LEFT JOIN b ON a.id = b.id AND x = 20", "1|NULL 2|5 2|NULL 3|NULL 4|NULL"},
      {"SELECT a.id, y FROM a LEFT JOIN b ON a.id = b.id WHERE x = 20", "2|5 2|NULL 3|NULL"},
      {"SELECT a.id, y FROM a LEFT JOIN b ON a.id = b.id AND (x = 10 OR y = 5)", "1|10 2|5 3|NULL 4|NULL"},
      {"SELECT a.id, y FROM a LEFT JOIN b ON a.id = b.id WHERE x = 10 OR y = 5", "1|10 2|5"},
      {"SELECT a.id, y FROM a LEFT JOIN b ON a.id = b.id AND $1 = 3", "1|NULL 2|NULL 3|NULL 4|NULL"},
      {"SELECT a.id, y FROM a LEFT JOIN b ON a.id = b.id WHERE $1 = 3", ""},
      // Only a key that is null says that there was no match.
      {"SELECT a.id, y FROM a LEFT JOIN b ON a.id = b.id WHERE b.id IS NULL", "3|NULL 4|NULL", "Anti Join"},
      {"SELECT a.id FROM a LEFT JOIN b ON a.id = b.id WHERE y IS NULL", "2 3 4", "Left Join"},
      {"SELECT a.id FROM a LEFT JOIN b ON a.id = b.id WHERE b.id IS NULL AND coalesce(y, x) = 20", "3", "Anti Join"},
      {"SELECT a.id FROM a LEFT JOIN b ON x = coalesce(y, 20) WHERE y IS NULL", "2 3 4", "Left Join"},
      // Where the parentheses stand matters.
      {"SELECT a.id, k FROM a LEFT JOIN b ON a.id = b.id JOIN c ON coalesce(y, 5) = k", "1|10 1|10 2|5 2|5 3|5 4|5"},
      {"SELECT a.id, k FROM a LEFT JOIN (b JOIN c ON coalesce(y, 5) = k) ON a.id = b.id",
       "1|10 1|10 2|5 2|5 3|NULL 4|NULL"},
      {"SELECT a.id, k FROM a LEFT JOIN b ON a.id = b.id LEFT JOIN c ON y IS NULL AND k = 5",
       "1|NULL 2|5 2|NULL 3|5 4|5"},
      {"SELECT a.id, k FROM a LEFT JOIN (b LEFT JOIN c ON y IS NULL AND k = 5) ON a.id = b.id",
       "1|NULL 2|5 2|NULL 3|NULL 4|NULL"},
      {"SELECT a.id, y FROM a LEFT JOIN (b LEFT JOIN c ON y = k) ON a.id = b.id AND k IS NULL",
       "1|NULL 2|NULL 3|NULL 4|NULL"},
      {"SELECT a.id, k FROM a LEFT JOIN (b JOIN c ON $1 = 3) ON a.id = b.id", "1|NULL 2|NULL 3|NULL 4|NULL"},
      {"SELECT a.id, y FROM a LEFT JOIN (b JOIN c ON y = k AND b.id = NULL) ON true WHERE a.id = 1", "1|NULL"},
      {"SELECT id, one FROM a LEFT JOIN (SELECT 1 AS one, k FROM c WHERE n = 2) s ON x = k",
       "1|1 2|NULL 3|NULL 4|NULL"},
      {"SELECT k, z FROM c LEFT OUTER JOIN nothing ON k = z", "10|NULL 10|NULL 5|NULL"},
  });
}

// The subquery sees the current row of a. In the first case x 10 leaves 5 and 7, of which 7 is
// taken, while id 4, whose x is null, gets no row and drops out. In the last case the aggregate
// returns a row even from nothing, so id 4 stays with 0 + null, and id 1 gives 2 + 10 = 12.
TEST_F(Queries, LateralJoins) {
  check({
      {"SELECT id, y FROM a, LATERAL (SELECT y FROM b WHERE y < x ORDER BY y DESC LIMIT 1) s", "1|7 2|10 3|10"},
      {"SELECT id, y FROM a LEFT JOIN LATERAL (SELECT y FROM b WHERE b.id = a.id) s ON y < x",
       "1|NULL 2|5 3|NULL 4|NULL"},
      {"SELECT a.id, v FROM a LEFT JOIN b ON a.id = b.id, LATERAL (SELECT coalesce(y, 0) + a.id AS v) s",
       "1|11 2|2 2|7 3|3 4|4"},
      {"SELECT a.id, v FROM a LEFT JOIN (c JOIN LATERAL (SELECT k + x AS v) s ON n = 2) ON v > 20",
       "1|NULL 2|30 3|30 4|NULL"},
      {"SELECT id, v FROM a, LATERAL (SELECT x AS v UNION SELECT 10) s WHERE id < 3", "1|10 2|10 2|20"},
      {"SELECT id, v FROM a, LATERAL (SELECT count(*) + (SELECT x) AS v FROM b WHERE y < x) s",
       "1|12 2|23 3|23 4|NULL"},
  });
}

// Nulls decide several of these. b has a null id, so `id NOT IN` is false or null and returns
// nothing, whereas NOT EXISTS takes an unknown comparison for no match and returns id 4. EXISTS
// over count(*) without GROUP BY finds its one row whatever the input. The subqueries expected as
// InitPlan don't read the outer row.
TEST_F(Queries, SubSelects) {
  check({
      {"SELECT id FROM a WHERE EXISTS (SELECT * FROM b WHERE b.id = a.id)", "1 2", "Semi Join"},
      {"SELECT id FROM a WHERE NOT EXISTS (SELECT 1 FROM b WHERE y = x)", "4", "Anti Join"},
      {"SELECT id FROM a WHERE EXISTS (SELECT 1 FROM b WHERE b.id = a.id AND x = 20)", "2", "Semi Join"},
      {"SELECT id FROM a WHERE NOT EXISTS (SELECT 1 FROM b WHERE b.id = a.id AND x = 20)", "1 3 4", "Anti Join"},
      {"SELECT id FROM a WHERE NOT EXISTS (SELECT 1 FROM b WHERE b.id = a.id AND $1 = 3)", "1 2 3 4", "Anti Join"},
      {"SELECT id FROM a WHERE x IN (SELECT y FROM b) AND id > 1", "2 3", "Semi Join"},
      {"SELECT id FROM a WHERE id IN (SELECT count(*) FROM b GROUP BY id)", "1 2", "Semi Join"},
      {"SELECT id FROM a WHERE EXISTS (SELECT 1 FROM b, c WHERE y = k AND b.id = a.id AND n IS NULL)", "1",
       "Semi Join"},
      {"SELECT id FROM a WHERE id IN (SELECT id FROM b WHERE NOT EXISTS (SELECT 1 FROM c WHERE k = y))", "2",
       "Anti Join"},
      {"SELECT a.id FROM a LEFT JOIN b ON a.id = b.id WHERE NOT EXISTS (SELECT 1 FROM c WHERE k = y)", "2 3 4",
       "Anti Join"},
      // These can't be joins.
      {"SELECT id FROM a WHERE EXISTS (SELECT 1 FROM b WHERE b.id = a.id AND EXISTS (SELECT 1 FROM c WHERE k = x))",
       "1", "SubPlan"},
      {"SELECT id FROM a WHERE EXISTS (SELECT count(*) FROM b WHERE b.id = a.id)", "1 2 3 4", "SubPlan"},
      {"SELECT id FROM a WHERE id = 4 OR EXISTS (SELECT 1 FROM c WHERE k = x)", "1 4", "SubPlan"},
      {"SELECT id FROM a WHERE id NOT IN (SELECT id FROM b)", ""},
      {"SELECT id, x NOT IN (SELECT k FROM c), x IN (SELECT z FROM nothing) FROM a", "1|f|f 2|t|f 3|t|f 4|NULL|f"},
      {"SELECT k FROM c WHERE NOT EXISTS (SELECT 1 FROM nothing)", "10 10 5", "InitPlan"},
      {"SELECT id, (SELECT z FROM nothing) FROM a WHERE x = (SELECT max(k) FROM c)", "1|NULL", "InitPlan"},
      {"SELECT id, (SELECT sum(y) FROM b WHERE b.id <= a.id) FROM a", "1|10 2|15 3|15 4|15", "SubPlan"},
      {"SELECT id, (SELECT (SELECT s || '!') FROM c WHERE k = 5) FROM a", "1|b! 2|A! 3|a! 4|NULL"},
  });
}

TEST_F(Queries, Groups) {
  check({
      {"SELECT count(*), count(y), sum(y), sum(id), min(y), max(y), avg(y) FROM b",
       "5|4|42|10|5|20|10.5000000000000000"},
      {"SELECT count(*), count(z), sum(z), avg(z), max(z) FROM nothing", "0|0|NULL|NULL|NULL"},
      {"SELECT z, count(*) FROM nothing GROUP BY z", ""},
      {"SELECT sum(id), x FROM a GROUP BY x", "1|10 4|NULL 5|20"},
      {"SELECT count(*) FROM a GROUP BY s", "1 1 2"},
      {"SELECT count(DISTINCT x), sum(DISTINCT x), count(DISTINCT s), max(s), avg(x::float4 / 2 * 3) FROM a",
       "2|30|2|b|25"},
      {"SELECT k, sum(n), count(n) FROM c GROUP BY 1", "10|2.00|1 5|1.50|1"},
      {"SELECT id % 2 AS odd, (id % 2) * 10 + max(id) FROM a GROUP BY odd", "0|4 1|13"},
      {"SELECT x FROM a GROUP BY x HAVING x < 15 OR count(*) > 1", "10 20"},
      {"SELECT 1 FROM a HAVING min(id) > 1", ""},
      {"SELECT 1 FROM a GROUP BY 1", "1"},
      {"SELECT s, count(y) FROM a LEFT JOIN b ON a.id = b.id GROUP BY a.id", "A|1 NULL|0 a|0 b|1"},
      {"SELECT n, count(*) FROM (SELECT count(*) AS n FROM b GROUP BY id) s GROUP BY n", "1|3 2|1"},
      {"SELECT count(*) WHERE false", "0"},
  });
}

// Nulls come last when ascending and first when descending unless the query says otherwise. A and
// a are equal under the collation, so -id decides and id 3 precedes 2. A null OFFSET skips
// nothing, and an ORDER BY on a constant must not cause a Sort.
TEST_F(Queries, OrdersAndLimits) {
  check({
      {"SELECT y FROM b ORDER BY y", "5 7 10 20 NULL"},
      {"SELECT y FROM b ORDER BY 1 DESC", "NULL 20 10 7 5"},
      {"SELECT y FROM b ORDER BY id NULLS FIRST, y DESC NULLS LAST", "7 10 5 NULL 20",
       "Sort Key: id NULLS FIRST, y DESC NULLS LAST"},
      {"SELECT id FROM a ORDER BY s, -id", "3 2 1 4"},
      {"SELECT -id AS id FROM a ORDER BY id", "-4 -3 -2 -1"},
      {"SELECT x FROM a GROUP BY x ORDER BY sum(id) DESC", "20 NULL 10"},
      {"SELECT 7, id FROM a WHERE id = 1 ORDER BY 1", "7|1", "", "Sort"},
      {"SELECT y FROM b ORDER BY y LIMIT 2 OFFSET 1", "7 10"},
      {"SELECT y FROM b ORDER BY y OFFSET $1 LIMIT ALL", "10 20 NULL"},
      {"SELECT y FROM b ORDER BY y LIMIT (SELECT min(id) FROM a) OFFSET $2", "5"},
      {"SELECT y FROM b LIMIT 0", ""},
      {"SELECT y FROM b OFFSET 5", ""},
      {"SELECT y FROM (SELECT id, y FROM b ORDER BY y DESC OFFSET 2) s WHERE id > 0 ORDER BY y DESC", "10 5"},
      {"SELECT * FROM (SELECT y FROM b ORDER BY id, y LIMIT 2) s", "10 5"},
      {"SELECT id, y FROM a, LATERAL (SELECT y FROM b ORDER BY y LIMIT 1 OFFSET a.id) s", "1|7 2|10 3|20 4|NULL"},
  });
}

// UNION and UNION ALL group from the left: 10 and 5 without duplicates, then another 5, make three
// rows, but with the parentheses the outer UNION removes that 5 too. 'B' equals b under the
// collation of s, so the count is 3: b, a and null.
TEST_F(Queries, Unions) {
  check({
      {"SELECT x FROM a UNION SELECT y FROM b", "10 20 5 7 NULL"},
      {"SELECT x FROM a UNION ALL SELECT k FROM c", "10 10 10 20 20 5 NULL"},
      {"SELECT k FROM c UNION SELECT k FROM c UNION ALL SELECT 5::int2", "10 5 5"},
      {"SELECT k FROM c UNION (SELECT k FROM c UNION ALL SELECT 5::int2)", "10 5"},
      {"(SELECT x FROM a UNION SELECT 10) UNION ALL SELECT n FROM c", "1.50 10 2.00 20 NULL NULL"},
      {"SELECT k, 'c' FROM c UNION SELECT x, 'a' FROM a WHERE id < 4 ORDER BY k DESC, 2 LIMIT 3", "20|a 10|a 10|c"},
      {"(SELECT y FROM b ORDER BY id, y LIMIT 1) UNION ALL (SELECT 1 UNION SELECT 2 ORDER BY 1 DESC LIMIT 1) ORDER BY "
       "1",
       "2 10"},
      {"SELECT count(*) FROM (SELECT s FROM a UNION SELECT 'B') u", "3"},
      {"SELECT id FROM a WHERE id IN ((SELECT 1) UNION (SELECT id FROM b WHERE y = 5))", "1 2"},
  });
}

// Of p's six partitions, k = 12 keeps the three under t.p_mid, so 3 are removed; k = 10 with w =
// 'u' keeps one, so 5 are. A null key matches nothing, yet one subplan stays, hence 5 again. For h
// one of five is kept. The value of a subquery isn't known at the start, so that case expects no
// removal.
TEST_F(Queries, Partitions) {
  check({
      {"SELECT k FROM p", "-5 10 12 15 19 20 30 9 NULL"},
      {"SELECT k FROM p_mid", "10 12 15 19"},
      {"SELECT k FROM p_mid_w", "12 15"},
      {"SELECT k FROM p_gap", "20 NULL"},
      {"SELECT sum(k), w FROM p GROUP BY w", "12|w 15|NULL 19|z 25|u 39|v"},
      {"SELECT k + 1 FROM p ORDER BY k DESC NULLS LAST LIMIT 2", "31 21"},
      {"SELECT a.id, w FROM a LEFT JOIN p ON x = k", "1|u 2|u 3|u 4|NULL"},
      // Pruned by the planner.
      {"SELECT k FROM p WHERE k < 10", "-5 9", "p_low", "p_mid"},
      {"SELECT k FROM p WHERE 10 >= k", "-5 10 9", "p_mid", "p_high"},
      {"SELECT k FROM p WHERE k = 20", "20", "p_gap", "p_mid"},
      {"SELECT k FROM p WHERE k > 18 AND k <= 30", "19 20 30", "p_high", "p_low"},
      {"SELECT k FROM p WHERE k = 9 OR k >= 30", "30 9", "p_high", "p_mid"},
      {"SELECT k FROM p WHERE k = 9 OR w = 'z'", "19 9"},
      {"SELECT w FROM p WHERE k IS NULL", "w", "p_gap", "p_low"},
      {"SELECT k FROM p WHERE w = 'u'", "-5 10 20", "p_mid_uv", "p_mid_rest"},
      {"SELECT k FROM p WHERE w IS NULL", "15", "p_mid_w", "p_mid_uv"},
      {"SELECT k FROM p_mid WHERE w <> 'w'", "10 19", "p_mid_rest", "p_mid_w"},
      {"SELECT k FROM p_mid WHERE w > 'v'", "12 19", "p_mid_rest", "p_mid_uv"},
      {"SELECT count(*) FROM p WHERE k < 5 AND k > 35", "0", "", "p_low"},
      {"SELECT k FROM h WHERE k = -3 OR k = 5000000000 OR k IS NULL", "-3 5000000000 NULL"},
      {"SELECT k FROM h WHERE k > 1", "2 5000000000"},
      // Pruned at the start.
      {"SELECT k FROM p WHERE k = $3", "12", "Subplans Removed: 3"},
      {"SELECT k FROM p WHERE k = $3 - 2 AND w = $4", "10", "Subplans Removed: 5"},
      {"SELECT k FROM p WHERE k = $2", "", "Subplans Removed: 5"},
      {"SELECT k FROM h WHERE k = $1", "2", "Subplans Removed: 4"},
      {"SELECT k FROM p WHERE k > (SELECT max(x) FROM a)", "30", "", "Subplans Removed"},
  });
}

// The hashes of 0 and 1 are 0xC2E34BDA39F0F0CD and 0x52D621058124E6D5. The engine prunes by them too.
TEST_F(Queries, HashPartitionsAreTheKnownOnes) {
  // The sum is taken in unsigned 64 bits. For key 0 it passes 2^64 and wraps, leaving 3 modulo 5
  // and so t.h3; for key 1 it doesn't, and leaves 0, so t.h0. A wider type would move key 0,
  // because 2^64 itself leaves 1 modulo 5.
  for (auto [key, hash] : {std::pair{"0", 0xC2E34BDA39F0F0CDul}, std::pair{"1", 0x52D621058124E6D5ul}})
    EXPECT_EQ(server.partition_of("h", {key}), "t.h" + std::to_string((hash + 0x49A0F4DD15E5A8E3) % 5));
}

// Positions count characters from 1. In the first case FORM is read as an alias of id, so the
// error is at the a after it, position 16. JOIN binds closer than a comma, so its ON can't see a,
// and a subquery in FROM can't see its neighbours without LATERAL.
TEST_F(Queries, MistakesAreNamed) {
  std::pair<const char*, const char*> cases[] = {
      {"SELECT id FORM a", "42601 syntax error at or near \"a\" (position 16)"},
      {"SELECT id FROM a RIGHT JOIN b ON true", "42601 syntax error at or near \"right\" (position 18)"},
      {"SELECT 'open", "42601 syntax error at or near \"'open\" (position 8)"},
      {"SELECT id FROM ((a", "42601 syntax error at end of input"},
      {"SELECT 1 + *", "42601 syntax error at or near \"*\" (position 12)"},
      {"SELECT id FROM nowhere", "42P01 relation \"nowhere\" does not exist"},
      {"SELECT id FROM a, b", "42702 column reference \"id\" is ambiguous"},
      {"SELECT 1 FROM a, (SELECT x) s", "42703 column \"x\" does not exist"},
      {"SELECT 1 FROM a, b JOIN c ON x = k", "42703 column \"x\" does not exist"},
      {"SELECT y FROM a WHERE EXISTS (SELECT 1 FROM b WHERE y = x)", "42703 column \"y\" does not exist"},
      {"SELECT $5", "42P02 there is no parameter $5"},
      {"SELECT 1 FROM a WHERE x", "42804 the condition at position 23 must be of type boolean, not integer"},
      {"SELECT x, count(*) FROM a", "42803 column \"x\" must appear in the GROUP BY clause"},
      {"SELECT 1 FROM a WHERE sum(x) > 1", "42803 aggregate functions are not allowed in WHERE"},
      {"SELECT (SELECT max(x)) FROM a", "0A000 an aggregate must read a column of its own query"},
      {"SELECT x FROM a ORDER BY 2", "42703 position 2 is not in select list"},
      {"SELECT x FROM a UNION SELECT s FROM a", "42804 UNION types integer and character varying cannot be matched"},
      {"SELECT (SELECT y FROM b WHERE b.id = a.id) FROM a", "21000 more than one row"},
      {"SELECT 1 LIMIT -1", "22023 LIMIT must not be negative"},
  };
  // Only the beginning is compared, so a message may go on after the text given above. A query
  // that succeeds fails the check as well, since answer() then returns its rows.
  for (auto [sql, failure] : cases) EXPECT_EQ(answer(sql).substr(0, strlen(failure)), failure) << sql;
}

TEST_F(Queries, ColumnsHaveNamesEvenWithoutRows) {
  // The table is empty, so the names have to come from the query itself: the column, the alias,
  // the function, and ?column? for an expression with none of these.
  EXPECT_EQ(server.run("SELECT z, z + 1 AS next, count(*), 1 FROM nothing GROUP BY z ORDER BY -z").columns,
            std::vector<std::string>({"z", "next", "count", "?column?"}));
}

}  // namespace
