// What a database can have beside tables with the usual columns. The engine must not take it for something else.

#include <gtest/gtest.h>

#include "fixtures/small_tables.hpp"

namespace {

/// The schema `u` has names that the server has too, with other meanings.
constexpr char definitions[] = R"sql(
  CREATE SCHEMA u;
  CREATE FUNCTION u.int8(int) RETURNS int8 IMMUTABLE LANGUAGE plpgsql AS 'BEGIN RETURN 7; END';
  CREATE AGGREGATE u.sum(int) (sfunc = int4larger, stype = int);
  CREATE FUNCTION u.lt(int, int) RETURNS bool IMMUTABLE LANGUAGE plpgsql AS 'BEGIN RETURN $1 > $2; END';
  CREATE OPERATOR u.< (leftarg = int, rightarg = int, function = u.lt);
  CREATE FUNCTION u.btint4cmp(int, int) RETURNS int IMMUTABLE LANGUAGE plpgsql AS
    'BEGIN RETURN pg_catalog.btint4cmp($2, $1); END';
  CREATE OPERATOR CLASS u.downwards FOR TYPE int USING btree AS
    OPERATOR 1 u.<, OPERATOR 3 =, FUNCTION 1 u.btint4cmp(int, int);
  CREATE OPERATOR CLASS u.downwards_by_builtin FOR TYPE int USING btree AS
    OPERATOR 1 >, OPERATOR 2 >=, OPERATOR 3 =, OPERATOR 4 <=, OPERATOR 5 <, FUNCTION 1 u.btint4cmp(int, int);

  CREATE EXTENSION file_fdw;
  CREATE SERVER programs FOREIGN DATA WRAPPER file_fdw;
  CREATE FOREIGN TABLE seven (id int) SERVER programs OPTIONS (program 'echo 7');

  CREATE EXTENSION citext;
  CREATE COLLATION caseless (provider = icu, locale = 'und-u-ks-level2', deterministic = false);
  CREATE TABLE odd (id int, a int, f text COLLATE utf8mb4_unicode_ci, g text COLLATE "C",
                    h text COLLATE "und-x-icu");
  INSERT INTO odd SELECT i, i % 10, 'x', NULL, chr(97 + i % 2 * -32 + i % 26) FROM generate_series(1, 100) i;
  CREATE INDEX ON odd (a u.downwards_by_builtin);
  CREATE INDEX ON odd (h);
  CREATE TABLE parts (id int) PARTITION BY RANGE (id u.downwards_by_builtin);
  CREATE TABLE parts_1 PARTITION OF parts FOR VALUES FROM (MINVALUE) TO (50);
  CREATE TABLE parts_2 PARTITION OF parts FOR VALUES FROM (50) TO (MAXVALUE);
  INSERT INTO parts SELECT generate_series(1, 100);
)sql";

// The base constructor has already made the small tables when this body runs. Rows must be in a
// table before place(), which copies them to the shard and then adds triggers that refuse further
// changes.
struct JudgeOfDefinitions : Judge {
  JudgeOfDefinitions() {
    cluster.session.run(definitions);
    cluster.place("odd", {1});
    cluster.place("parts", {1});
  }
};

// One judge, made at the first call, serves all tests here. What a test creates stays in its
// cluster unless dropped, so new tables need names of their own.
Judge& judge() {
  static JudgeOfDefinitions judge;
  return judge;
}

/// The engine's nodes are taken wherever there are any.
const std::string eager = "steering.own_node_cost=1000000 ";

// `judged` isn't looked at: a query that the server alone refuses, or one that overflows, also has
// a complaint and so fails here.
void check(const std::vector<std::string>& queries, const std::string& settings = eager) {
  for (const std::string& query : queries) {
    Judge::Verdict verdict = judge().judge({query, settings});
    EXPECT_EQ(verdict.complaint, "") << query << "\n" << verdict.plan;
  }
}

