// Many users at once, whose queries are small: how long the server has for each answer, over all of them. The rival is
// the server without the engine, or what fewer users get done.

#include <atomic>
#include <latch>
#include <thread>

#include "bench.hpp"
#include "testing/cluster/cluster.hpp"

namespace {

constexpr int rows = 200'000, partitions = 24;

void create_tables(Cluster& cluster) {
  // The mask keeps the lowest ten bits, so that owners lie between 0 and 1023 even where the hash
  // is negative.
  const std::string count = std::to_string(partitions),
                    fill = " SELECT g, hashint4(g) & 1023 FROM generate_series(1, " + std::to_string(rows) + ") g";
  cluster.session.run("CREATE TABLE whole (id int PRIMARY KEY, owner int); INSERT INTO whole" + fill);
  cluster.place("whole", {1});
  cluster.session.run("CREATE TABLE parts (id int PRIMARY KEY, owner int) PARTITION BY HASH (id)");
  // The remainders 0 to 23 cover every hash. All partitions must exist before the INSERT, which
  // fails on a row that has none.
  for (int i = 0; i < partitions; i++)
    cluster.session.run("CREATE TABLE parts" + std::to_string(i) + " PARTITION OF parts FOR VALUES WITH (MODULUS " +
                        count + ", REMAINDER " + std::to_string(i) + ")");
  cluster.session.run("INSERT INTO parts" + fill);
  cluster.place("parts", {1, 2});
}

/// Microseconds per answer, once each user has had some: a connection's first queries take far longer than the rest.
/// `query` is followed by a number.
double time_per_answer(const Cluster& cluster, int users, const std::string& setting, const std::string& query) {
  constexpr int first_queries = 10;
  constexpr double seconds = 3;
  std::atomic<int> answers = 0;
  std::atomic<bool> over = false;
  // One more than the users, for the thread that measures: its clock starts when everybody has had
  // the first queries.
  std::latch warm(users + 1);
  // Declared after the counter, the flag and the latch, so that it is destroyed first: the threads
  // are joined while what they refer to still exists.
  std::vector<std::jthread> threads;
  for (int user = 0; user < users; user++)
    threads.emplace_back([&, user] {
      Session session(cluster.server.address());
      session.run(setting);
      // Each user keeps a private `i` and strides through the numbers 1 to 200,000; user 0 asks
      // for 7920, then 15839. The stride shares no factor with `rows`, so numbers don't repeat
      // until all have had their turn.
      auto ask = [&, i = user]() mutable { session.run(query + std::to_string(1 + (i += 7919) % rows)); };
      for (int i = 0; i < first_queries; i++) ask();
      for (warm.arrive_and_wait(); !over; answers++) ask();
    });
  warm.arrive_and_wait();
  // Only the difference counts, so answers from before this reading don't matter.
  int before = answers;
  std::this_thread::sleep_for(std::chrono::duration<double>(seconds));
  int after = answers;
  over = true;
  // This is time per answer over all users, not how long one of them waits: 30,000 answers in 3
  // seconds give 100 us, whether 1 user or 64 asked.
  return seconds * 1e6 / (after - before);
}

}  // namespace

int main(int argc, char** argv) {
  Bench bench(argc, argv);
  const std::string with_engine = "RESET extension.enable_custom_planner",
                    without = "SET extension.enable_custom_planner = off",
                    by_key = "SELECT owner FROM whole WHERE id = ";
  // In the cases by key, the rival has as many users but the planner switched off. In the cases
  // with groups it keeps the engine and has 8 users, so equal times mean that 64 users get as much
  // done as 8.
  struct Case {
    std::string name;
    int users, users_of_rival;
    std::string query, setting_of_rival;
  };
  const Case cases[] = {
      {"query/row by key, 1 user (rival: server alone)", 1, 1, by_key, without},
      {"query/row by key, 16 users (rival: server alone)", 16, 16, by_key, without},
      {"query/groups, 64 users (rival: 8 users)", 64, 8,
       "SELECT owner % 10, count(*) FROM whole GROUP BY 1 HAVING count(*) > ", with_engine},
      {"query/groups of 24 partitions, 64 users (8 users)", 64, 8,
       "SELECT owner % 10, count(*) FROM parts GROUP BY 1 HAVING count(*) > ", with_engine},
  };
  // Saves starting and filling a cluster when no case is wanted.
  if (std::ranges::none_of(cases, [&](const Case& c) { return bench.wants(c.name); })) return 0;

  Cluster cluster;
  create_tables(cluster);
  for (const Case& c : cases)
    if (bench.wants(c.name))
      Bench::print(c.name, time_per_answer(cluster, c.users, with_engine, c.query),
                   time_per_answer(cluster, c.users_of_rival, c.setting_of_rival, c.query), "us");
}
