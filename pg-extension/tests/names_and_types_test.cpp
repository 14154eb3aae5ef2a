// What users have defined themselves. A function with the name of a built-in one, a type, a collation or an order that
// the engine doesn't have: whatever touches them stays with the server.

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

  CREATE EXTENSION citext;
  CREATE COLLATION caseless (provider = icu, locale = 'und-u-ks-level2', deterministic = false);
  CREATE TABLE odd (id int, a int, f text COLLATE utf8mb4_unicode_ci, g text COLLATE "C");
  INSERT INTO odd SELECT i, i % 10, 'x', NULL FROM generate_series(1, 100) i;
  CREATE INDEX ON odd (a u.downwards_by_builtin);
  CREATE TABLE parts (id int) PARTITION BY RANGE (id u.downwards_by_builtin);
  CREATE TABLE parts_1 PARTITION OF parts FOR VALUES FROM (MINVALUE) TO (50);
  CREATE TABLE parts_2 PARTITION OF parts FOR VALUES FROM (50) TO (MAXVALUE);
  INSERT INTO parts SELECT generate_series(1, 100);
)sql";

struct JudgeOfDefinitions : Judge {
  JudgeOfDefinitions() {
    cluster.session.run(definitions);
    cluster.place("odd", {1});
    cluster.place("parts", {1});
  }
};

Judge& judge() {
  static JudgeOfDefinitions judge;
  return judge;
}

/// The engine's nodes are taken wherever there are any.
const std::string eager = "steering.own_node_cost=1000000 ";

void check(const std::vector<std::string>& queries, const std::string& settings = eager) {
  for (const std::string& query : queries) {
    Judge::Verdict verdict = judge().judge({query, settings});
    EXPECT_EQ(verdict.complaint, "") << query << "\n" << verdict.plan;
  }
}

TEST(NamesAndTypes, BuiltInNamesMayMeanSomethingElse) {
  check({
      "SELECT sum(u.int8(id)) FROM heap1",
      "SELECT u.sum(id) FROM heap1",
      "SELECT id FROM heap1 WHERE id OPERATOR(u.<) 5",
  });
  // The server prints the operator without its schema then.
  Session& session = judge().cluster.session;
  session.run("SET search_path = u, pg_catalog, public");
  EXPECT_EQ(session.text("SELECT id FROM heap1 ORDER BY id USING < LIMIT 3"), "23\n22\n21\n");
}

TEST(NamesAndTypes, ATextMayBeCalledAnotherType) {
  check({
      "SELECT x.id, y.id FROM heap1 x JOIN keyed1 y ON x.t = y.c",  // blanks at the end don't count
      "SELECT count(*) FROM heap1 GROUP BY t::citext",
      "SELECT id::oid, count(*) FROM heap1 GROUP BY id::oid",
  });
}

TEST(NamesAndTypes, ForeignCollationsStayWithTheServer) {
  check({
      "SELECT count(*) FROM heap1 GROUP BY t COLLATE caseless",
      "SELECT count(*) FROM (SELECT t COLLATE caseless FROM heap1 UNION SELECT t FROM keyed1) x",
      "SELECT id FROM odd WHERE f = g",  // has none, which only matters to rows with both texts
  });
}

TEST(NamesAndTypes, KeysMayHaveAnOrderOfTheirOwn) {
  check({"SELECT count(*) FROM parts WHERE id = (SELECT 70)"});
  check({"SELECT id FROM odd WHERE a < 3"},
        eager + "random_page_cost=0 enable_custom_seqscan=off enable_custom_sqlscan=off");
}

TEST(NamesAndTypes, SamplesAreTakenByTheServer) {
  check({
      "SELECT count(*) FROM heap1 TABLESAMPLE system (0)",
      "SELECT count(*) FROM ranged TABLESAMPLE bernoulli (0)",
  });
}

/// Storage nodes and the engine have texts in UTF-8.
TEST(NamesAndTypes, DatabasesHaveAnEncoding) {
  const std::string create =
      "CREATE TABLE words (id int, né int, word text); "
      "INSERT INTO words VALUES (1, 2, 'é'), (2, 3, 'e')";
  Cluster& cluster = judge().cluster;
  cluster.session.run(create);
  cluster.place("words", {1});
  cluster.session.run("CREATE DATABASE latin ENCODING 'LATIN1' LOCALE 'C' TEMPLATE template0");
  Session latin(cluster.server.address() + " dbname=latin client_encoding=utf8");
  latin.run(create + "; UPDATE pg_class SET relrewrite = 1 WHERE relname = 'words'");
  latin.run("SET steering.own_node_cost = 1000000");
  EXPECT_EQ(latin.text("SELECT id FROM words WHERE word = 'é'"), "1\n");
  EXPECT_EQ(latin.text("SELECT word FROM words WHERE id = 1"), "é\n");
  EXPECT_EQ(latin.text("SELECT sum(né) FROM words"), "5\n");
  EXPECT_NE(latin.text("EXPLAIN SELECT sum(né) FROM words").find("Pipelined"), std::string::npos);
}

}  // namespace