// heap1 has the ids 0 to 23. u.int8 returns 7 for each, so the first sum is 7 * 24 = 168, not 276.
// u.sum keeps the largest value, 23, and u.< finds the 18 ids above 5.
TEST(ServerFeatures, UsersOwnMeaningsOfBuiltInNames) {
  check({
      "SELECT sum(u.int8(id)) FROM heap1",
      "SELECT u.sum(id) FROM heap1",
      "SELECT id FROM heap1 WHERE id OPERATOR(u.<) 5",
  });
  // The server prints the operator without its schema then.
  EXPECT_EQ(judge().cluster.session.text("SET LOCAL search_path = u, pg_catalog, public;"
                                         "SELECT id FROM heap1 ORDER BY id USING < LIMIT 3"),
            "23\n22\n21\n");
}

// These casts leave the bytes as they are, so only the type tells which equality holds: as citext,
// 'a' and 'A' fall into one group.
TEST(ServerFeatures, TextsThatAreCalledAnotherType) {
  check({
      "SELECT x.id, y.id FROM heap1 x JOIN keyed1 y ON x.t = y.c",  // blanks at the end don't count
      "SELECT count(*) FROM heap1 GROUP BY t::citext",
      "SELECT id::oid, count(*) FROM heap1 GROUP BY id::oid",
  });
}

// Under caseless, 'a' and 'A' are equal though their bytes differ. In odd, g is null in all rows,
// so f = g never compares two texts and the server returns no rows instead of an error.
TEST(ServerFeatures, ForeignCollations) {
  check({
      "SELECT count(*) FROM heap1 GROUP BY t COLLATE caseless",
      "SELECT count(*) FROM (SELECT t COLLATE caseless FROM heap1 UNION SELECT t FROM keyed1) x",
      "SELECT id FROM odd WHERE f = g",  // of two collations: an error only for a row that has both texts
  });
}

// The class compares backwards, so what lies before 50 is larger: parts_1 holds 51 to 100 and
// parts_2 holds 1 to 50. Read as plain numbers, the bounds would send 70 to parts_2, where it
// isn't. The subquery hides the value until execution.
TEST(ServerFeatures, KeysWithAnOrderOfTheirOwn) {
  check({"SELECT count(*) FROM parts WHERE id = (SELECT 70)"});
  // These settings favour the indexes. No order is given to the judge, so LIMIT has to reveal it:
  // ICU mixes the cases (a, B, c, D), while by bytes the first fifty would all be capitals.
  check({"SELECT id FROM odd WHERE a < 3", "SELECT h FROM odd ORDER BY h LIMIT 50"},
        eager + "random_page_cost=0 enable_custom_seqscan=off enable_custom_sqlscan=off");
}

// No DECIMAL of a storage node can hold this bound, yet all rows whose m isn't null lie below it.
TEST(ServerFeatures, InfiniteDecimals) { check({"SELECT id FROM heap1 WHERE m < 'Infinity'::numeric"}); }

// A sample of 0 percent counts no rows, where a plain scan would count them all. WITH TIES can
// return more than three rows, and its answer doesn't depend on which of several equal rows comes
// first.
TEST(ServerFeatures, ForeignTablesSamplesAndTies) {
  check({
      "SELECT t FROM heap1 JOIN seven USING (id)",
      "SELECT id FROM heap1 UNION SELECT id FROM seven",
      "SELECT count(*) FROM heap1 TABLESAMPLE system (0)",
      "SELECT count(*) FROM ranged TABLESAMPLE bernoulli (0)",
      "SELECT a FROM heap1 ORDER BY a FETCH FIRST 3 ROWS WITH TIES",
  });
}

