// Whatever goes wrong in the cluster, a query gives its whole answer or a clear error, the next one is right, and
// nothing stays behind. For a longer run:
//
//   ROUNDS=20 build/release/pg-extension/faults_test

#include <gtest/gtest.h>
#include <sched.h>
#include <sys/mount.h>
#include <sys/resource.h>

#include <bit>
#include <csignal>
#include <filesystem>
#include <fstream>
#include <future>

#include "fixtures/small_tables.hpp"
#include "host/host.h"

#ifdef __SANITIZE_ADDRESS__
constexpr int slowness = 3;  // of all code under the sanitizer
extern "C" size_t __sanitizer_get_current_allocated_bytes();
static size_t allocated_bytes() { return __sanitizer_get_current_allocated_bytes(); }
#else
#include <jemalloc/jemalloc.h>
constexpr int slowness = 1;
const char* malloc_conf = "tcache:false";  // what a thread keeps at hand would count as allocated
static size_t allocated_bytes() {
  size_t bytes = 0, size = sizeof bytes;
  mallctl("epoch", nullptr, nullptr, &bytes, size);
  mallctl("stats.allocated", &bytes, &size, nullptr, 0);
  return bytes;
}
#endif

namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

// ---- the queries ----

struct Query {
  std::string sql;
  std::map<std::string, std::string> settings;
  size_t rows;
};

const std::pair<std::string, std::string> no_sql = {"extension.enable_custom_sqlscan", "off"},
                                          no_seq = {"extension.enable_custom_seqscan", "off"},
                                          no_index = {"extension.enable_custom_indexscan", "off"},
                                          no_hash = {"extension.enable_custom_hashjoin", "off"},
                                          no_loop = {"extension.enable_custom_nestloop", "off"},
                                          little_memory = {"work_mem", "64"};

