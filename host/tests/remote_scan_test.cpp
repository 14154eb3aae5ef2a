// The server's own scan of a sharded table, without the module: which SQL it sends to the storage node, and that the
// rows are those of its copy.

#include <gtest/gtest.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <future>
#include <list>

#include "testing/cluster/cluster.hpp"
#include "testing/comes_true.hpp"

namespace {

using namespace std::chrono_literals;

// Shares one cluster and one session among the tests of a suite, so a table or setting that one
// test leaves behind is there for the next. New tables therefore need names that are unique in the
// suite, or a DROP first. The checks rest on two means: sql_in reads from EXPLAIN VERBOSE what the
// node is asked, and compare holds the rows read from the node against those of the copy. The
// first shows who checks a condition, the second that this split neither loses nor adds a row.
class RemoteScan : public testing::Test {
 protected:
  static void SetUpTestSuite() {
    // With the custom planner off, the server's own scan answers, and the tests that need the
    // planner turn it on for single statements. PREPARE TRANSACTION needs
    // max_prepared_transactions above its default of 0; one slot is enough as long as what is
    // prepared is also committed.
    cluster = new Cluster(
        {.settings = "extension.enable_custom_planner = off\nmax_prepared_transactions = 1\n", .scarce_memory = true});
    // The values lie where two systems could differ: 9007199254740993 is 2^53 + 1, which a float8
    // can't hold, and 16777217 is 2^24 + 1, which becomes 16777216 in the float4 column. The table
    // "own" is not placed on a node and supplies outer rows: its id 2 comes twice, and its id 7
    // has no partner in "remote".
    cluster->session.run(R"sql(
      CREATE TABLE own (id int, f float8); INSERT INTO own VALUES (1, 0.1), (2, NULL), (2, 0.25), (7, 1e300);
      CREATE TABLE remote (id int PRIMARY KEY, s int2, b int8, m numeric(12,2), f float8, r float4, t text, c char(3),
                           d date, tm time, ts timestamp, tz timestamptz, k bool, "Odd name" int, u uuid);
      INSERT INTO remote VALUES
        (1, 1, -9223372036854775808, -0.01, 0.1, 0.1, 'a', 'a', '2000-01-01', '12:00', '2000-01-01', '2000-01-01+00', 't', 1,
           'a0eebc99-9c0b-4ef8-bb6d-6bb9bd380a11'),
        (2, NULL, 2, 0, -1e300, 16777217, 'A', '', '0001-01-01', '0:00', '2000-01-01 00:00:00.000001', '2024-07-01 12:00+00', 'f', 2,
           'ffffffff-ffff-ffff-ffff-ffffffffffff'),
        (3, 3, 9007199254740993, 9999999999.99, 1e-300, 1.17549435e-38, 'ä`''\', 'abc', '9999-12-31', '23:59:59.999999', '9999-12-31 23:59:59.999999', NULL, NULL, NULL,
           '00000000-0000-0000-0000-000000000000'),
        (4, 4, NULL, NULL, NULL, NULL, NULL, NULL, NULL, NULL, '1999-12-31 23:59:59.999999', '1999-12-31 23:59:59.999999+00', 't', 1, NULL);
    )sql");
    // Comes after the INSERT, because the server refuses to insert into a table once it is placed
    // on a node.
    cluster->place("remote", {1});
  }
  static void TearDownTestSuite() { delete cluster; }

  // Sorts the rows unless the query orders them, as node and copy may deliver them in different
  // orders; duplicates stay and count. The test is on the text alone, so an ORDER BY inside a
  // sub-select also turns the sorting off.
  static std::vector<std::vector<Cell>> rows_of(const std::string& query) {
    std::vector<std::vector<Cell>> rows = cluster->session.run(query).rows;
    if (query.find("ORDER BY") == query.npos) std::ranges::sort(rows);
    return rows;
  }

  /// Runs the query on the node's rows and on the server's copy.
  static void compare(const std::string& query) {
    // Both settings last for the session, so after a comparison the later statements of the test
    // read from the node. The query runs twice, so it must be repeatable: one that prepares a
    // statement has to deallocate it first.
    cluster->session.run("SET shards.answer_from_copy = on");
    auto expected = rows_of(query);
    cluster->session.run("SET shards.answer_from_copy = off");
    EXPECT_EQ(rows_of(query), expected) << query;
  }