/// A condition that tells of its rows, as by a division by zero, must not see those that a policy hides.
TEST(ServerFeatures, Policies) {
  Cluster& cluster = judge().cluster;
  cluster.session.run("CREATE TABLE guarded (id int, a int); INSERT INTO guarded VALUES (1, 0), (2, 1)");
  // The row with a = 0 goes to the shard too, so it is up to the plan to hide it.
  cluster.place("guarded", {1});
  // The policy has four operators and the query's condition two, so ordering conditions by cost
  // alone would divide first. The table's owner is exempt from policies, hence joe, whose setting
  // takes effect when he logs in.
  cluster.session.run(R"sql(
    ALTER TABLE guarded ENABLE ROW LEVEL SECURITY;
    CREATE POLICY dear ON guarded USING (a + 0 + 0 + 0 <> 0);
    CREATE ROLE joe LOGIN;
    ALTER ROLE joe SET extension.enable_custom_sqlscan = off;
    GRANT SELECT ON guarded TO joe;
  )sql");
  Session joe(cluster.server.address() + " user=joe");
  joe.run("SET steering.own_node_cost = 1000000");
  const std::string query = "SELECT id FROM guarded WHERE 6 / a > 1";
  EXPECT_EQ(joe.text(query), "2\n");
  // The right answer could also come from the server's own nodes; the plan shows that it didn't.
  EXPECT_NE(joe.text("EXPLAIN " + query).find("Pipelined Seq scan"), std::string::npos);
}

/// A table that holds any can't be placed on a shard, which would have others there.
TEST(ServerFeatures, ValuesThatStorageNodesLack) {
  Cluster& cluster = judge().cluster;
  for (const std::string value : {"float8 'NaN'", "real 'Infinity'", "date '0044-03-15 BC'", "timestamp '-infinity'"}) {
    cluster.session.run("CREATE TABLE lacking AS VALUES (NULL), (" + value + ")");
    // If place() succeeds, "none" remains and fails the comparison below.
    std::string failure = "none";
    try {
      cluster.place("lacking", {1});
    } catch (const std::runtime_error& error) {
      failure = error.what();
    }
    EXPECT_EQ(failure.substr(0, 10), "Incorrect ") << value;
    // place() throws while copying, before it marks the table. Dropping it frees the name for the
    // next value.
    cluster.session.run("DROP TABLE lacking");
  }
}

/// Storage nodes and the engine have texts in UTF-8, and order them by their bytes.
TEST(ServerFeatures, TextsOfOtherDatabases) {
  const std::string create =
      "CREATE TABLE words (id int, né int, word text); INSERT INTO words VALUES (1, 2, 'é'), (2, 3, 'f'), (3, 4, 'A')";
  Cluster& cluster = judge().cluster;
  cluster.session.run(create);
  cluster.place("words", {1});
  auto open = [&](const std::string& name, const std::string& options) {
    // The server demands template0 for another encoding or locale than its usual template has, and
    // the locale C goes with any encoding.
    cluster.session.run("CREATE DATABASE " + name + " TEMPLATE template0 LOCALE 'C' " + options);
    auto session = std::make_unique<Session>(cluster.server.address() + " client_encoding=utf8 dbname=" + name);
    // This sets by hand the mark that place() sets, for shard 1, where a table of the same name
    // and rows already lies.
    session->run(create + "; UPDATE pg_class SET relrewrite = 1 WHERE relname = 'words'");
    session->run("SET steering.own_node_cost = 1000000");
    return session;
  };

  // In LATIN1 é is one byte, in UTF-8 two, so both the text and the column's name need converting.
  auto latin = open("latin", "ENCODING 'LATIN1'");
  EXPECT_EQ(latin->text("SELECT id FROM words WHERE word = 'é'"), "1\n");
  EXPECT_EQ(latin->text("SELECT word FROM words WHERE id = 1"), "é\n");
  EXPECT_EQ(latin->text("SELECT sum(né) FROM words"), "9\n");
  EXPECT_NE(latin->text("EXPLAIN SELECT sum(né) FROM words").find("Pipelined"), std::string::npos);

  auto german = open("german", "LOCALE_PROVIDER icu ICU_LOCALE 'de'");
  // By bytes é would come after f, as its first byte in UTF-8 is above all of ASCII.
  EXPECT_EQ(german->text("SELECT word FROM words ORDER BY word"), "A\né\nf\n");
}

}  // namespace