const std::vector<Query> queries = {
    // Two tasks of the engine. Both use shard 2, and one of them does so through shard 1.
    {"SELECT f.id, (SELECT count(*) FROM few) FROM few f JOIN spread_1 s ON s.id = f.id", {no_sql, no_loop}, 300},
    {"SELECT k.id, p.id FROM keyed k JOIN plain p ON p.k = k.k", {no_seq, no_index, little_memory}, 50'000},
    {"SELECT id, k + 1 FROM plain ORDER BY k + 1 LIMIT 5000", {no_seq, no_index}, 5000},
    {"SELECT s.id, p.id FROM spread s JOIN plain p ON p.k = s.k", {no_sql, no_loop, little_memory}, 100'000},
    {"SELECT id, k FROM spread ORDER BY k, id OFFSET 10", {no_sql, little_memory}, 99'990},
    {"SELECT k, count(*), sum(id) FROM spread GROUP BY k", {no_sql}, 50'000},
    {"SELECT s.id, k.k FROM spread_1 s JOIN keyed k ON k.id = s.k + 1", {no_sql, no_hash}, 25'000},
    {"SELECT f.id, k.k FROM few f JOIN keyed k ON k.id = f.id WHERE f.id <= 30", {no_sql, no_hash}, 30},
    {"SELECT count(*), sum(k) FROM (SELECT k FROM spread UNION SELECT id FROM plain) x", {no_sql}, 1},
    {"SELECT o.id, x.id FROM own o, LATERAL (SELECT id FROM spread WHERE k >= o.id ORDER BY k, id LIMIT 50) x",
     {no_sql, no_loop},
     150},
};

/// In each table `id` counts from 1, and 50,000 successive rows have each `k` below 50,000 once.
void create_tables(Cluster& cluster) {
  auto table = [](std::string name, unsigned shard, double rows) {
    return host::TableDefinition{.name = "test." + name,
                                 .columns = {{"id", "int4", "", rows}, {"k", "int4", "", std::min(rows, 50'000.0)}},
                                 .shard = shard,
                                 .rows = rows};
  };
  host::TableDefinition spread = table("spread", 0, 100'000), keyed = table("keyed", 1, 50'000);
  spread.partitioning = {host::Partitioning::Range,
                         "id",
                         {{.name = "test.spread_1", .shard = 1, .to = "25001"},
                          {.name = "test.spread_2", .shard = 2, .from = "25001", .to = "50001"},
                          {.name = "test.spread_3", .shard = 1, .from = "50001", .to = "75001"},
                          {.name = "test.spread_4", .shard = 2, .from = "75001"}}};
  keyed.primary_key = {"id"};
  for (const auto& definition : {spread, keyed, table("plain", 2, 50'000), table("few", 2, 300)})
    cluster.create_table(definition, "SELECT seq AS id, seq * 7919 % 50000 AS k FROM {numbers}");
  cluster.create_table({.name = "test.own", .columns = {{"id", "int4"}}, .contents = {{"1"}, {"2"}, {"3"}}});
}

/// How a statement has ended. The checksum is the same for any order of the rows.
struct Outcome {
  size_t rows = 0;
  uint64_t checksum = 0;
  std::string error;
  bool operator==(const Outcome&) const = default;
};

void PrintTo(const Outcome& outcome, std::ostream* out) {
  *out << outcome.rows << " rows, checksum " << outcome.checksum << " " << outcome.error;
}

/// Settings of the host for as long as this lives.
class Settings {
 public:
  explicit Settings(const Query& query) {
    for (const auto& [name, value] : query.settings) {
      before_[name] = server_.show(name);
      server_.set(name, value);
    }
  }
  ~Settings() {
    for (const auto& [name, value] : before_) server_.set(name, value);
  }

 private:
  host::Server server_;
  std::map<std::string, std::string> before_;
};

Outcome run(
    const Query& query, const std::function<void()>& at_last_row = [] {}) {
  Settings settings(query);
  Outcome outcome;
  try {
    host::Server().run(query.sql, {}, [&](const TupleTableSlot& row) {
      uint64_t hash = 0;
      for (int i = 0; i < row.tts_tupleDescriptor->natts; i++)
        hash = std::rotl((hash + row.tts_values[i]) * 0x9e3779b97f4a7c15, 31);
      outcome.checksum += hash;
      if (++outcome.rows == query.rows) at_last_row();
    });
  } catch (const host::Error& error) {
    return {.error = error.message};
  }
  return outcome;
}

// ---- the faults ----

/// The engine's data directory: a file system in memory that only this process sees. Where none can be mounted, a limit
/// on the size of files has to stand for its size. Make it before there are threads.
class DataDirectory {
 public:
  static constexpr size_t plenty = 1 << 30;

  DataDirectory() {
    check(mkdtemp(path_.data()), "mkdtemp");
    mounted_ = unshare(CLONE_NEWNS) == 0 && mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr) == 0 &&
               mount("tmpfs", path_.c_str(), "tmpfs", 0, nullptr) == 0;
    signal(SIGXFSZ, SIG_IGN);
    host::Server().configure("extension.data_dir", path_);
  }
  ~DataDirectory() {
    if (mounted_) umount2(path_.c_str(), MNT_DETACH);
    EXPECT_EQ(rmdir(path_.c_str()), 0);
  }

  void resize(size_t bytes) {
    rlimit limit{bytes, RLIM_INFINITY};
    std::string option = "size=" + std::to_string(bytes);
    int failed =
        mounted_ ? mount(nullptr, path_.c_str(), nullptr, MS_REMOUNT, option.c_str()) : setrlimit(RLIMIT_FSIZE, &limit);
    check(!failed, "resizing the data directory");
  }

 private:
  std::string path_ = std::filesystem::temp_directory_path() / "data-XXXXXX";
  bool mounted_;
};

enum Moment { Before, AtRandom, AtLastRow };

struct Fault {
  std::string name;
  int times;
  Moment moment;
  std::function<void(Cluster::Shard&)> strike, repair;
  std::string error;                              // a part of the message; empty if the query has to succeed
  Clock::duration longest_wait = 20s * slowness;  // from the strike to the end of the query
};

/// Raised when the planner is at work: the host forgets a cancel that comes before its statement.
std::atomic<bool> statement_begun;

void watch_for_statements() {
  static set_rel_pathlist_hook_type next = set_rel_pathlist_hook;
  set_rel_pathlist_hook = [](PlannerInfo* root, RelOptInfo* rel, Index rti, RangeTblEntry* rte) {
    statement_begun = true;
    statement_begun.notify_all();
    next(root, rel, rti, rte);
  };
}

std::future<void> in_next_statement(std::chrono::duration<double> delay, std::function<void()> action) {
  statement_begun = false;
  return std::async(std::launch::async, [=] {
    statement_begun.wait(false);
    std::this_thread::sleep_for(delay);
    action();
  });
}

/// What the process holds.
struct Holdings {
  ssize_t descriptors = std::distance(std::filesystem::directory_iterator("/proc/self/fd"), {});
  ssize_t bytes = allocated_bytes();
  int threads = 0;  // without those of gRPC, which have other names and grow to a number of its own choice

  Holdings() {
    auto name_of = [](const std::filesystem::path& thread) {
      std::string name;
      std::ifstream(thread / "comm") >> name;
      return name;
    };
    for (const auto& thread : std::filesystem::directory_iterator("/proc/self/task"))
      threads += name_of(thread) == name_of("/proc/self");
  }
};

class Faults : public testing::Test {
 protected:
  void SetUp() override {
    create_tables(cluster);
    cluster.server.set("own_node_cost", "1000000");  // the engine's nodes are taken wherever there are any
    watch_for_statements();
  }

  /// The answers when nothing goes wrong, and how long they take.
  void learn_answers() {
    std::string plans;
    for (const Query& query : queries) {
      Outcome answer = run(query);
      ASSERT_EQ(answer.rows, query.rows) << query.sql << "\n" << answer.error;
      Clock::duration fastest = Clock::duration::max();
      for (int i = 0; i < 2; i++) {
        auto start = Clock::now();
        ASSERT_EQ(run(query), answer) << query.sql;
        fastest = std::min(fastest, Clock::now() - start);
      }
      undisturbed[&query] = {answer, fastest};
      Settings settings(query);
      plans += cluster.server.explain(query.sql);
    }
    for (const auto& [kind, name] : kind_names) EXPECT_NE(plans.find(name), plans.npos) << "no plan has a " << kind;
  }

  /// A random strike comes after this `part` of the query's usual time. True if the fault has ended the query.
  bool suffer(const Fault& fault, const Query& query, Cluster::Shard& shard, double part) {
    const auto& [answer, time] = undisturbed[&query];
    Clock::time_point struck;
    auto strike_at = [&](Moment moment) {
      if (moment != fault.moment) return;
      fault.strike(shard);
      struck = Clock::now();
    };
    strike_at(Before);
    std::future<void> striker = in_next_statement(time * part, [&] { strike_at(AtRandom); });
    Outcome outcome = run(query, [&] { strike_at(AtLastRow); });
    auto end = Clock::now();
    striker.get();
    auto waited = end - struck;
    EXPECT_LT(waited / 1ms, fault.longest_wait / 1ms);
    if (fault.repair) fault.repair(shard);

    bool ended = !outcome.error.empty() && !fault.error.empty();
    if (ended)
      EXPECT_NE(outcome.error.find(fault.error), std::string::npos) << outcome.error;
    else
      EXPECT_EQ(outcome, answer);
    EXPECT_EQ(run(query), answer) << "afterwards";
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
      ended += suffer(fault, query, cluster.shard(shard), std::uniform_real_distribution()(random));
    }
  }

  /// An executor drops a task whose Stop was lost when it has missed the heartbeats for five seconds.
  bool executors_become_idle() {
    auto idle = [&] { return cluster.shard(1).executor.tasks() + cluster.shard(2).executor.tasks() == 0; };
    for (auto end = Clock::now() + 30s; !idle() && Clock::now() < end;) std::this_thread::sleep_for(50ms);
    return idle();
  }

  struct Undisturbed {
    Outcome answer;
    Clock::duration time;
  };

  DataDirectory data_directory;
  Cluster cluster;
  std::map<const Query*, Undisturbed> undisturbed;
  std::mt19937 random;
};

TEST_F(Faults, LeaveTheWholeAnswerOrAClearErrorAndNothingElse) {
  const std::string canceled = "canceling statement due to user request", of_executor = "remote executor",
                    of_node = "storage node";
  const Clock::duration leeway = 9s;  // ample for a busy machine, and less than one more Stop without an answer takes
  auto cancel = [&](Cluster::Shard&) { cluster.server.cancel(); };
  auto freeze_and_cancel = [&](auto& peer) {
    peer.freeze();
    std::this_thread::sleep_for(20ms);  // for somebody to begin waiting
    cluster.server.cancel();
  };
  auto pause = [](auto& peer) {
    peer.freeze();
    std::this_thread::sleep_for(100ms);
    peer.thaw();
  };
  auto restart_executor = [](Cluster::Shard& shard) { shard.executor.restart(); };
  const std::vector<Fault> faults = {
      {"executor killed", 10, AtRandom, [](auto& shard) { shard.executor.kill(); }, restart_executor, of_executor},
      {"executor restarted", 5, AtRandom, restart_executor, {}, of_executor},
      {"executor restarted between queries", 4, Before, restart_executor, {}, ""},
      {"node killed", 3, AtRandom, [](auto& shard) { shard.node.kill(); },
       [](auto& shard) {
         shard.node.restart();
         shard.node.run("DO 0");
       },
       of_node},
      {"executor paused", 5, AtRandom, [&](auto& shard) { pause(shard.executor); }, {}, ""},
      {"node paused", 3, AtRandom, [&](auto& shard) { pause(shard.node); }, {}, ""},
      {"executor frozen", 1, AtLastRow, [&](auto& shard) { freeze_and_cancel(shard.executor); },
       [](auto& shard) { shard.executor.thaw(); }, canceled, 10s + leeway},
      {"node frozen", 3, AtRandom, [&](auto& shard) { freeze_and_cancel(shard.node); },
       [](auto& shard) { shard.node.thaw(); }, canceled, leeway},
      {"data directory full", 10, Before, [&](auto&) { data_directory.resize(4096 << random() % 9); },
       [&](auto&) { data_directory.resize(DataDirectory::plenty); }, "could not write spill file"},
      {"cancel", 120 / slowness, AtRandom, cancel, {}, canceled, leeway},
  };

  // While a plan is bound, the node is asked for a snapshot and, only this once, for the port of its executor.
  cluster.shard(1).node.freeze();
  for (const char* donor : {"on", "off"}) {
    std::future<void> impatient = in_next_statement(100ms, [&] { cluster.server.cancel(); });
    Outcome outcome = run({"SELECT id FROM spread_1", {no_sql, {"extension.enable_snapshot_donor", donor}}, 25'000});
    EXPECT_EQ(outcome.error, canceled);
  }
  cluster.shard(1).node.thaw();

  ASSERT_NO_FATAL_FAILURE(learn_answers());
  Holdings before;
  const char* rounds = getenv("ROUNDS");
  for (const Fault& fault : faults) suffer(fault, rounds ? std::stoi(rounds) : 1);

  EXPECT_TRUE(executors_become_idle());
  // The pools keep as many connections as were ever in use at once, and a frozen executor is sent ten heartbeats.
  Holdings after;
  EXPECT_LE(after.descriptors, before.descriptors + 20);
  EXPECT_EQ(after.threads, before.threads);
  EXPECT_LE(after.bytes, before.bytes + (4 << 20));
  EXPECT_EQ(cluster.server.take_notices(), std::vector<std::string>());
}

}  // namespace
