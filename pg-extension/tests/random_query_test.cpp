// Random queries give the same rows with the module as without. For a longer run, or to see one failure again:
//
//   FIRST_SEED=1000 QUERIES=100000 build/release/pg-extension/random_query_test

#include <gtest/gtest.h>

#include "fixtures/random_queries.hpp"

static uint64_t from_environment(const char* name, uint64_t otherwise) {
  const char* text = getenv(name);
  return text ? std::stoull(text) : otherwise;
}

TEST(RandomQueries, GiveTheServersOwnRows) {
  constexpr uint64_t usual_count = 600;
  uint64_t first = from_environment("FIRST_SEED", 0), count = from_environment("QUERIES", usual_count), judged = 0;
  Judge judge;
  std::map<std::string, int> plans_with;
  for (uint64_t seed = first; seed < first + count; seed++) {
    Trial trial = RandomQuery(seed).trial();
    Judge::Verdict verdict = judge.judge(trial);
    if (!verdict.judged) continue;  // an overflow, for one
    judged++;
    EXPECT_TRUE(verdict.complaint.empty()) << verdict.complaint << "\nseed " << seed << ": " << trial.settings << "\n"
                                           << trial.sql << "\n"
                                           << verdict.plan;
    for (const auto& [kind, name] : kind_names) plans_with[kind] += verdict.plan.find(name) != std::string::npos;
  }
  std::cout << judged << " queries judged; plans with " << testing::PrintToString(plans_with) << "\n";
  if (count < usual_count) return;
  EXPECT_GT(judged, count * 8 / 10);
  for (const auto& [kind, plans] : plans_with) EXPECT_GT(plans, 0) << "no plan had the kind " << kind;
}
