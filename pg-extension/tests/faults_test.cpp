// Whatever goes wrong in the cluster, a query gives its whole answer or a clear error, the next one is right, and
// nothing stays behind. For a longer run:
//
//   ROUNDS=20 build/release/pg-extension/faults_test

#include <gtest/gtest.h>
#include <postgresql/libpq-fe.h>
#include <signal.h>
#include <sys/inotify.h>

#include <filesystem>
#include <fstream>
#include <future>
#include <random>

#include "fixtures/small_tables.hpp"
#include "testing/comes_true.hpp"

namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
constexpr int slowness = 3;  // of all code under a sanitizer, which has an allocator of its own
constexpr bool profiled = false;
#else
constexpr int slowness = 1;
constexpr bool profiled = true;
#endif

// ---- the queries ----

struct Query {
  std::string sql, settings;  // "NAME NAME=VALUE ...": kinds of nodes that are switched off, and settings
  size_t rows;
};

const std::vector<Query> queries = {
    // Two tasks of the engine. Both use shard 2, and one of them does so through shard 1.
    {"SELECT f.id, (SELECT count(*) FROM few) FROM few f JOIN spread_1 s ON s.id = f.id", "sqlscan nestloop", 300},
    {"SELECT k.id, p.id FROM keyed k JOIN plain p ON p.k = k.k", "seqscan indexscan work_mem=64", 50'000},
    {"SELECT id, k + 1 FROM plain ORDER BY k + 1 LIMIT 5000", "seqscan indexscan", 5000},
    {"SELECT s.id, p.id FROM spread s JOIN plain p ON p.k = s.k", "sqlscan nestloop work_mem=64", 100'000},
    {"SELECT id, k FROM spread ORDER BY k, id OFFSET 10", "sqlscan work_mem=64", 99'990},
    {"SELECT k, count(*), sum(id) FROM spread GROUP BY k", "sqlscan", 50'000},
    {"SELECT s.id, k.k FROM spread_1 s JOIN keyed k ON k.id = s.k + 1", "sqlscan hashjoin", 25'000},
    {"SELECT f.id, k.k FROM few f JOIN keyed k ON k.id = f.id WHERE f.id <= 30",
     "sqlscan hashjoin enable_mergejoin=off enable_hashjoin=off", 30},
    {"SELECT count(*), sum(k) FROM (SELECT k FROM keyed UNION SELECT id FROM plain) x", "sqlscan", 1},
    {"SELECT o.id, x.id FROM own o, LATERAL (SELECT id FROM spread WHERE k >= o.id ORDER BY k, id LIMIT 50) x",
     "sqlscan nestloop", 150},
};

/// Runs for minutes on the engine's threads, and then gives one row.
const Query endless = {"SELECT sum(a.id + b.id) FROM spread a JOIN spread b ON a.k % 2 = b.k % 2", "", 1};

/// Waits for a lock while it has its only row.
const std::string locking = "SELECT pg_advisory_xact_lock(1) FROM few WHERE id = 1";

void configure(Session& session, const Query& query) {
  // The engine's nodes are taken wherever there are any.
  std::string statements = "RESET ALL; SET steering.own_node_cost = 1000000";
  std::istringstream words(query.settings);
  for (std::string word; words >> word;)
    statements += "; SET " + (word.find('=') == word.npos ? "extension.enable_custom_" + word + "=off" : word);
  session.run(statements);
}

/// How a statement has ended. The checksum is the same for any order of the rows.
struct Outcome {
  size_t rows = 0, checksum = 0;
  std::string error = {};
  bool operator==(const Outcome&) const = default;
};

void PrintTo(const Outcome& outcome, std::ostream* out) {
  *out << outcome.rows << " rows, checksum " << outcome.checksum << " " << outcome.error;
}

/// Runs the query in the session, whose settings stay.
Outcome run(Session& session, const Query& query) try {
  Outcome outcome;
  for (const auto& row : session.run(query.sql).rows) {
    std::string cells;
    for (const Cell& cell : row) cells += cell.value_or("NULL") + "|";
    outcome.rows++;
    outcome.checksum += std::hash<std::string>()(cells);
  }
  return outcome;
} catch (const SqlError& error) {
  return {.error = error.what()};
}

/// Cancels a query until it has ended: the server forgets a cancel that comes before the statement.
void cancel(Session& session, const std::future<Outcome>& running) {
  do session.cancel();
  while (running.wait_for(20ms) != std::future_status::ready);
}

// ---- the faults ----

struct Fault {
  std::string name;
  int times;
  bool between_queries;  // or at a random moment of one
  std::function<void(Cluster::Shard&)> strike, repair;
  std::string error;  // a part of the message; empty if the query has to succeed
  bool canceled = false;
  Clock::duration longest_wait = 20s * slowness;  // from the strike to the end of the query
};

/// What a backend holds.
struct Holdings {
  ssize_t descriptors, threads, bytes_of_server, bytes_of_engine = 0;

  explicit Holdings(Session& session) {
    const std::filesystem::path process = "/proc/" + std::to_string(session.process());
    threads = std::distance(std::filesystem::directory_iterator(process / "task"), {});
    descriptors = std::distance(std::filesystem::directory_iterator(process / "fd"), {});
    bytes_of_server = std::stol(session.value("SELECT sum(used_bytes) FROM pg_backend_memory_contexts"));
    if (!profiled) return;
    // The profile has a sample of what is allocated: each piece of memory stands for 16 KiB beside its own size.
    session.run("SET extension.dump_jemalloc_profile = on");
    std::string profile = session.value("SELECT pg_read_file('profile.out', 0, 100)");
    ssize_t pieces, bytes;
    EXPECT_EQ(sscanf(profile.c_str(), "heap_v2/16384 t*: %zd: %zd", &pieces, &bytes), 2) << profile;
    bytes_of_engine = pieces * 16384 + bytes;
  }
};

class Faults : public testing::Test {
 protected:
  /// In each table `id` counts from 1, and 50,000 successive rows have each `k` below 50,000 once.
  static void SetUpTestSuite() {
    Server::Options options = {.steering = true};
    if (profiled) {
      options.settings += "extension.enable_jemalloc_profile = on\n";
      options.environment = {"LD_PRELOAD=libjemalloc.so.2", "MALLOC_CONF=prof:true,lg_prof_sample:14"};
    }
    cluster = new Cluster(options);
    cluster->session.run(R"sql(
      CREATE TABLE spread (id int, k int) PARTITION BY RANGE (id);
      CREATE TABLE spread_1 PARTITION OF spread FOR VALUES FROM (1) TO (25001);
      CREATE TABLE spread_2 PARTITION OF spread FOR VALUES FROM (25001) TO (50001);
      CREATE TABLE spread_3 PARTITION OF spread FOR VALUES FROM (50001) TO (75001);
      CREATE TABLE spread_4 PARTITION OF spread FOR VALUES FROM (75001) TO (100001);
      CREATE TABLE keyed (id int PRIMARY KEY, k int);
      CREATE TABLE plain (id int, k int);
      CREATE TABLE few (id int, k int);
      CREATE TABLE own AS SELECT id FROM generate_series(1, 3) id;
    )sql");
    const std::tuple<std::string, int, std::vector<unsigned>> contents[] = {
        {"spread", 100'000, {1, 2}}, {"keyed", 50'000, {1}}, {"plain", 50'000, {2}}, {"few", 300, {2}}};
    for (const auto& [table, rows, shards] : contents) {
      cluster->session.run("INSERT INTO " + table + " SELECT n, n * 7919 % 50000 FROM generate_series(1, " +
                           std::to_string(rows) + ") n");
      cluster->place(table, shards);
    }
  }
  /// The server restarts all its backends if one of them crashes.
  static void TearDownTestSuite() {
    const std::string log = cluster->server.log(), start = "ready to accept connections";
    EXPECT_EQ(log.find(start), log.rfind(start)) << log;
    delete cluster;
  }

  /// The answers when nothing goes wrong, and how long they take.
  void learn_answers() {
    std::string plans;
    for (const Query& query : queries) {
      configure(session, query);
      Outcome answer = run(session, query);
      ASSERT_EQ(answer.rows, query.rows) << query.sql << "\n" << answer.error;
      Clock::duration fastest = Clock::duration::max();
      for (int i = 0; i < 2; i++) {
        auto start = Clock::now();
        ASSERT_EQ(run(session, query), answer) << query.sql;
        fastest = std::min(fastest, Clock::now() - start);
      }
      undisturbed[&query] = {answer, fastest};
      plans += session.text("EXPLAIN " + query.sql);
    }
    for (const auto& [kind, name] : kind_names) EXPECT_NE(plans.find(name), plans.npos) << "no plan has a " << kind;
  }

  /// A random strike comes after this `part` of the query's usual time. True if the fault has ended the query.
  bool suffer(const Fault& fault, const Query& query, Cluster::Shard& shard, double part) {
    const auto& [answer, time] = undisturbed[&query];
    configure(session, query);
    if (fault.between_queries) fault.strike(shard);
    std::future<Outcome> running = std::async(std::launch::async, [&] { return run(session, query); });
    if (!fault.between_queries) {
      std::this_thread::sleep_for(time * part);
      fault.strike(shard);
    }
    auto struck = Clock::now();
    if (fault.canceled) cancel(session, running);
    Outcome outcome = running.get();
    EXPECT_LT((Clock::now() - struck) / 1ms, fault.longest_wait / 1ms);
    if (fault.repair) fault.repair(shard);

    bool ended = !outcome.error.empty() && !fault.error.empty();
    if (ended)
      EXPECT_NE(outcome.error.find(fault.error), std::string::npos) << outcome.error;
    else
      EXPECT_EQ(outcome, answer);
    EXPECT_EQ(run(session, query), answer) << "afterwards";
    return ended;
  }

  /// Goes through the queries in turn. A fault that ends queries starts again if it has missed them all.
  void suffer(const Fault& fault, int rounds) {
    constexpr int most_misses = 100;
    int times = fault.times * rounds, ended = 0;
    for (int i = 0; i < times || (ended == 0 && !fault.error.empty()); i++) {
      ASSERT_LT(i, times + most_misses) << fault.name << " never ends a query";
      size_t turn = i % times;
      const Query& query = queries[turn % queries.size()];
      unsigned shard = 2 - (turn + turn / queries.size()) % 2;
      SCOPED_TRACE(fault.name + ", shard " + std::to_string(shard) + ": " + query.sql);
      ended += suffer(fault, query, cluster->shard(shard), std::uniform_real_distribution()(random));
    }
  }

  /// Runs a `locking` query, whose executor freezes once it has sent the row. At its end the query waits for what that
  /// has counted.
  std::future<Outcome> run_and_freeze_executor(const Query& query) {
    cluster->session.run("SELECT pg_advisory_lock(1)");
    std::future<Outcome> running = std::async(std::launch::async, [&] { return run(session, query); });
    const std::string waiting = "SELECT count(*) FROM pg_locks WHERE locktype = 'advisory' AND NOT granted";
    auto is_there = [&] {
      return cluster->session.value(waiting) == "1" || running.wait_for(0s) != std::future_status::timeout;
    };
    EXPECT_TRUE(comes_true(is_there));
    cluster->shard(2).executor.freeze();
    cluster->session.run("SELECT pg_advisory_unlock(1)");
    return running;
  }

  /// Sets a soft limit of a backend, by an option of prlimit(1). Only the server's user may do that.
  static void set_limit(const Session& session, const std::string& option, const std::string& value) {
    cluster->session.run("COPY (SELECT) TO PROGRAM 'prlimit --" + option + "=" + value + ": --pid " +
                         std::to_string(session.process()) + "'");
  }

  /// A task goes with its query or, if its Stop was lost, when it has missed the heartbeats for five seconds.
  static size_t tasks_of_executors() { return cluster->shard(1).executor.tasks() + cluster->shard(2).executor.tasks(); }

  struct Undisturbed {
    Outcome answer;
    Clock::duration time;
  };

  static inline Cluster* cluster;
  Session session{cluster->server.address()};
  std::map<const Query*, Undisturbed> undisturbed;
  std::mt19937 random;
};

const std::string of_cancel = "canceling statement due to user request";
const Clock::duration leeway = 9s;  // ample for a busy machine, and less than one more Stop without an answer takes

TEST_F(Faults, LeaveTheWholeAnswerOrAClearErrorAndNothingElse) {
  const std::string of_executor = "remote executor", of_node = "storage node";
  auto freeze_node = [](auto& shard) { shard.node.freeze(); };
  auto thaw_node = [](auto& shard) { shard.node.thaw(); };
  auto pause = [](auto& peer, Clock::duration time) {
    peer.freeze();
    std::this_thread::sleep_for(time);
    peer.thaw();
  };
  auto restart_executor = [](Cluster::Shard& shard) { shard.executor.restart(); };
  // A file that may not grow fails like one on a full disk.
  auto limit_files = [this](const std::string& bytes) { set_limit(session, "fsize", bytes); };
  const std::vector<Fault> faults = {
      {"executor killed", 10, false, [](auto& shard) { shard.executor.kill(); }, restart_executor, of_executor},
      {"executor restarted", 5, false, restart_executor, {}, of_executor},
      {"executor restarted between queries", 4, true, restart_executor, {}, ""},
      {"node killed", 3, false, [](auto& shard) { shard.node.kill(); },
       [](auto& shard) {
         shard.node.restart();
         shard.node.run("DO 0");
       },
       of_node},
      {"executor paused", 5, false, [&](auto& shard) { pause(shard.executor, 100ms); }, {}, ""},
      // For longer than the module waits at once.
      {"node paused", 3, false, [&](auto& shard) { pause(shard.node, 1200ms); }, {}, ""},
      {"node frozen", 3, false, freeze_node, thaw_node, of_cancel, true, leeway},
      {"data directory full", 10, true, [&](auto&) { limit_files(std::to_string(4096 << random() % 5)); },
       [&](auto&) { limit_files("unlimited"); }, "could not write spill file"},
      {"cancel", 60, false, [](auto&) {}, {}, of_cancel, true, leeway},
  };

  ASSERT_NO_FATAL_FAILURE(learn_answers());
  Holdings before(session);
  const char* rounds = getenv("ROUNDS");
  for (const Fault& fault : faults) suffer(fault, rounds ? std::stoi(rounds) : 1);

  EXPECT_TRUE(comes_true([] { return tasks_of_executors() == 0; }));
  // The pools keep as many connections as were ever in use at once, and faults can make more of them overlap.
  Holdings after(session);
  EXPECT_LE(after.descriptors, before.descriptors + 20);
  EXPECT_LE(after.threads, 64 + 4);  // the pool, the server's own, and those that watch the time and the sockets
  EXPECT_LE(after.bytes_of_server, before.bytes_of_server + (100 << 10));
  EXPECT_LE(after.bytes_of_engine, before.bytes_of_engine + (8 << 20));
  EXPECT_EQ(session.take_notices(), std::vector<std::string>());
}

TEST_F(Faults, ACancelAlsoEndsTheWaitForANodeWhileAPlanIsBound) {
  // It is asked for a snapshot, and once in each backend for the port of its executor.
  for (std::string snapshot : {"on", "off"}) {
    Session fresh(cluster->server.address());
    const Query query = {"SELECT id FROM spread_1", "sqlscan extension.enable_snapshot_donor=" + snapshot, 25'000};
    configure(fresh, query);
    cluster->shard(1).node.freeze();
    std::future<Outcome> running = std::async(std::launch::async, [&] { return run(fresh, query); });
    std::this_thread::sleep_for(50ms);
    cancel(fresh, running);
    cluster->shard(1).node.thaw();
    EXPECT_EQ(running.get().error, of_cancel);
    EXPECT_EQ(run(fresh, query).rows, query.rows);
  }
}

TEST_F(Faults, AFrozenExecutorHoldsUpTheEndOfAQueryOnce) {
  const Query& with_two_tasks = queries[0];
  configure(session, with_two_tasks);
  session.run("BEGIN; DECLARE c CURSOR FOR " + with_two_tasks.sql + "; FETCH c");
  cluster->shard(2).executor.freeze();
  auto start = Clock::now();
  session.run("ROLLBACK");
  EXPECT_LT((Clock::now() - start) / 1ms, (10s + leeway) / 1ms);
  cluster->shard(2).executor.thaw();
  EXPECT_EQ(run(session, with_two_tasks).rows, with_two_tasks.rows);
  EXPECT_TRUE(comes_true([] { return tasks_of_executors() == 0; }));
}

TEST_F(Faults, ASpillHasRoomBesideTheFilesOfTheServer) {
  const Query& spilling = queries[3];
  configure(session, spilling);
  set_limit(session, "nofile", "30");  // the server has opened nearly as many
  EXPECT_EQ(run(session, spilling).error, "");
}

TEST_F(Faults, NoBackendReadsTheDebugInformationForItsFirstBacktrace) {
  int opened = inotify_init1(IN_NONBLOCK);
  const std::string module = cluster->server.folder() + "/module.so";
  ASSERT_GE(inotify_add_watch(opened, module.c_str(), IN_OPEN), 0);
  Session fresh(cluster->server.address());
  const Query failing = {"SELECT 1 / (k - k) FROM spread", "", 0};
  configure(fresh, failing);
  std::string error = run(fresh, failing).error;
  EXPECT_NE(error.find("divide by zero, backtrace: \nSome(0: engine::"), error.npos) << error;
  char events[4096];
  EXPECT_LT(read(opened, events, sizeof events), 0);
  close(opened);
}

TEST_F(Faults, ATimeoutIsSeenAtOnce) {
  configure(session, endless);
  session.run("SET statement_timeout = 300");
  bool at_once = false;
  for (int tries = 0; tries < 30 && !at_once; tries++) {
    auto start = Clock::now();
    EXPECT_EQ(run(session, endless).error, "canceling statement due to statement timeout");
    // Without the signal it would take a second. The first try may not have come to its rows.
    at_once = tries > 0 && Clock::now() - start < 800ms;
  }
  EXPECT_TRUE(at_once);
}

TEST_F(Faults, ATimeoutWhileAQueryEndsIsSeenAtOnceAndNotMeantForTheNextOne) {
  // Nobody prints what the executor has counted, but it might be.
  const Query counted = {locking, "sqlscan statement_timeout=1000", 1};
  configure(session, counted);
  session.run("LOAD 'auto_explain'; SET auto_explain.log_analyze = on; SET auto_explain.log_min_duration = '1h'");
  std::future<Outcome> running = run_and_freeze_executor(counted);
  auto start = Clock::now();
  EXPECT_EQ(running.get().error, "canceling statement due to statement timeout");
  EXPECT_LT((Clock::now() - start) / 1ms, leeway / 1ms);
  cluster->shard(2).executor.thaw();
  EXPECT_EQ(run(session, {"SELECT 1", "", 1}).error, "");
}

TEST_F(Faults, AnInterruptThatEndsNoQueryCostsNoCounters) {
  const std::string explain = "EXPLAIN (ANALYZE, COSTS off, TIMING off, SUMMARY off) ";
  const Query explained = {explain + locking, "sqlscan client_connection_check_interval=20", 3};
  configure(session, explained);
  Outcome undisturbed = run(session, explained);
  std::future<Outcome> running = run_and_freeze_executor(explained);
  std::this_thread::sleep_for(200ms);
  cluster->shard(2).executor.thaw();
  EXPECT_EQ(running.get(), undisturbed);
}

TEST_F(Faults, ABackendEndsItsQueryWhenItHasToGo) {
  const std::string many_rows = "SELECT a.id, b.id FROM spread a JOIN spread b ON a.k % 2 = b.k % 2";
  const struct {
    std::string name, query;
    bool terminated = false;
  } cases[] = {
      {"terminated", endless.sql, true},
      {"its client has gone while it computes", endless.sql},
      {"its client has gone while it sends rows", many_rows},
  };
  const std::string address =
      cluster->server.address() + " options='-c steering.own_node_cost=1000000 -c client_connection_check_interval=50'";
  for (const auto& test : cases) {
    SCOPED_TRACE(test.name);
    std::unique_ptr<PGconn, decltype(&PQfinish)> client(PQconnectdb(address.c_str()), PQfinish);
    pid_t backend = PQbackendPID(client.get());
    ASSERT_TRUE(PQsendQuery(client.get(), test.query.c_str())) << PQerrorMessage(client.get());
    ASSERT_TRUE(comes_true([] { return tasks_of_executors() > 0; }));
    if (test.terminated)
      session.run("SELECT pg_terminate_backend(" + std::to_string(backend) + ")");
    else
      client.reset();
    EXPECT_TRUE(comes_true([&] { return kill(backend, 0) != 0; }));
    EXPECT_TRUE(comes_true([] { return tasks_of_executors() == 0; }));
  }
}

}  // namespace
