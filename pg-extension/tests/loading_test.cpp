// How the module is loaded and set up.

#include <gtest/gtest.h>

#include <filesystem>
#include <map>
#include <thread>

#include "testing/cluster/cluster.hpp"

namespace {

/// The message of the error that `action` fails with.
template <class Action>
std::string failure_of(Action action) try {
  // Only std::runtime_error and what derives from it is caught; anything else goes on to the test.
  // An action that succeeds gives "none", so a comparison with an expected message also notices
  // that no error came.
  action();
  return "none";
} catch (const std::runtime_error& error) {
  return error.what();
}

std::string failure_of(Session& session, const std::string& statements) {
  return failure_of([&] { session.run(statements); });
}

TEST(Loading, StartsNoThreadBeforeTheServerForks) {
  Server server({});
  Session session(server.address());
  // The first line of postmaster.pid is the process id of the postmaster, which forks a process
  // for each session.
  std::string first_process = session.value("SELECT split_part(pg_read_file('postmaster.pid'), E'\n', 1)");
  // /proc/<pid>/task has one entry for each thread, so 1 is the main thread alone. A fork copies
  // only the thread that calls it, and a lock held by another one would stay locked in the child.
  EXPECT_EQ(std::distance(std::filesystem::directory_iterator("/proc/" + first_process + "/task"), {}), 1);
}

TEST(Loading, HappensOnlyWhenTheServerStarts) {
  // The preload list leaves `module` out, so both attempts below come after the start of the
  // server.
  Server server({.settings = "shared_preload_libraries = 'shards'\n"});
  Session session(server.address());
  const std::string refusal = "the vectorization engine can only be loaded when the server starts";
  EXPECT_EQ(failure_of(session, "LOAD 'module'"), refusal);
  // The refusal is an ordinary error: the session that asked for the module is still usable.
  EXPECT_EQ(session.value("SELECT 1"), "1");
  // Here the library is loaded while the session connects, so the constructor throws, and the
  // refusal is searched for within a longer message.
  EXPECT_NE(
      failure_of([&] { Session(server.address() + " options='-c session_preload_libraries=module'"); }).find(refusal),
      std::string::npos);
}

TEST(Loading, LetsSessionsWorkBesideEachOther) {
  Cluster cluster;
  cluster.session.run("CREATE TABLE numbers AS SELECT generate_series(1, 10000) AS n");
  cluster.place("numbers", {1});
  auto work = [&] {
    Session session(cluster.server.address());
    // 10000 * 10001 / 2 = 50005000. A row that is lost or delivered twice changes the sum.
    for (int i = 0; i < 20; i++) EXPECT_EQ(session.value("SELECT sum(n) FROM numbers"), "50005000");
  };
  // Both threads are joined when they go out of scope, before the cluster that they refer to is
  // destroyed.
  std::jthread one(work), another(work);
}

TEST(Settings, ComeFromTheConfigurationFileAndFollowIt) {
  Server server({.settings = "extension.channel_size = 11\nextension.data_dir = '/var/tmp'\n"});
  Session session(server.address());
  EXPECT_EQ(session.value("SHOW extension.channel_size"), "11");
  EXPECT_EQ(session.value("SHOW extension.data_dir"), "/var/tmp");
  // What can't be is left out, and the server goes on.
  server.reload(session, "extension.enable_jemalloc_profile = on\nextension.channel_size = 12\n");
  EXPECT_EQ(session.value("SHOW extension.channel_size"), "12");
  EXPECT_EQ(session.value("SHOW extension.enable_jemalloc_profile"), "off");
  // A session that begins after the reload sees the new value too.
  EXPECT_EQ(Session(server.address()).value("SHOW extension.channel_size"), "12");
}

TEST(Settings, HaveLimits) {
  Server server({});
  Session session(server.address());
  session.run("CREATE ROLE visitor");
  // The map goes through its statements in the order of their bytes, so the one that changes the
  // role runs first. The statement runs a second time only to print a failed check.
  for (const auto& [statement, failure] : std::map<std::string, std::string>{
           {"SET extension.custom_batch_size = 1023", "1023 is outside the valid range"},
           {"SET extension.data_dir = '/'", "cannot be changed without restarting the server"},
           {"SET extension.enable_jemalloc_profile = on", "invalid value for parameter"},
           {"SET SESSION AUTHORIZATION visitor; SET extension.channel_size = 11",
            "permission denied to set parameter"}})
    EXPECT_NE(failure_of(session, statement).find(failure), std::string::npos) << failure_of(session, statement);
  EXPECT_NE(failure_of([] {
              Server({.settings = "extension.data_dir = '/no/such/place'\n"});
            }).find("Failed to set vectorization engine's data dir: /no/such/place"),
            std::string::npos);
}

TEST(HeapProfile, IsWrittenOnRequest) {
#ifdef __SANITIZE_ADDRESS__
  GTEST_SKIP() << "the sanitizers have an allocator of their own";
#endif
  // The allocator takes its options when the process starts, so profiling has to be turned on in
  // the environment.
  Server server({.environment = {"LD_PRELOAD=libjemalloc.so.2", "MALLOC_CONF=prof:true"}});
  Session session(server.address());
  session.run("SET extension.dump_jemalloc_profile = on");
  EXPECT_EQ(session.take_notices(),
            std::vector<std::string>({"WARNING:  enable_jemalloc_profile = off, nothing will be done."}));
  session.run("SET extension.enable_jemalloc_profile = on; SET extension.dump_jemalloc_profile = on");
  EXPECT_EQ(session.value("SELECT pg_read_file('profile.out', 0, 8)"), "heap_v2/");

  // Parallel workers take over the setting, and the end of a transaction brings it back: neither is a request.
  const std::string file = server.folder() + "/data/profile.out";
  std::filesystem::remove(file);
  std::filesystem::create_directory(file);  // whoever writes it now fails
  session.run("SET force_parallel_mode = on; SELECT count(*) FROM pg_class");
  EXPECT_EQ(session.take_notices(), std::vector<std::string>());
  session.run("BEGIN; SET LOCAL extension.dump_jemalloc_profile = off; COMMIT");
  // A real request does fail on the directory, which shows that the silence above wasn't a dump
  // that succeeded.
  EXPECT_NE(failure_of(session, "SET extension.dump_jemalloc_profile = on").find("failed to dump"), std::string::npos);

  // An idle session takes the request from the configuration file.
  std::filesystem::remove(file);
  // The setting that permits profiles was made for the first session only, so this one needs it as
  // well before the reload.
  Session idle(server.address());
  idle.run("SET extension.enable_jemalloc_profile = on");
  server.reload(idle, "extension.dump_jemalloc_profile = on\n");
  EXPECT_TRUE(std::filesystem::exists(file));
}

}  // namespace