  // Returns the rest of the line after the first "Remote SQL: " in the plan, or an empty string if
  // no scan asks a node. If a sub-select scans a table too, only the SQL that the plan shows first
  // is returned.
  static std::string sql_in(const std::string& plan) {
    const std::string name = "Remote SQL: ";
    size_t begin = plan.find(name);
    // The name has 12 characters: found at 10 with the line's end at 40, it leaves 40 - 10 - 12 =
    // 18 characters. Without a newline, find gives npos, the length becomes huge, and substr stops
    // at the end of the plan.
    return begin == plan.npos ? "" : plan.substr(begin + name.size(), plan.find('\n', begin) - begin - name.size());
  }

  /// Makes a table that is a view at its node.
  static void create_view(const std::string& name, const std::string& columns, const std::string& query) {
    // The server needs an ordinary table to know the columns, and place has to come before the
    // DROP, which removes the node's table to free its name for the view. The view's columns must
    // bear the names given here. With a view, a test decides how slowly the node answers, or
    // whether it ever does.
    cluster->session.run("CREATE TABLE " + name + " (" + columns + ")");
    cluster->place(name, {1});
    cluster->shard(1).node.run("USE public; DROP TABLE " + name + "; CREATE VIEW " + name + " AS " + query);
  }

  // Set before the first test object of a suite is constructed, so members of derived fixtures may
  // be initialized from it. A derived fixture is a suite of its own and gets a new cluster through
  // the inherited set-up.
  static inline Cluster* cluster;
};

// Each pair holds a condition and the part of it that the node should get, where an empty string
// means that the server filters all rows itself. Each runs under two sets of settings and must be
// sent as the same text, so literals may not depend on how the session shows values: 0.1 goes out
// with 17 digits even if extra_float_digits is -15.
TEST_F(RemoteScan, TheNodeChecksWhatItComparesAlike) {
  const std::string odd_settings =
      "SET timezone = 'Asia/Tokyo'; SET datestyle = 'SQL, DMY'; SET extra_float_digits = -15; SET intervalstyle = "
      "iso_8601;";
  // Builds 601 levels from the inside: after two rounds it is "id = 2 AND (id = 1 OR (id = 0))".
  // AND and OR take turns because the planner would merge nested levels of the same operator into
  // one flat list.
  std::string deep_condition = "id = 0";
  for (int i = 1; i <= 601; i++)
    deep_condition = "id = " + std::to_string(i) + (i % 2 ? " OR (" : " AND (") + deep_condition + ")";
  // An AND can be split: of "id > 1 AND t > 'A'" the node gets the first half and the server
  // checks the second. An OR can't, since rows that meet only the other half would be lost, so "id
  // = 1 OR length(t) = 1" is not sent at all. A question mark stands for a value that is known
  // only when the scan runs, such as one from now() or a sub-select. The date 'infinity' becomes
  // the last moment of the year 9999, and a date BC the lowest date.
  for (auto [condition, sent] : std::vector<std::array<std::string, 2>>{
           {"id > 1 AND 3 >= id", "`id` > 1 AND 3 >= `id`"},
           {"id = 1 OR s IS NULL OR NOT (b <> 2)", "(`id` = 1 OR `s` IS NULL OR `b` = 2)"},
           {"\"Odd name\" = s", "`Odd name` = `s`"},
           {"f = 0.1", "`f` = 0.10000000000000001"},
           {"m >= -0.01", "`m` >= -0.01"},
           {"d < '2000-01-02'", "`d` < '2000-01-02'"},
           {"ts <= '2000-01-01 00:00:00.000001'", "`ts` <= '2000-01-01T00:00:00.000001'"},
           {"tm <> '12:00'", "`tm` <> '12:00:00'"},
           {"tz > '2000-01-01+00'", "`tz` > '2000-01-01T00:00:00'"},
           {"d < 'infinity' AND ts > '0044-03-15 BC'", "`d` < '9999-12-31T23:59:59.999999' AND `ts` > '0000-01-01'"},
           {"d < current_date - 7 AND tz > now() - interval '1 day'", "`d` < ? AND `tz` > ?"},
           {"ts < current_date AND ts > localtimestamp - interval '1 day'", "`ts` < ? AND `ts` > ?"},
           {"ts >= (SELECT d FROM remote WHERE id = 1)", "`ts` >= ?"},
           {"t IS NOT NULL AND tz IS NOT NULL", "`t` IS NOT NULL AND `tz` IS NOT NULL"},
           {"b IN (2, NULL, 9007199254740993)", "`b` IN (2, NULL, 9007199254740993)"},
           {"id = 1 OR s = ANY ('{}')", "(`id` = 1 OR `s` IN (NULL))"},
           {"u > 'A0EEBC999C0B4EF8BB6D6BB9BD380A11'", "`u` > 'a0eebc99-9c0b-4ef8-bb6d-6bb9bd380a11'"},
           {"u <> lpad(pg_backend_pid()::text, 32, '0')::uuid", "`u` <> ?"},
           {"u = ANY ('{A0EEBC999C0B4EF8BB6D6BB9BD380A11, NULL, 00000000-0000-0000-0000-000000000000}')",
            "`u` IN ('a0eebc99-9c0b-4ef8-bb6d-6bb9bd380a11', NULL, '00000000-0000-0000-0000-000000000000')"},
           // The server checks the rest itself: what a node would round or order otherwise,
           {"id > 1 AND t > 'A'", "`id` > 1"},
           {"c = 'a'", ""},
           {"r = 0.1::float4", ""},
           {"m < 0.004", ""},
           {"d <= timestamp '2000-01-01 00:00:00.000001'", ""},
           {"tz > date '2000-01-01'", ""},
           {"k", ""},
           // values that it doesn't know,
           {"f < 'Infinity'", ""},
           {"m <> 'NaN'", ""},
           {"ts < '10000-01-01'", ""},
           {"ts < date '300000-01-01'", ""},
           {"ts < 'infinity'::timestamptz::timestamp", ""},
           {"ts < current_date + 3000000", ""},
           // and what isn't a comparison of columns.
           {"id + 1 = 2", ""},
           {"id <> 9 + random()::int", ""},
           {"id NOT IN (1, 3)", ""},
           {"t IN ('a', 'A')", ""},
           {"id = 1 OR length(t) = 1", ""},
           // Nor does it get what would be too much for it.
           {"id = ANY (array_fill(1::int8, ARRAY[150000]))", ""},
           {"u = ANY (array_fill('ffffffff-ffff-ffff-ffff-ffffffffffff'::uuid, ARRAY[101]))", ""},
           {deep_condition, ""},
       }) {
    const std::string query = "SELECT * FROM remote WHERE " + condition;
    for (const std::string& settings : {std::string(), odd_settings}) {
      // RESET comes first so that the odd settings of one round don't reach the plain round of the
      // next condition.
      cluster->session.run("RESET ALL;" + settings);
      std::string sql = sql_in(cluster->session.text("EXPLAIN VERBOSE " + query));
      // The 7 is the length of " WHERE ". For the condition with a sub-select, the first SQL in
      // the plan is that of the outer scan, hence the expected "`ts` >= ?" and not the inner "`id`
      // = 1".
      size_t where = sql.find(" WHERE ");
      EXPECT_EQ(where == sql.npos ? "" : sql.substr(where + 7), sent) << query;
      // Also runs where nothing is sent, as the server's own check of the rows must then give the
      // same result.
      compare(query);
    }
  }
  cluster->session.run("RESET ALL");
}

// Checks values that are unknown when the plan is made. "own" brings the id 2 twice in a row and a
// NULL in f, so a scan is repeated with the same value and also with one that no row can match.
// OFFSET 0 keeps the planner from dissolving the sub-select into the outer query.
TEST_F(RemoteScan, ParametersComeWhenTheScanRuns) {
  for (const char* query : {
           // From the outer row of a nested loop, some of them twice in a row; from an init plan; from the row of a
           // sub-select.
           "SELECT o.id, x.id FROM own o, LATERAL (SELECT id FROM remote WHERE id >= o.id AND f < o.f OFFSET 0) x",
           "SELECT o.id, x.c FROM own o LEFT JOIN LATERAL (SELECT c FROM remote WHERE s = o.id ORDER BY b LIMIT 1) x "
           "ON true",
           "SELECT id FROM remote WHERE d > (SELECT min(d) FROM remote) AND ts = (SELECT max(ts) FROM remote WHERE k)",
           "SELECT id, (SELECT count(*) FROM remote WHERE b < o.id), EXISTS (SELECT 1 FROM remote WHERE s = o.id) FROM "
           "own o",
           // From a table with more columns, in a condition that the node can't check.
           "SELECT x.id, x.n FROM pg_class o LEFT JOIN LATERAL (SELECT id, t, coalesce(o.relnatts, 0) AS n FROM "
           "remote) x ON length(x.t) = o.relnatts - 1 WHERE o.relname = 'own'",
       })
    compare(query);

  // A generic plan keeps $1 to $4 as parameters, where a custom plan would put the values in as
  // constants. DEALLOCATE ALL lets the same text run again, as compare needs it.
  const std::string prepare =
      "SET plan_cache_mode = force_generic_plan; DEALLOCATE ALL; PREPARE by_values AS "
      "SELECT id FROM remote WHERE f = $1 OR id < $2 OR ts = $3 OR tm = $4;";
  // The first moment finds row 4, and 0.1 and "id < 2" both find row 1, which must come only once.
  // No row has the moment -infinity, so then row 1 is left. The NULL for tm matches nothing but
  // must not spoil the other parts of the OR.
  for (const std::string moment : {"1999-12-31 23:59:59.999999", "-infinity"})
    compare(prepare + "EXECUTE by_values(0.1, 2, '" + moment + "', NULL)");
  // Uses the statement that the last comparison has left prepared. The SQL has question marks in
  // spite of the values given here, as the plan is the generic one.
  EXPECT_EQ(sql_in(cluster->session.text("EXPLAIN VERBOSE EXECUTE by_values(0, 0, NULL, NULL)")),
            "SELECT `id` FROM `public`.`remote` WHERE (`f` = ? OR `id` < ? OR `ts` = ? OR `tm` = ?)");
  // ANY goes through the elements of an array whatever its dimensions, so the nested list finds
  // the ids 1 and 4, and s = 3 adds row 3.
  compare(
      "DEALLOCATE ALL; PREPARE by_list AS SELECT id FROM remote WHERE id = ANY($1::int[]) OR s IN ($2, $3);"
      "EXECUTE by_list('{{1, 4}, {NULL, 7}}', 3, NULL)");
  compare(
      "DEALLOCATE ALL; PREPARE by_long_list AS SELECT id FROM remote WHERE u = ANY($1::uuid[]);"
      "EXECUTE by_long_list(array_fill('ffffffff-ffff-ffff-ffff-ffffffffffff'::uuid, ARRAY[450000]))");
  // As constants, such values keep a condition at the server, which checks it itself. As
  // parameters they arrive when the SQL is already settled, so the statement has to fail rather
  // than return wrong rows.
  for (const std::string& query :
       {prepare + "EXECUTE by_values('NaN', 0, NULL, NULL)", prepare + "EXECUTE by_values('-Infinity', 0, NULL, NULL)",
        prepare + "EXECUTE by_values(0, 0, '10000-01-01', NULL)", prepare + "EXECUTE by_values(0, 0, 'infinity', NULL)",
        std::string("SELECT id FROM remote WHERE ts < (SELECT date 'infinity')")})
    try {
      cluster->session.run(query);
      ADD_FAILURE() << query;
    } catch (const SqlError& error) {
      // Position 0 means that the message begins with these words; the value itself follows them.
      EXPECT_EQ(std::string(error.what()).find("storage nodes don't know the value "), 0u) << error.what();
    }
  cluster->session.run("RESET ALL");
}

/// Where that is faster than to go through the rows that the server has got for the first one.
TEST_F(RemoteScan, TheNodeLooksForTheUuidsOfOuterRows) {
  // Of the 5000 rows, each has its own u, each of 50 values of part has 100 rows, and each of 100
  // values of k has 50. The five outer keys are md5 of 1 to 5, so each of them finds one row by u
  // and 100 by part.
  cluster->session.run(
      "CREATE TABLE own_keys AS SELECT md5(i::text)::uuid AS u FROM generate_series(1, 5) i;"
      "CREATE TABLE keys (u uuid, part uuid, k int);"
      "INSERT INTO keys SELECT md5(i::text)::uuid, md5((i % 50)::text)::uuid, i % 100 FROM generate_series(1, 5000) i");
  cluster->place("keys", {1});
  // An empty second string means that the rows are fetched without a condition and the server
  // compares the uuids. With "k = 5" the node sends only 50 rows, few enough to go through for
  // each outer row, and "remote" has just 4.
  for (auto [query, sent] : std::vector<std::array<std::string, 2>>{
           {"SELECT count(*) FROM keys x WHERE x.u = o.u", "`u` = ?"},
           {"SELECT count(*) FROM keys x WHERE x.part = o.u", "`part` = ?"},
           {"SELECT k FROM keys x WHERE x.part = o.u ORDER BY k LIMIT 1", "`part` = ?"},
           {"SELECT k FROM keys x WHERE x.part = o.u LIMIT 1", ""},  // comes soon
           {"SELECT count(*) FROM keys x WHERE x.u <> o.u", ""},
           {"SELECT count(*) FROM keys x WHERE x.u = o.u AND x.k = 5", "`k` = 5"},
           {"SELECT count(*) FROM remote x WHERE x.u = o.u", ""}}) {
    // LIMIT 1 without ORDER BY may find another row on the node than in the copy. IS NULL asks
    // only whether there is one, which doesn't depend on the order.
    const std::string whole = "SELECT o.u, (" + query + ") IS NULL FROM own_keys o";
    std::string sql = sql_in(cluster->session.text("EXPLAIN VERBOSE " + whole));
    size_t where = sql.find(" WHERE ");
    EXPECT_EQ(where == sql.npos ? "" : sql.substr(where + 7), sent) << query;
    compare(whole);
  }
}

/// Each costs more than the one before.
TEST_F(RemoteScan, CostsWhatTheNodeReadsAndSends) {
  // Multiplying by 7919, which has no common divisor with 1000, scatters k: each value has 20
  // rows, and they lie 1000 ids apart. A part has about 2857 rows, more than the 1999 with id <
  // 2000.
  cluster->session.run(
      "CREATE TABLE priced (id int, part int, k int, t text, PRIMARY KEY (id, part));"
      "INSERT INTO priced SELECT i, i % 7, i * 7919 % 1000, i FROM generate_series(1, 20000) i;"
      "CREATE INDEX ON priced (k); CREATE INDEX ON priced (t)");
  cluster->place("priced", {1});
  double last = 0;
  // Each cost is compared only with the one before, so the order of the queries is the
  // expectation, and a new query belongs between its cheaper and its dearer neighbour.
  for (const std::string query : {
           "SELECT * FROM priced WHERE id = 5 AND part = 5 AND t = '5'",
           "SELECT * FROM priced WHERE id IN (5, 77, 3000)", "SELECT k FROM priced WHERE k = 5",
           "SELECT * FROM priced WHERE k = 5",  // whose rows lie anywhere
           "SELECT * FROM priced WHERE k = 5 OR id = 5 AND part = 5", "SELECT * FROM priced WHERE id < 2000",
           "SELECT * FROM priced WHERE part = 5",
           "SELECT * FROM priced WHERE t = '5'",  // which the server has to look for itself
       }) {
    std::string plan = cluster->session.text("EXPLAIN " + query);
    // The first ".." stands in the plan's top line between start-up and total cost:
    // "cost=1.00..12.50 rows=3" gives 12.5, as stod stops at the space.
    double cost = std::stod(plan.substr(plan.find("..") + 2));
    EXPECT_GT(cost, last) << query << "\n" << plan;
    last = cost;
  }
}

TEST_F(RemoteScan, ATransactionGoesOnAfterItsNodeWasGivenUp) {
  Session& session = cluster->session;
  const std::string count = "SELECT count(*) FROM remote";
  // The count before the savepoint lets the transaction read from the node while it still answers,
  // so what is given up later is a node already in use.
  session.run("BEGIN; " + count + "; SAVEPOINT before");
  cluster->shard(1).node.freeze();
  EXPECT_THROW(session.run("SET LOCAL statement_timeout = 100; " + count), SqlError);
  cluster->shard(1).node.thaw();
  // Takes back the failed statement and also its SET LOCAL, so the next count runs without the
  // short timeout. The node has to be thawed by then, or the count would wait for it.
  session.run("ROLLBACK TO before");
  EXPECT_EQ(session.value(count), "4");
  session.run("COMMIT");
}

TEST_F(RemoteScan, AnAnswerThatBreaksOffIsAnError) {
  Session& session = cluster->session;
  const StorageNode& node = cluster->shard(1).node;
  // The first row is long enough to be sent at once, and the second one never comes.
  create_view("unfinished", "id int, t text",
              "SELECT seq AS id, IF(seq = 1, REPEAT('x', 100000), SLEEP(3600)) AS t FROM seq_1_to_2");
  // Turns either outcome into text. If the half answer passed for a whole one, the comparison
  // would show "1 rows" in place of the error.
  auto error_of = [&](const std::string& statements) -> std::string {
    try {
      return std::to_string(session.run(statements).rows.size()) + " rows";
    } catch (const SqlError& error) {
      return error.what();
    }
  };
  const std::string query = "SELECT id, t FROM unfinished";
  // Runs in a thread of its own because it blocks on the second row. Until it is done, the shared
  // session belongs to that thread, and the test may talk only to the node.
  std::future<std::string> lost = std::async(std::launch::async, error_of, query);
  // KILL without QUERY ends the whole connection. Before the view sleeps, max(id) is NULL and KILL
  // fails, which the catch allows for; the wait of 0s only looks whether the query is over.
  EXPECT_TRUE(comes_true([&] {
    try {
      node.run("SELECT max(id) INTO @id FROM information_schema.processlist WHERE state = 'User sleep'; KILL @id");
    } catch (const std::runtime_error&) {
      // It isn't there yet.
    }
    return lost.wait_for(0s) == std::future_status::ready;
  }));
  EXPECT_EQ(lost.get(), "storage node: Lost connection to server during query");
  // Here the node's connection stays up and the server itself stops waiting, so the message must
  // be that of the timeout.
  EXPECT_EQ(error_of("SET statement_timeout = 100; " + query), "canceling statement due to statement timeout");
  session.run("RESET statement_timeout");
}

TEST_F(RemoteScan, NoStatementGoesOnThatNobodyWants) {
  // No number has the remainder 3 when divided by 2, so the node computes on without sending a
  // row, and the server can't learn from a failed send that its client is gone.
  create_view("endless", "id int", "SELECT seq AS id FROM seq_1_to_1000000000000 WHERE seq % 2 = 3");
  // Counts the node's statements that mention the other view. Reading this view doesn't count
  // itself, as the statement names only "busy".
  create_view("busy", "n int",
              "SELECT count(*) AS n FROM information_schema.processlist WHERE info LIKE '%`endless`%'");
  Session& others = cluster->session;
  auto running = [&](const std::string& count) {
    return comes_true([&] { return others.value("SELECT n FROM busy") == count; });
  };
  for (const std::string planner : {"off", "on"})
    for (const std::string end : {"pg_cancel_backend", "pg_terminate_backend", "its client goes"}) {
      SCOPED_TRACE("planner " + planner + ", " + end);
      pid_t client = fork();
      // The child opens its own session, because the shared one has a socket that the parent goes
      // on using. It leaves with _exit so that it neither runs the remaining tests nor destroys
      // what it has inherited from the parent.
      if (client == 0) {
        try {
          Session session(cluster->server.address());
          // The check interval of 100 ms makes the server look for its client during a statement;
          // the case where the client is killed depends on it.
          session.run("SET client_connection_check_interval = 100; SET extension.enable_custom_planner = " + planner +
                      "; SET extension.enable_custom_seqscan = off; SELECT id FROM endless");
        } catch (const SqlError&) {
        }
        _exit(0);
      }
      // Waits until the statement has reached the node, as ending it earlier would prove nothing
      // about the node.
      EXPECT_TRUE(running("1"));
      // The pattern has no % at its end, so it finds the child's statement, which ends in "FROM
      // endless", but not the one that searches, which ends in a quote.
      if (end.starts_with("pg_"))
        others.run("SELECT " + end + "(pid) FROM pg_stat_activity WHERE query LIKE '%FROM endless'");
      else
        kill(client, SIGKILL);
      // The node must have stopped too, and the next round relies on starting from 0.
      EXPECT_TRUE(running("0"));
      waitpid(client, nullptr, 0);
    }
}

/// A table that has snapshots. A motion starts a transaction on its node, where the server's own scan then reads too.
class RemoteTransaction : public RemoteScan {
 protected:
  const std::string count = "SELECT count(*) FROM growing";
  Session& session = cluster->session;
  StorageNode& node = cluster->shard(1).node;

  // Runs before each test and makes the table anew, so each starts with no rows although the suite
  // shares its cluster. The engine can be changed only after place has put the table on the node.
  RemoteTransaction() {
    session.run("DROP TABLE IF EXISTS growing; CREATE TABLE growing (id int PRIMARY KEY)");
    cluster->place("growing", {1});
    node.run("ALTER TABLE public.growing ENGINE = InnoDB");
  }
  // The first count runs with the planner on and motions at no cost, the second through the
  // server's own scan. Both run before the caller adds rows, so the node's snapshot is that of the
  // empty or earlier table. SET LOCAL ends with the transaction.
  void begin(const std::string& level) {
    session.run("BEGIN ISOLATION LEVEL " + level + "; SET LOCAL extension.enable_custom_planner = on;" +
                "SET LOCAL net_motion_penalty = 0;" + count + "; SET LOCAL extension.enable_custom_planner = off;" +
                count);
  }
  // Adds one row whose id is the number of rows so far, 0, then 1, so the primary key is not
  // violated. It goes straight to the node, outside the session's transaction, and so is not in a
  // snapshot taken before.
  void grow() { node.run("INSERT INTO public.growing SELECT count(*) FROM public.growing"); }
};

// The count stays 0 even at READ COMMITTED, because the scan reads in the transaction that is open
// on the node. Only when PREPARE has ended that one does the new row show.
TEST_F(RemoteTransaction, EndsOnTheNodesWhenItIsPrepared) {
  begin("READ COMMITTED");
  grow();
  EXPECT_EQ(session.value(count), "0");
  session.run("PREPARE TRANSACTION 'prepared'");
  EXPECT_EQ(session.value(count), "1");
  session.run("COMMIT PREPARED 'prepared'");
}

TEST_F(RemoteTransaction, IsCommittedWithoutASilentNode) {
  begin("READ COMMITTED");
  node.freeze();
  std::future<Rows> committed = std::async(std::launch::async, [&] { return session.run("COMMIT"); });
  // Looks while the node is still frozen. If COMMIT did hang, the thaw that follows would let it
  // end, so that get doesn't block the test.
  EXPECT_EQ(committed.wait_for(10s), std::future_status::ready);
  node.thaw();
  EXPECT_NO_THROW(committed.get());
}

TEST_F(RemoteTransaction, KeepsItsSnapshotWhenSignalsCome) {
  begin("REPEATABLE READ");
  // The signals interrupt the server's waits for the node. If that cost it the connection, the
  // snapshot would be gone and a count would throw, which fails the test. The thread is stopped
  // and joined by its destructor.
  std::jthread others([&](std::stop_token stop) {
    for (; !stop.stop_requested(); std::this_thread::sleep_for(10us)) kill(session.process(), SIGUSR1);  // like NOTIFY
  });
  for (int i = 0; i < 200; i++) session.run(count);
  session.run("COMMIT");
}

TEST_F(RemoteTransaction, KeepsItsSnapshotWhenAStatementIsCanceled) {
  create_view("slow", "id int", "SELECT SLEEP(3600) AS id");
  begin("REPEATABLE READ");
  session.run("SAVEPOINT before");
  // The row comes after the snapshot, so the count tells them apart: 0 means that the old snapshot
  // survived the cancelled statement, 1 that a new one was taken.
  grow();
  EXPECT_THROW(session.run("SET LOCAL statement_timeout = 100; SELECT id FROM slow"), SqlError);
  session.run("ROLLBACK TO before");
  EXPECT_EQ(session.value(count), "0");
  session.run("COMMIT");
  EXPECT_EQ(session.value(count), "1");
}

// At READ COMMITTED a lost snapshot may be replaced, so the count goes on and sees the new row. At
// REPEATABLE READ a new snapshot would show other rows within one transaction, so it has to fail.
TEST_F(RemoteTransaction, FailsIfItsOnlySnapshotIsLost) {
  begin("READ COMMITTED");
  grow();
  node.restart();
  EXPECT_EQ(session.value(count), "1");
  session.run("COMMIT");
  begin("REPEATABLE READ");
  session.run("SAVEPOINT before");
  grow();
  node.restart();
  // The second round shows that going back to the savepoint doesn't let the transaction quietly
  // carry on with a new snapshot.
  for (int i = 0; i < 2; i++) {
    EXPECT_THROW(session.run(count), SqlError);
    session.run("ROLLBACK TO before");
  }
  session.run("COMMIT");
  EXPECT_EQ(session.value(count), "2");
}

TEST_F(RemoteScan, WaitsForRoomOnANodeThatHasTooManyConnections) {
  cluster->session.run("CREATE TABLE crowded (id int)");
  cluster->place("crowded", {2});
  // Uses the second shard, so the low limit doesn't hinder the tests that read from the first.
  cluster->shard(2).node.run("SET GLOBAL max_connections = 10");
  const std::string query = "SELECT id FROM crowded";
  std::list<Session> sessions;  // each keeps its connection
  std::string error;
  // Adds sessions until one finds no room. That one waits and runs into its timeout of 300 ms, so
  // the error is the timeout's and not the node's refusal.
  while (error.empty()) {
    try {
      sessions.emplace_back(cluster->server.address()).run("SET statement_timeout = 300; " + query);
    } catch (const SqlError& full) {
      error = full.what();
    }
  }
  EXPECT_EQ(error, "canceling statement due to statement timeout");
  // Closing the sessions gives their connections back, and the next query must then get one.
  sessions.clear();
  EXPECT_NO_THROW(cluster->session.run(query));
}

/// Without its time zone, a connection would show other moments.
TEST_F(RemoteScan, AConnectionIsWholeOrAnError) {
  const std::string query = "SELECT tz, t FROM remote ORDER BY id";
  auto expected = rows_of(query);
  cluster->session.run("CREATE FUNCTION fail_allocation(int) RETURNS bool LANGUAGE c AS 'scarce_memory'");
  bool failed = true;
  // Lets a later allocation fail in each round, in a new session so that the connection to the
  // node is made anew. A round may end in an error or in exactly the expected rows. The loop ends
  // when the query succeeds and fail_allocation(0) no longer returns true.
  for (int allocation = 1; failed; allocation++) {
    Session session(cluster->server.address());
    session.run("SELECT fail_allocation(" + std::to_string(allocation) + ")");
    try {
      EXPECT_EQ(session.run(query).rows, expected) << allocation;
      failed = session.value("SELECT fail_allocation(0)") == "t";
    } catch (const SqlError&) {
    }
  }
  cluster->session.run("DROP FUNCTION fail_allocation");  // the server still runs
}

// Covers whole rows, system columns and samples, which the node can't supply as columns, and a
// count that needs no column. A sample of 100 percent takes all rows, so both runs must agree.
TEST_F(RemoteScan, OnlyTheServerHasSomeOfARow) {
  for (const char* query : {
           "SELECT remote FROM remote",
           "SELECT tableoid::regclass, ctid, id FROM remote WHERE id > 1",
           "SELECT id FROM remote TABLESAMPLE bernoulli (100)",
           "SELECT id FROM remote WHERE remote IS NOT NULL",
           "SELECT count(*), count(r) FROM remote",
       })
    compare(query);
}

// Only the topmost table is placed, yet its partition and the partition of that must refuse rows
// too.
TEST_F(RemoteScan, NobodyChangesATableThroughAnyOfItsNames) {
  cluster->session.run(
      "CREATE TABLE whole (id int) PARTITION BY RANGE (id);"
      "CREATE TABLE part PARTITION OF whole DEFAULT PARTITION BY RANGE (id);"
      "CREATE TABLE piece PARTITION OF part DEFAULT");
  cluster->place("whole", {1});
  for (const std::string table : {"whole", "part", "piece"})
    EXPECT_THROW(cluster->session.run("INSERT INTO " + table + " VALUES (1)"), SqlError) << table;
}

/// The planner looks the last key up in the primary index, as its statistics may be older.
TEST_F(RemoteScan, LeavesTheEstimatesForTheServersOwnTablesAlone) {
  // ANALYZE sees only the ids up to 1000, and autovacuum is off so that the statistics stay that
  // old while 8000 more rows follow.
  cluster->session.run(
      "CREATE TABLE grown (id int PRIMARY KEY) WITH (autovacuum_enabled = off);"
      "INSERT INTO grown SELECT generate_series(1, 1000); ANALYZE grown;"
      "INSERT INTO grown SELECT generate_series(1001, 9000)");
  std::string plan = cluster->session.text("EXPLAIN SELECT id FROM grown WHERE id > 1000");
  // By the old statistics alone no id lies above 1000, which would give an estimate of one row.
  // The space after the 1 keeps "rows=1000" from matching.
  EXPECT_EQ(plan.find("rows=1 "), plan.npos) << plan;
}

}  // namespace
