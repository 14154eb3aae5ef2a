// Which plans the module offers for which queries, what they cost, and that they give the host's own rows.

#include <gtest/gtest.h>

#include <array>
#include <regex>

#include "fixtures/small_tables.hpp"

namespace {

// All tests share this one Judge, which is built at the first call and kept until the program
// ends. Tables, server settings and catalog changes that a test makes through its cluster are
// therefore still there for the tests after it. A new test has to pick table names that no other
// uses, and has to undo what would disturb the rest, as the callers of replace_in_nodes do.
Judge& judge() {
  static Judge judge;
  return judge;
}

/// A plan in one line: "Sort(motion(hash(seq,index)))". The engine's kinds are in small letters. The host's nodes
/// that only stand in the plan for one of them are left out.
std::string shape_of(const std::string& plan) {
  // A plan node whose children may still follow. With "shown" its name was written with an opening
  // parenthesis, which has to be closed later. With "lends" it is a loop, an append or a subquery,
  // and host nodes directly below it are left out of the shape.
  struct Open {
    size_t indent;
    bool shown, lends;
  };
  // A stack from the root down to the latest node. Indents grow strictly from bottom to top,
  // because close_from removes whatever is indented as far or further before a new node is pushed.
  std::vector<Open> open;
  std::string shape;
  // Ends all nodes that start at this column or to the right of it, so a sibling closes its
  // predecessor with everything below that. Nodes that were left out go without a parenthesis. A
  // column of 0 closes the whole plan.
  auto close_from = [&](size_t indent) {
    for (; !open.empty() && open.back().indent >= indent; open.pop_back())
      if (open.back().shown) shape += ")";
  };
  std::istringstream lines(plan);
  for (std::string line; std::getline(lines, line);) {
    // Only a node's own line has costs. Lines with conditions, properties or the titles of
    // subplans are skipped.
    if (line.find("(cost=") == line.npos) continue;
    // The column at which the name starts, behind blanks and the arrow. A child's name starts
    // further right than its parent's, so this alone gives the nesting.
    size_t indent = line.find_first_not_of(" ->");
    close_from(indent);
    // A host node goes by its first word with its capital letter, so "Nested Loop" becomes
    // "Nested". If the line has one of the texts in kind_names, that kind replaces the word, and
    // of several matches the last one counts. The difference in case matters to the tests: "!Sort"
    // forbids the host's sort but not the engine's "sort".
    std::string name = line.substr(indent, line.find(' ', indent) - indent);
    for (const auto& [kind, shown_as] : kind_names)
      if (line.find(shown_as) != line.npos) name = kind;
    // Only the direct parent is asked. A host node below a loop, append or subquery is hidden, but
    // its own children are shown again, since it lends nothing itself.
    bool shown = open.empty() || !open.back().lends || kind_names.contains(name);
    // No comma goes before the first name or right behind an opening parenthesis. Anywhere else a
    // sibling came before.
    if (shown) shape += (shape.empty() || shape.back() == '(' ? "" : ",") + name + "(";
    // Hidden nodes are pushed, too. Otherwise their children would be taken for children of the
    // node above and would be hidden by its rule.
    open.push_back({indent, shown, name == "loop" || name == "append" || name == "subquery"});
  }
  close_from(0);
  // Each name was written with an opening parenthesis, so a leaf ends in an empty pair.
  // "motion(seq())" becomes "motion(seq)" here.
  return std::regex_replace(shape, std::regex(R"(\(\))"), "");
}

// One query with what its plan must look like. The shape is searched for as a piece of the whole,
// so "agg(seq)" is found in "motion(agg(agg(seq)))" as well, and a piece such as "motion(hash("
// may leave its end open. An empty shape fits any plan; the case then tests only that the judge
// has no complaint.
struct Case {
  // Settings are name=value pairs with blanks between them. A table's name with a number, such as
  // heap1=81920, has the planner expect that many rows, as the rows=81920 in the Costs test shows.
  // The real tables stay small: heap1 has 24 rows.
  std::string sql, settings;
  std::string shape;       // a part of the plan's shape; behind "!", one that it must not have
  std::string shows = {};  // a text in the plan
};

/// The host's own nodes are made so dear that the engine's are taken wherever there are any.
void check(const std::vector<Case>& cases) {
  // The settings of a case stand behind the general one, so a case can give steering.own_node_cost
  // once more with a value of its own.
  for (const auto& [sql, settings, shape, shows] : cases) {
    // Gives 1 or 0. An ORDER BY inside a derived table "(...) x" says nothing about the order of
    // the whole result, so such queries count as unordered.
    size_t ordered_by = sql.find(") x") == sql.npos && sql.find("ORDER BY") != sql.npos;  // then by the first column
    Judge::Verdict verdict = judge().judge({sql, "steering.own_node_cost=1000000 " + settings, ordered_by});
    // Adds the query and its plan to the message of each expectation that fails in this round.
    // Without it nobody could tell which case of a long list it was.
    SCOPED_TRACE(sql + "\n" + verdict.plan);
    EXPECT_EQ(verdict.complaint, "");
    std::string found = shape_of(verdict.plan);
    // As a number this is 1 or 0, so the substr below drops exactly the "!". For "!motion" and a
    // plan "Sort(seq)", "motion" isn't found, which equals unwanted, and the case passes. For
    // "motion(seq)" it is found, and the case fails.
    bool unwanted = shape.starts_with('!');
    EXPECT_EQ(found.find(shape.substr(unwanted)) == found.npos, unwanted) << found << " against " << shape;
    // An empty text is found at position 0, so cases without one pass here.
    EXPECT_NE(verdict.plan.find(shows), verdict.plan.npos) << shows;
  }
}

// Each of these switches some of the engine's nodes off, so that the planner has to take the ones
// under test. All but the last end in a blank, so that more settings can be appended directly.
// "repeats" has none and must come last. It is built from no_sql, which therefore has to be
// declared before it.
const std::string loops = "enable_custom_hashjoin=off enable_custom_sqlscan=off ",
                  hashes = "enable_custom_nestloop=off enable_custom_sqlscan=off ",
                  sql_only = "enable_custom_seqscan=off enable_custom_indexscan=off ",
                  no_sql = "enable_custom_sqlscan=off ",
                  repeats = no_sql +
                            "enable_material=off enable_hashjoin=off enable_mergejoin=off "
                            "enable_custom_nestloop=off";  // the server runs the inner side again and again

/// "actual time=... rows=24 loops=1" of the first node with this name, as "24x1".
std::string counted(const std::string& plan, const std::string& name) {
  std::smatch found;
  // Cuts off what is before the first appearance of the name. If the name is missing, find gives
  // npos, and the min turns that into an empty rest instead of an exception; the result is then an
  // empty string. The rest needs a variable, because the match keeps iterators into it.
  std::string rest = plan.substr(std::min(plan.size(), plan.find(name)));
  // Takes the first counts at or behind the name, so the name must belong to a node that has been
  // analyzed. Otherwise the counts of a later node would be returned.
  std::regex_search(rest, found, std::regex(R"(actual time=\S+ rows=(\d+) loops=(\d+)|never executed)"));
  // The first group is set only where counts were found. A node that wasn't run matches the other
  // branch, and its whole text, "never executed", is returned.
  return found[1].matched ? found.format("$1x$2") : found.str();
}

// Pairs of what may run at a storage node, below a motion, and what has to stay with the host.
// Constants that are infinite or NaN are among the latter, and so is a test for NULL.
TEST(Plans, Scans) {
  const std::string by_index = no_sql + "random_page_cost=0";  // or a small table is read whole
  // The text "Parallelism: 8\n        Indexonly scan" spans two lines on purpose: it ties the
  // number to the scan whose property comes right behind it. The last case switches the engine's
  // sort off and forbids the host's, so only an index that is read in order can satisfy it.
  check({
      {"SELECT t, id FROM heap1 WHERE a > $1 AND t <> $3", no_sql, "motion(seq)", "Parallelism: 1"},
      {"SELECT 1 FROM heap1", no_sql, "motion(seq)"},
      {"SELECT (SELECT a FROM own) FROM nothing", no_sql, "motion("},  // would fail if a row asked for it
      {"SELECT id FROM common", no_sql, "motion(seq)"},
      {"SELECT id FROM heap1 WHERE 6 / a > 1 AND a <> 0", no_sql, "motion(seq)"},
      {"SELECT id FROM heap1 WHERE a IS NULL", "", "!motion"},
      {"SELECT id FROM heap1 WHERE a::float8 < 'Infinity'::float8", no_sql, "!motion"},
      {"SELECT id FROM heap1 WHERE m <> 'NaN'::numeric", no_sql, "!motion"},
      {"SELECT id FROM heap1 WHERE r < 'NaN'::float4", sql_only, "!sql"},
      {"SELECT id, a, m FROM keyed1", "", "motion(index)", "Indexonly scan using keyed1_pkey"},
      {"SELECT t FROM keyed1 WHERE id = $1", no_sql, "motion(index)", "Indexonly scan using keyed1_pkey"},
      {"SELECT t FROM keyed1 WHERE 1 < a AND a <= 7", by_index, "motion(index)", "Index scan using keyed1_a_idx"},
      {"SELECT t FROM keyed1 WHERE a > 0 AND b = 1", by_index, "motion(index)", "Index scan using keyed1_b_a_idx"},
      {"SELECT t FROM keyed1 WHERE s = 1", by_index, "motion(index)", "Index scan using keyed1_s_idx"},
      {"SELECT id FROM keyed1 WHERE t >= 'a '", by_index, "motion(index)", "using keyed1_t_idx"},
      {"SELECT id FROM keyed1 WHERE c = 'a '", by_index, "motion(index)", "using keyed1_c_idx"},
      {"SELECT id FROM keyed1 WHERE r > 0.1::float8", by_index, "motion(index)", "using keyed1_r_idx"},
      {"SELECT id FROM keyed1 WHERE d < timestamp '2000-01-01 12:00:00'", by_index, "motion(index)",
       "using keyed1_d_idx"},
      {"SELECT id FROM keyed1 WHERE m >= 1.5", by_index, "motion(index)", "using keyed1_m_idx"},
      {"SELECT id FROM keyed1 WHERE a = $4", by_index, "motion(index)", "using keyed1_a_idx"},
      // A tenth of the rows, fetched one by one through an index, is no bargain for a node.
      {"SELECT t FROM keyed1 WHERE a = 1", "steering.own_node_cost=1 keyed1=3000000", "motion(index)",
       "using keyed1_pkey"},
      {"SELECT a FROM keyed1", no_sql + "keyed1=3000000", "motion(index)", "Parallelism: 8\n        Indexonly scan"},
      {"SELECT a, t FROM keyed1 ORDER BY a", by_index + " enable_custom_sort=off", "!Sort", "using keyed1_a_idx"},
  });
}

/// A scan below a motion compares by itself. The host must not leave to a node what that would round or convert.
TEST(Plans, ComparisonsDontDependOnWhoMakesThem) {
  // One microsecond after midnight. No date equals it, but if it were cut to a day or to whole
  // seconds, 2000-01-01 would match and rows would appear that the host doesn't give.
  const std::string where = "SELECT id FROM keyed1 WHERE ", just_after = "timestamp '2000-01-01 00:00:00.000001'";
  // Each comparison comes with a constant and with a scalar subquery, because the planner sees the
  // value of the first but gets that of the second only when the query runs. 0.004 stands for
  // numbers that rounding to two places would make 0.00, equal to a zero that they don't equal.
  check({
      {where + "m = 0.004", no_sql, "index"},
      {where + "(SELECT 0.004) = m", no_sql, "index"},
      {where + "d = " + just_after, no_sql, "index"},
      {where + "d = (SELECT " + just_after + ")", no_sql, "index"},
      {where + "id = 1 OR $6 = timestamp '2000-01-01 00:00:00'", no_sql, "index"},
      {where + "d < date '10000-01-01'", no_sql, "index"},
      // A parameter's value comes too late to keep its comparison here.
      {where + "d < (SELECT date 'infinity') AND ts > (SELECT timestamp '-infinity')", sql_only, "sql"},
      {where + "f < 'Infinity'::float8 AND m <> 'NaN'::numeric", sql_only, ""},
  });
}

// Columns of the types interval, bytea and uuid, and a padded text of no declared length, are ones
// that the scans must not be asked for. The tables differ in what is left to read beside them.
TEST(Plans, NoScanReadsAColumnThatItCant) {
  // The uuid is random, so no query below may select it: host and engine would be compared on a
  // value that changes with each run.
  judge().cluster.session.run(
      "CREATE TABLE spans (iv interval, raw bytea, a int); INSERT INTO spans VALUES ('1 day', 'x', 1);"
      "CREATE INDEX ON spans (iv); CREATE TABLE only_spans (iv interval, raw bytea); INSERT INTO only_spans VALUES ('1 "
      "day', 'x'); CREATE TABLE tokens (id uuid PRIMARY KEY, a int); INSERT INTO tokens VALUES (gen_random_uuid(), 1);"
      "CREATE TABLE padded AS SELECT id, coalesce(c, 'ab'::char(5)) AS c FROM heap1");  // to no declared length
  // A table has to be placed on a shard before the engine can read it. The 1 is the number by
  // which cluster.shard(1) finds the same shard in later tests.
  for (const char* table : {"spans", "only_spans", "tokens", "padded"}) judge().cluster.place(table, {1});
  // A count needs no particular column, but a scan has to read something. "spans" can still offer
  // its integer to a sequential scan, while its only index has nothing but the interval.
  // "only_spans" has no readable column at all, so not even its rows can be counted by a scan of
  // the engine.
  check({
      {"SELECT iv FROM spans", "", "!motion"},
      {"SELECT iv FROM spans", sql_only, "!sql"},
      {"SELECT a FROM spans WHERE timestamp '2000-01-01 00:00:00' + iv > timestamp '2000-01-01 00:00:00'", "",
       "!motion"},
      {"SELECT count(*) FROM spans", no_sql + "enable_custom_indexscan=off", "seq"},
      {"SELECT count(*) FROM spans", no_sql + "enable_custom_seqscan=off", "!index"},
      {"SELECT count(*) FROM only_spans", no_sql, "!seq"},
      {"SELECT sum(a) FROM tokens", no_sql, "motion(index)"},
      {"SELECT count(*) FROM tokens", no_sql, "!index"},
      {"SELECT id FROM padded WHERE c = 'a'", "", "!motion"},
  });
}

// Where a join runs depends on where its tables are. heap1 with itself, or heap2 with common, is
// joined below a single motion. heap1 and heap2 are joined above a motion each, unless sending the
// small one to the large one is cheaper.
TEST(Plans, HashJoins) {
  // With 3000000 rows against 30 the small side goes through a motion of its own into the join at
  // the large table, hence "motion(hash(seq,motion(". The condition "$1 = 5" reads no table, so
  // the host tests it once in a Result node above the join.
  check({
      {"SELECT x.id, y.t FROM heap1 x JOIN heap1 y ON x.a = y.b", hashes + "heap1=100", "motion(hash(seq,seq))",
       "Parallelism: 8"},
      {"SELECT x.id, y.t FROM heap2 x JOIN common y ON x.t = y.t AND x.r = y.f", hashes, "motion(hash(seq,seq))"},
      {"SELECT x.id, y.t FROM heap1 x JOIN heap2 y ON x.s = y.s AND x.m < y.m", hashes,
       "hash(motion(seq),motion(seq))"},
      {"SELECT x.id, y.id FROM heap1 x JOIN heap2 y ON x.a = y.a + $1", sql_only, "hash(sql,sql)"},
      {"SELECT x.id FROM heap1 x JOIN heap2 y ON x.id = y.id", hashes + "heap1=3000000 heap2=30",
       "motion(hash(seq,motion("},
      // As many lookups as the table has rows are dearer than reading it.
      {"SELECT y.t FROM heap1 x JOIN keyed1 y ON y.id = x.a", "heap1=100000 keyed1=100000", "hash(seq,index)"},
      {"SELECT count(*) FROM heap1 x JOIN heap1 y ON x.a = y.a", hashes + "work_mem=64 heap1=200000",
       "agg(hash(seq,seq"},
      {"SELECT x.id, y.id FROM heap1 x LEFT JOIN heap2 y ON x.a = y.a AND x.s = 1", hashes, "hash("},
      {"SELECT x.id, y.id FROM heap1 x LEFT JOIN heap2 y ON x.a = y.a WHERE x.s = 1 OR y.s = $1", hashes, "hash("},
      {"SELECT x.id, y.id FROM heap1 x LEFT JOIN heap2 y ON x.a = y.a WHERE y.a IS NULL AND coalesce(y.s, x.s) = 1",
       hashes, "hash("},
      {"SELECT id FROM heap1 x WHERE EXISTS (SELECT 1 FROM heap2 y WHERE x.a = y.a AND x.b < y.b)", hashes, "hash("},
      {"SELECT id FROM heap1 x WHERE NOT EXISTS (SELECT 1 FROM heap1 y WHERE x.a = y.s)", hashes, "motion(hash("},
      {"SELECT x.id FROM heap1 x JOIN heap1 y ON coalesce(x.a, 0) = y.a", hashes, "!hash"},
      {"SELECT x.id FROM heap1 x JOIN heap1 y ON x.a = y.a WHERE $1 = 5", "", "Result("},
      {"SELECT x.id, y.id FROM keyed1 x JOIN keyed1 y ON x.t = y.t AND x.id < y.id", "", "motion("},
  });
}

TEST(Plans, NestedLoops) {
  // An outer side of 100000 rows against an inner one of 3000000. One lookup per outer row touches
  // about a thirtieth of the inner table, which makes lookups cheaper than reading it whole.
  const std::string large = loops + "heap1=100000 keyed1=3000000 ";
  // "loop(seq,index)" means that the inner side is looked up with values of the outer row,
  // "loop(seq,seq)" that it is read without a key. The host turns a LEFT JOIN whose key must be
  // NULL afterwards into an anti join, so these cases cover the same ground as NOT EXISTS.
  check({
      {"SELECT x.id, y.id FROM heap1 x JOIN heap1 y ON x.a < y.s", loops, "motion(loop(seq,seq))", "Parallelism: 1"},
      {"SELECT x.id, y.id FROM heap1 x JOIN heap2 y ON x.a < y.s", loops, "loop(motion(seq),motion("},
      {"SELECT count(*) FROM heap1 x, heap1 y", loops, "agg(loop(seq,seq))"},
      {"SELECT x.id, y.t FROM heap1 x JOIN keyed1 y ON y.id = x.a", loops + "heap1=30", "motion(loop(seq,index))"},
      {"SELECT x.id, y.t FROM heap1 x JOIN keyed1 y ON y.id = x.a AND y.s < x.s", large, "loop(seq,index)",
       "Parallelism: 5"},
      // Only one equality of a column becomes a key. The other must be checked all the same.
      {"SELECT x.id, y.t FROM heap1 x JOIN keyed1 y ON x.a = y.id AND y.id = x.s", large, "loop(seq,index)"},
      {"SELECT x.id, y.t FROM heap1 x LEFT JOIN keyed1 y ON y.id = x.a WHERE x.s = $1 OR y.s = 1", large,
       "loop(seq,index)"},
      {"SELECT id FROM heap1 x WHERE EXISTS (SELECT 1 FROM keyed1 y WHERE y.id = x.a)", large, "loop(seq,index)"},
      {"SELECT x.id, y.t FROM heap1 x LEFT JOIN keyed1 y ON y.id = x.a WHERE y.id IS NULL", large, "loop(seq,index)"},
      {"SELECT x.id, y.t FROM heap1 x LEFT JOIN heap1 y ON y.id < x.a WHERE y.id IS NULL", loops, "loop(seq,seq)"},
      {"SELECT x.id, y.t FROM heap2 x JOIN keyed1 y ON y.id = x.a", loops + "heap2=1 keyed1=3000000",
       "loop(motion(seq),motion(index))"},
      // Each of the others can bound the lookup, alone and together with any of them.
      {"SELECT count(*) FROM heap1 v, heap1 w, heap1 x, heap1 y, heap1 z, keyed1 k WHERE k.a > v.a AND k.a > w.a AND "
       "k.a > x.a AND k.a > y.a AND k.a > z.a AND v.id < 3 AND w.id < 3 AND x.id < 3 AND y.id < 3 AND z.id < 3",
       loops + "heap1=30 keyed1=3000000", "loop(seq,index)"},
      // The join clause that would move down with the key is none that the engine has.
      {"SELECT x.id FROM heap1 x JOIN keyed1 y ON y.id = x.a AND length(y.t) = x.s", large, "!loop"},
      // Likewise one that would move down into a join which needs the outer row.
      {"SELECT o.id, y.id FROM own o, LATERAL (SELECT a FROM heap1 WHERE s = o.s LIMIT 99) x, heap1 y "
       "WHERE y.a = x.a AND length(y.t) + x.a > o.s",
       "heap1=3000000", "!loop"},
      {"SELECT x.id, y.c FROM heap1 x, LATERAL (SELECT count(*) + x.s AS c FROM keyed1 WHERE a = x.a) y", "", "loop("},
      {"SELECT x.a, y.id FROM heap1 x JOIN keyed1 y ON y.id = x.s ORDER BY x.a", loops + "heap1=30", "loop("},
  });
}

TEST(Plans, AppendsAndPruning) {
  // Few outer rows and large partitioned tables, so that a lookup in each partition is cheaper
  // than reading the partitions.
  const std::string inner = loops + "heap1=30 heap2=30 ranged=3000000 listed=3000000 hashed=3000000 nested=3000000 ";
  // One lookup in each of three partitions for every outer row. The same shape is expected with
  // pruning switched off, because pruning decides which partitions are read at run time and not
  // which ones are in the plan.
  const std::string lookups = "loop(seq,append(index,index,index))";
  // A partitioned table is read by one motion for each partition below an append, and a partition
  // that is itself partitioned gives an append within an append. The last case takes hash and
  // merge joins from the host, too, so that its own nested loop with a Memoize runs on top of the
  // engine's append.
  check({
      {"SELECT id, t FROM ranged", no_sql, "append(motion(seq),motion(seq),motion(seq),motion(seq))"},
      {"SELECT id + 1, t FROM ranged LIMIT 100", no_sql, "limit(project(append(motion("},
      {"SELECT id, t FROM ranged UNION SELECT id, t FROM heap1", no_sql, "unique(append(subquery(append("},
      {"SELECT id, t FROM listed WHERE t <> $3", no_sql, "append("},
      {"SELECT id FROM nested WHERE $1 = 2", no_sql, "!append"},
      {"SELECT count(*) FROM nested", no_sql + "nested=1000000", "agg(append(append("},
      {"SELECT id FROM ranged WHERE a = (SELECT count(*) FROM own)", no_sql, "append("},
      {"SELECT id FROM ranged WHERE a = $4 ORDER BY id", no_sql, "sort(append"},
      {"SELECT x.id, y.id FROM heap1 x JOIN listed y ON y.t = x.t", inner, lookups},
      {"SELECT x.id, y.id FROM heap1 x LEFT JOIN listed y ON y.t = x.t", inner, lookups},
      {"SELECT id FROM heap1 x WHERE EXISTS (SELECT 1 FROM listed y WHERE y.t >= x.t)", inner, "loop(seq,append("},
      {"SELECT id FROM heap2 x WHERE NOT EXISTS (SELECT 1 FROM hashed y WHERE y.b = x.a)", inner, lookups},
      {"SELECT x.id, y.id FROM heap2 x JOIN hashed y ON y.b = x.b", inner, lookups},
      {"SELECT x.id, y.id FROM heap2 x JOIN hashed y ON y.b = x.b", inner + "enable_partition_prune=off", lookups},
      {"SELECT x.id, y.id FROM heap2 x JOIN hashed y ON y.b = x.b", inner + "enable_partitionwise_join=on",
       "!" + lookups},
      {"SELECT x.id, y.id FROM heap1 x JOIN nested y ON y.id = x.a AND y.s = x.s", inner,
       "loop(seq,append(append(index"},
      {"SELECT x.id, y.id FROM heap1 x JOIN nested y ON y.id = x.a AND y.s <> x.s", inner,
       "loop(seq,append(append(index"},
      // Steps that are united and intersected.
      {"SELECT x.id, y.id FROM heap1 x JOIN listed y ON y.t = x.t WHERE y.t = '' OR y.t > 'a'", inner,
       "loop(seq,append(index,index))"},
      // One partition is too small to have a lookup of its own.
      {"SELECT x.id, y.id FROM keyed1 x JOIN listed y ON y.t = x.t WHERE y.t > ''",
       inner + "keyed1=30 listed_a=1 enable_custom_seqscan=off", "append(index,index,index)"},
      {"SELECT x.id, y.id FROM heap1 x JOIN ranged y ON y.a = x.s",
       inner + "random_page_cost=0 enable_hashjoin=off enable_mergejoin=off",
       "Nested(motion(seq),Memoize(append(motion(index)"},
  });
}

/// Below a motion it is the executor that connects: it reads each table at its first use.
TEST(Plans, MorePartitionsThanANodeTakesConnections) {
  std::string partitions;
  // Each partition takes exactly one value, so the insert of 0 to 364 leaves one row in each. A
  // join of the table with itself has to read 730 partitions.
  for (int day = 0; day < 365; day++) {
    const std::string number = std::to_string(day);
    partitions += "CREATE TABLE daily_" + number + " PARTITION OF daily FOR VALUES IN (" + number + ");";
  }
  judge().cluster.session.run("CREATE TABLE daily (day int, v int) PARTITION BY LIST (day);" + partitions +
                              "INSERT INTO daily SELECT day, day FROM generate_series(0, 364) day");
  judge().cluster.place("daily", {1});

  // The start of the self-joins. The columns day and v hold the same number in each row, so v can
  // be joined and filtered without naming the partition key, and no partition drops out.
  const std::string with_itself = "SELECT x.day, y.day FROM daily x JOIN daily y ON ";
  // Runs all cases twice, with scans that connect from the host and with scans below motions. The
  // second value is the start of an append's list of scans as each kind shows it.
  for (auto [scans, some] : {std::pair(sql_only, "sql,sql,"), {no_sql, "seq,seq,"}})
    check({
        {"SELECT day, v FROM daily", scans, ""},
        {"SELECT day, v FROM daily ORDER BY v", scans, "sort(append("},
        {with_itself + "x.v = y.v", scans + "enable_custom_nestloop=off", "hash("},
        {with_itself + "x.v > y.v WHERE x.v < 2 AND y.v < 2", scans, some},
        {"SELECT count(*) FROM (SELECT v FROM daily ORDER BY v LIMIT 5) x", scans, "limit("},
        {"SELECT o.id, x.v FROM own o, LATERAL (SELECT v FROM daily WHERE v = o.id LIMIT 1) x WHERE o.id < 2", scans,
         some},
    });
  // With one row taken, only those are read that run ahead of it.
  judge().configure("steering.own_node_cost=1000000 channel_size=1 " + sql_only);
  // Only a query that has been run can show which scans did not start. ANALYZE is needed for that,
  // while check looks at the plan and the rows.
  std::string plan = judge().explain("SELECT v FROM daily LIMIT 1", "ANALYZE");
  EXPECT_NE(shape_of(plan).find("append("), std::string::npos) << plan;
  EXPECT_NE(plan.find("never executed"), plan.npos) << plan;

  // Many small batches are kept, too, where the server repeats the append for each row of another.
  judge().configure(repeats);
  // OFFSET 0 keeps the host from merging the subquery into the join. With materializing, hash
  // joins and merge joins switched off, its nested loop has to ask the append again for each row
  // of "own".
  plan = judge().explain("SELECT o.id, x.day FROM own o LEFT JOIN (SELECT day FROM daily OFFSET 0) x ON x.day > o.a",
                         "ANALYZE");
  // The last partition was read once and gave its one row, although the append above was repeated.
  // A second loop here would mean that the rows had not been kept.
  EXPECT_EQ(counted(plan, "on daily_364"), "1x1") << plan;
}

TEST(Plans, KeysThatTheEngineCantTellApartPruneNothing) {
  // Each table has two partitions whose bounds or values involve NaN or infinity. In PostgreSQL
  // NaN equals itself and sorts above all other numbers, infinity included, and an engine that
  // sees this differently would choose the wrong partition.
  for (auto [table, strategy, first, second] : std::vector<std::array<std::string, 4>>{
           {"to_nan", "RANGE", "FOR VALUES FROM (MINVALUE) TO (0)", "FOR VALUES FROM (0) TO ('NaN')"},
           {"to_inf", "RANGE", "FOR VALUES FROM (MINVALUE) TO (0)", "FOR VALUES FROM (0) TO ('Infinity')"},
           {"of_nan", "LIST", "FOR VALUES IN ('NaN')", "DEFAULT"}}) {
    const std::string partition = "CREATE TABLE " + table + "_";
    // Creates the table and its partitions, named with _0 and _1 behind its own name. Of the rows,
    // -1 falls into _0 and 5 into _1 for the two ranges; in the list table both go to the default
    // partition, and the one for NaN stays empty.
    judge().cluster.session.run("CREATE TABLE " + table + " (f float8) PARTITION BY " + strategy + " (f);" + partition +
                                "0 PARTITION OF " + table + " " + first + ";" + partition + "1 PARTITION OF " + table +
                                " " + second + "; INSERT INTO " + table + " VALUES (-1), (5)");
    judge().cluster.place(table, {1});
  }
  // The host spreads these dates with its own hash function. A node that prunes has to reproduce
  // that exactly, or it would skip the partition that holds the row.
  judge().cluster.session.run(
      "CREATE TABLE by_day (d date) PARTITION BY HASH (d);"
      "CREATE TABLE by_day_0 PARTITION OF by_day FOR VALUES WITH (MODULUS 2, REMAINDER 0);"
      "CREATE TABLE by_day_1 PARTITION OF by_day FOR VALUES WITH (MODULUS 2, REMAINDER 1);"
      "INSERT INTO by_day SELECT date '2000-01-01' + n FROM generate_series(0, 9) n");
  judge().cluster.place("by_day", {1});
  // "own" has five rows, so the value is 5, but the planner can't know that. It lies in the second
  // partition of each table; the first must be in the append all the same.
  const std::string five = " WHERE f = (SELECT count(*)::float8 FROM own) ORDER BY f + 1";
  check({
      {"SELECT f FROM to_nan" + five, sql_only, "sql,sql)"},
      {"SELECT f FROM of_nan" + five, sql_only, "sql,sql)"},
      {"SELECT f FROM to_inf" + five, no_sql, "append(seq,seq)"},
      {"SELECT d FROM by_day WHERE d = (SELECT date '2000-01-03') ORDER BY d + 1", no_sql, "append(seq,seq)"},
  });
}

// The catalogs have to be changed in this order: '"any"'::regproc finds the function by name and
// gives its current number, so after an update of pg_proc it would no longer find the old one in
// pg_aggregate. The name is quoted because ANY is a reserved word. The query on it takes only rows
// with a = 1, so whichever row the aggregate picks, the answer is 1.
TEST(Plans, Aggregates) {
  // One that the sharded server has of its own.
  judge().cluster.session.run(
      "CREATE AGGREGATE \"any\"(int) (SFUNC = int4larger, STYPE = int); SET allow_system_table_mods = on;"
      "UPDATE pg_aggregate SET aggfnoid = 9000 WHERE aggfnoid = '\"any\"'::regproc;"
      "UPDATE pg_proc SET oid = 9000 WHERE proname = 'any'");
  // With a million rows expected, it pays to aggregate at the storage node before rows are sent.
  // The case with heap1=30 shows the opposite: a single phase above the motion.
  const std::string large = no_sql + "heap1=1000000 ranged=1000000 listed=1000000 ";
  // "agg(agg(" are two phases, a partial one and one that unites its results. Over a partitioned
  // table the partial phase runs below the motion of each partition. At the end are cases that
  // must stay with the host, such as a million groups where work_mem is only 64 kB and has to be
  // respected.
  check({
      {"SELECT s, count(*), sum(f), avg(a), sum(m) FROM heap1 GROUP BY s", large, "motion(agg(agg(seq)))"},
      {"SELECT s, count(*), avg(b % 9), avg(m), avg(r) FROM heap1 GROUP BY s", sql_only + "heap1=1000000",
       "agg(agg(sql))"},
      {"SELECT s, count(*), sum(b) FROM heap1 GROUP BY s", no_sql + "heap1=30", "agg(motion(seq))"},
      {"SELECT id, m, t, c, d, ts, r, count(*) FROM heap1 GROUP BY id, m, t, c, d, ts, r", large, "agg("},
      {"SELECT m, count(*) FROM heap1 GROUP BY m, s", large, "agg(agg(seq))"},
      {"SELECT count(*), sum(a), count(DISTINCT a) FROM nothing", no_sql + "nothing=1000000", "motion(agg(agg(seq)))"},
      {"SELECT \"any\"(a) FROM heap1 WHERE a = 1", large, "agg(agg(seq))"},
      {"SELECT count(*) FROM keyed1", no_sql + "keyed1=1000000", "agg(index)"},
      {"SELECT sum(a * $1), a % 2 + 1 FROM heap1 GROUP BY a % 2", large, "agg(seq)"},
      {"SELECT count(DISTINCT a) + 1, sum(DISTINCT a), count(*) FROM heap1 HAVING count(DISTINCT a) > 1", large,
       "agg(agg("},
      {"SELECT s, count(DISTINCT id) FROM heap1 GROUP BY s", large, "motion(agg(seq))"},
      {"SELECT s, count(DISTINCT a), sum(DISTINCT s) FROM ranged GROUP BY s", large, "agg(append(motion(agg(seq)),"},
      {"SELECT a FROM heap1 GROUP BY a HAVING a > 5 OR count(*) > (SELECT count(*) - 3 FROM own)", large, "agg(agg("},
      {"SELECT sum(a), b FROM listed GROUP BY b", large, "agg(project(append("},
      {"SELECT sum(a), s FROM ranged GROUP BY s", large, "agg(append(motion(agg(seq)),motion(agg(seq)),"},
      {"SELECT sum(a), s FROM ranged GROUP BY s", large + "enable_custom_seqscan=off", "!agg"},
      {"SELECT sum(a) FROM listed", large + "enable_custom_append=off", "append(agg(seq),agg(seq)"},
      {"SELECT id, count(*) FROM heap1 GROUP BY id", large + "aggregate_ignore_work_mem=off work_mem=64", "!agg"},
      {"SELECT 1 FROM heap1 GROUP BY 1", "", "!agg"},
      {"SELECT count(t), min(a) FROM heap1", "", "!agg"},
      {"SELECT count(*) FROM heap1 WHERE $1 = 5", "", "!agg"},
  });
}

// A LIMIT needs an order without ties, or host and engine could rightly return different rows.
// Most sorts here therefore end in id.
TEST(Plans, OrdersAndLimits) {
  // Sorts and limits move below the motion where one shard holds the table, and stay above the
  // append where partitions are united. A limit that is only computed at run time is taken, too.
  // With a condition like "$1 = 5" the host puts a Result in between and keeps its own Limit above
  // it.
  check({
      {"SELECT t, id FROM heap1 ORDER BY t DESC NULLS LAST, id", no_sql, "motion(sort(seq))"},
      {"SELECT m, id FROM ranged ORDER BY m, id", no_sql, "sort(append(motion("},
      {"SELECT id FROM heap1 ORDER BY a + s + $1 DESC, id", no_sql, "motion(sort(seq))"},
      {"SELECT id, a + 1 FROM heap1 ORDER BY a + 1, id LIMIT 5", sql_only, "limit(sort(project(sql)))"},
      {"SELECT id, $2 FROM heap1 ORDER BY id LIMIT $2 OFFSET $2", no_sql, "limit(motion(sort(seq)))"},
      {"SELECT id FROM heap1 ORDER BY id LIMIT (SELECT count(*) FROM own)", no_sql, "limit("},
      {"SELECT id FROM heap1 ORDER BY id LIMIT 0", no_sql, "limit(sort("},
      {"SELECT id FROM ranged ORDER BY id OFFSET 20", no_sql + "work_mem=64", "limit(sort(append("},
      {"SELECT a + 1, t FROM keyed1 WHERE id > 3 ORDER BY id LIMIT 4", no_sql, "motion(limit(index))"},
      {"SELECT count(*), s FROM heap1 GROUP BY s ORDER BY count(*) DESC, s LIMIT 3", no_sql + "heap1=1000000",
       "limit(sort(agg("},
      {"SELECT count(*) FROM (SELECT id FROM heap1 ORDER BY id LIMIT 7) x", sql_only, "agg(subquery(limit("},
      {"SELECT count(*) FROM (SELECT id FROM heap1 ORDER BY a) x", sql_only, "agg(subquery(sort("},
      // Paths that the host passes on as they are, and frees when they lose: to its own sort, and to the engine's.
      {"SELECT a, t FROM keyed1 ORDER BY a", "steering.own_node_cost=0 random_page_cost=1000", "sort("},
      {"SELECT a, t FROM keyed1 ORDER BY a", "", "sort("},
      {"SELECT a + s + id FROM heap1 LIMIT ALL OFFSET 0", no_sql, "motion(limit(seq))"},
      {"SELECT FROM heap1 LIMIT 3", "", "!limit"},
      {"SELECT a = 1, id FROM heap1 ORDER BY 1, 2", "", "!sort"},
      {"SELECT a + 1 FROM heap1 WHERE $1 = 5 ORDER BY 1 LIMIT 1", "", "!sort"},
      {"SELECT a FROM keyed1 WHERE $1 = 5 ORDER BY a LIMIT 3", "", "Limit(Result(motion(index)))"},
  });
}

/// The host computes columns that are dear or volatile after the sort, or in its stead where the rows are in order.
TEST(Plans, LateColumns) {
  // random() is volatile, but it is always below 1. "random() < 2" is therefore true for each row,
  // and the results can be compared although the host may not move or drop the call.
  check({
      {"SELECT id, (SELECT count(*) FROM heap2 y WHERE y.a = x.a) FROM keyed1 x ORDER BY id LIMIT 3", no_sql,
       "Limit(motion(index"},
      {"SELECT id, random() < 2 FROM keyed1 ORDER BY id", no_sql, "motion(index)"},
      {"SELECT x.id, length(y.t), random() < 2 FROM heap1 x JOIN heap2 y ON y.a = x.a WHERE x.id = 3 ORDER BY x.id",
       hashes, "motion(hash("},
      {"SELECT s, random() < count(*) + 1 FROM heap1 WHERE s = 1 GROUP BY s ORDER BY s", no_sql + "heap1=1000000",
       "motion(agg("},
  });
}

TEST(Plans, NoIndexIsReadBackwards) {
  // Five rows, with a from 1 to 5 and b the same except for a NULL in the third. The queries below
  // have to give 5 and 4 for a, and NULL and 1 for b.
  judge().cluster.session.run(
      "CREATE TABLE backwards (a int, b int); CREATE INDEX ON backwards (a DESC);"
      "CREATE INDEX ON backwards (b NULLS FIRST);"
      "INSERT INTO backwards SELECT n, nullif(n, 3) FROM generate_series(1, 5) n");
  judge().cluster.place("backwards", {1});
  // Index reads cost nothing and the engine's sort is off. If an index could deliver the order, it
  // would be taken; the host's "Sort" above a motion proves that it wasn't.
  const std::string by_index = no_sql + "random_page_cost=0 enable_custom_sort=off";
  // The index on a is usable all the same as long as only its bound is needed and not its order,
  // as the last case shows.
  check({
      {"SELECT a FROM backwards ORDER BY a DESC LIMIT 2", by_index, "Sort(motion("},
      {"SELECT b FROM backwards ORDER BY b NULLS FIRST LIMIT 2", by_index, "Sort(motion("},
      {"SELECT b FROM backwards WHERE a > 3", by_index, "motion(index)", "using backwards_a_idx"},
  });
}

/// Storage nodes have only the keys of an index, for all rows, and none for expressions.
TEST(Plans, IndexesOfMoreAndLessThanColumns) {
  // The rows have b from 1 to 9 and a as b modulo 3. For a = 2 these are b = 2, 5 and 8, and the
  // partial index of the host covers only 5 and 8.
  judge().cluster.session.run(
      "CREATE TABLE indexed (a int, b int, t text); CREATE INDEX ON indexed (b) INCLUDE (t);"
      "CREATE INDEX ON indexed (a) WHERE b > 3; CREATE INDEX ON indexed ((a + b));"
      "INSERT INTO indexed SELECT n % 3, n, n FROM generate_series(1, 9) n");
  judge().cluster.place("indexed", {1});
  const std::string by_index = no_sql + "random_page_cost=0 enable_custom_seqscan=off";
  // The included column t isn't in the node's index, so the first case has to be an "Index scan"
  // and not an "Indexonly scan". The partial index may serve only a query that repeats its
  // condition b > 3. The sum a + b has no index at the node at all.
  check({
      {"SELECT t FROM indexed WHERE b = 3", by_index, "motion(index)", "Index scan using indexed_b_t_idx"},
      {"SELECT b FROM indexed WHERE a = 2 AND b > 3", by_index, "motion(index)", "using indexed_a_idx"},
      {"SELECT b FROM indexed WHERE a = 2", by_index, "!index"},
      {"SELECT b FROM indexed WHERE a + b = 5", by_index, "!index"},
  });
}

TEST(Plans, UnionsAndSubqueries) {
  // LIMIT 5000 and LIMIT 100 cut nothing from 24 rows. They are there to keep the host from
  // dissolving the subqueries, so that the result stays the same whichever rows come first. A
  // union of an integer and a numeric column must not become the engine's "unique".
  check({
      {"SELECT count(*) FROM (SELECT a, t FROM heap1 UNION SELECT s, t FROM listed) x", "heap1=1000000 listed=1000000",
       "motion(agg(agg(subquery(unique(append(subquery(seq"},
      {"SELECT a FROM heap1 UNION SELECT a + $1 FROM heap2 UNION SELECT s FROM keyed1", "", "unique(append("},
      {"SELECT a FROM heap1 UNION (SELECT a FROM heap2 UNION ALL SELECT id FROM heap2)", "", "!append(append"},
      {"SELECT a FROM heap1 UNION ALL (SELECT a FROM heap2 UNION SELECT id FROM heap2)", "",
       "append(subquery(motion(seq)),unique("},
      {"(SELECT a FROM heap1 UNION SELECT s FROM heap1) UNION ALL SELECT m FROM heap1", "", "!unique"},
      {"SELECT a + 1 FROM heap1 WHERE $1 = 5 UNION SELECT a FROM heap1", "", "!unique"},
      {"SELECT a FROM heap1 WHERE id < (SELECT count(*) FROM own) UNION SELECT s FROM heap1", "", "!unique"},
      // No memory has room for as many rows as are expected here.
      {"SELECT x.id FROM heap1 x JOIN heap1 y ON x.s = y.s UNION SELECT a FROM heap2", "heap1=100000000", "unique("},
      {"SELECT FROM heap1 UNION SELECT FROM heap2", "", "!unique"},
      {"SELECT count(*) FROM (SELECT a FROM heap1 GROUP BY a) x", "", "agg(subquery(motion(agg("},
      {"SELECT count(*) FROM (SELECT a FROM heap1 UNION SELECT a FROM heap2) x", "", "agg(subquery(unique("},
      {"SELECT t, n FROM (SELECT count(*) AS n, t FROM heap1 GROUP BY t LIMIT 5000) x WHERE n > $1", "heap1=1000000",
       "motion(subquery(limit(agg("},
      {"SELECT sum(n), s FROM (SELECT a AS n, s FROM heap1 LIMIT 100) x GROUP BY s", "", "agg(subquery(limit("},
  });
}

TEST(Plans, PaddingCountsForNothingAndComesBack) {
  // In PostgreSQL trailing blanks of a character(n) value don't count in comparisons, but the
  // value is returned padded to its declared length. A union keeps that length only if both sides
  // declare the same one, so 'ab' as bpchar(3) is accepted and as bpchar(5) not.
  check({
      {"SELECT c FROM heap1 UNION SELECT 'ab'::bpchar(3) FROM heap1", "", "unique("},
      {"SELECT y.id FROM heap1 y JOIN (SELECT 'a'::bpchar(3) AS c FROM heap1 LIMIT 1) x ON x.c = y.c", "", "hash("},
      // These have no declared length.
      {"SELECT c FROM heap1 UNION SELECT 'ab'::bpchar(5) FROM heap1", "", "!unique"},
      {"SELECT coalesce(c, 'a'), count(*) FROM heap1 GROUP BY 1", "", "!agg"},
  });
}

/// More than one block of every type, through each kind of scan.
TEST(Plans, LargeTablesOfEveryType) {
  // Each column is NULL at the multiples of another prime, so that NULLs fall on different rows:
  // row 77 has them in s and b only. The series is int8 because n * 1000000007 would exceed an int
  // already at n = 3. Dates and timestamps run from before 2000 to after it, b takes both signs,
  // and the ä makes a text longer in bytes than in characters.
  judge().cluster.session.run(R"sql(
    CREATE TABLE large (id int PRIMARY KEY, s int2, b int8, r float4, f float8, m numeric(20,4), t varchar(20), d date,
                        tm time, ts timestamp, tz timestamptz, k bool);
    INSERT INTO large SELECT n,
      CASE WHEN n % 7 > 0 THEN n % 100 - 50 END, CASE WHEN n % 11 > 0 THEN n * 1000000007 * (n % 2 * 2 - 1) END,
      CASE WHEN n % 13 > 0 THEN n / 2.0 END, CASE WHEN n % 5 > 0 THEN n / -64.0 END,
      CASE WHEN n % 3 > 0 THEN n * 1000001 / 10000.0 END, CASE WHEN n % 17 > 0 THEN 'näme ' || n END,
      CASE WHEN n % 19 > 0 THEN date '1999-12-30' + n::int END, CASE WHEN n % 23 > 0 THEN time '0:00' + n * interval '1 s' END,
      CASE WHEN n % 29 > 0 THEN timestamp '1999-12-31 23:59:59' + n * interval '1 min' END,
      CASE WHEN n % 31 > 0 THEN timestamptz '1999-12-31 23:59:59+00' + n * interval '1 min' END,
      CASE WHEN n % 37 > 0 THEN n % 2 = 0 END
    FROM generate_series(1::int8, 9000) n
  )sql");
  judge().cluster.place("large", {1});
  // OFFSET 0 makes it a real subquery that the host can't merge into the query around it.
  const std::string subquery = " FROM (SELECT t, id, m FROM large OFFSET 0) x";
  // SELECT * through the primary key has to give every column, not only id. The bound 7750.5
  // leaves the rows up to 77, since m is 100.0001 times id: 7700.0077 for 77. Of these 25 have a
  // NULL, so 52 remain.
  check({
      {"SELECT * FROM large", sql_only, "sql"},
      {"SELECT * FROM large", no_sql, "motion(index)"},
      // Computed and filtered by the host, the engine and the storage node.
      {"SELECT *, id * 2, length(t) FROM large WHERE id < 5000 AND t > 'näme 4'", sql_only, "sql"},
      // Subqueries: with other columns, filtered, and filtered by the host.
      {"SELECT m, t" + subquery, sql_only, "subquery(project(sql))"},
      {"SELECT id" + subquery + " WHERE m < 7750.5", sql_only, "subquery(project(sql))"},
      {"SELECT id" + subquery + " WHERE m IS NULL", sql_only, "Subquery(sql)"},
  });
}

/// Repeated for all rows of a block, the text would take over 2 GiB.
TEST(Plans, ALongTextForTheNullsOfAColumn) {
  // The NULLs are at the multiples of 100, which makes 40 of 4096 rows. If the replacement of
  // 614400 bytes were written out for all rows, it would take 2516582400 bytes, more than the
  // 2147483648 of 2 GiB.
  Session& session = judge().cluster.session;
  session.run(
      "CREATE TABLE gaps (id int PRIMARY KEY, t varchar(9));"
      "INSERT INTO gaps SELECT n, CASE WHEN n % 100 > 0 THEN 'a' END FROM generate_series(1, 4096) n");
  judge().cluster.place("gaps", {1});
  judge().configure("steering.own_node_cost=1000000 " + no_sql);
  // Once as a parameter of the prepared statement and once as the result of a subquery. The second
  // form leaves the parameter unused but is still passed one, so that both can be executed alike.
  for (const std::string text : {"$1", "(SELECT repeat('b', 614400))"})
    for (const std::string& sql : {"SELECT count(*) FROM gaps WHERE coalesce(t, " + text + ") > 'a'",
                                   "SELECT count(*) FROM (SELECT coalesce(t, " + text +
                                       ") AS t FROM gaps OFFSET 0) x WHERE length(t) = 614400"}) {
      // The name "query" is used again in each round, so the earlier statement has to go first.
      session.run("DEALLOCATE ALL; PREPARE query(text) AS " + sql);
      // In both queries only the replaced NULLs count: 'a' isn't greater than 'a', and its length
      // is 1. A row too many or too few shows that a replacement went to the wrong place.
      EXPECT_EQ(session.value("EXECUTE query(repeat('b', 614400))"), "40") << sql;
    }
}

TEST(Plans, TimestampsWithAZone) {
  // Rows 1 and 4 are equal, for grouping and joining. Row 2 is one microsecond before the start of
  // 2000, from which PostgreSQL counts its timestamps, so its stored value is negative.
  judge().cluster.session.run(
      "CREATE TABLE zoned (id int, tz timestamptz); CREATE INDEX ON zoned (tz); INSERT INTO zoned VALUES "
      "(1, '2000-01-01 12:00+00'), (2, '1999-12-31 23:59:59.999999+00'), (3, NULL), (4, '2000-01-01 12:00+00'),"
      "(5, '2024-03-30 12:00+00')");  // a day later it is only eleven in Berlin
  judge().cluster.place("zoned", {1});
  // Row 5 is 13:00 in Berlin. One day later by the calendar it is 13:00 in summer time, which is
  // 11:00 UTC and before the bound of 11:30. Exactly 24 hours later it is 12:00 UTC and behind it.
  // Counted in the wrong zone, the row would be missing.
  const std::string in_berlin = no_sql + "timezone='Europe/Berlin' ", wake = " < timestamptz '2024-03-31 11:30+00'";
  check({
      {"SELECT tz, id FROM zoned ORDER BY tz DESC", sql_only, "sort(sql)"},
      {"SELECT tz + interval '1 hour', count(*) FROM zoned GROUP BY tz", no_sql, "agg("},
      {"SELECT id, tz FROM zoned WHERE tz < timestamptz '2000-01-01 12:00+00'", no_sql + "random_page_cost=0",
       "motion(index)", "using zoned_tz_idx"},
      {"SELECT x.id, y.id FROM zoned x JOIN zoned y ON x.tz = y.tz", hashes, "motion(hash("},
      // Only the host knows the session's time zone, in which days and months are counted.
      {"SELECT id FROM zoned WHERE tz + interval '1 day'" + wake, in_berlin, "!motion"},
      {"SELECT id FROM zoned WHERE tz - interval '-1 month'" + wake, in_berlin, "!motion"},
      {"SELECT id FROM zoned WHERE tz + (tz - timestamptz '2024-03-29 12:00+00')" + wake, in_berlin, "!motion"},
      {"SELECT id FROM zoned WHERE tz + interval '24:00'" + wake, in_berlin, "motion("},
  });
}

/// "first + term + term ...", each sum inside the next.
std::string deep_sum(std::string first, const std::string& term, int terms) {
  while (--terms > 0) first += " + " + term;
  // The number of terms includes the first: ("id", "s", 3) gives "id + s + s". With 1 or less the
  // first comes back alone.
  return first;
}

TEST(Plans, NothingIsShippedThatIsTooDeepToBeRead) {
  // Tables that look large make it worthwhile to compute at the storage node, so a plan without a
  // motion is due to the depth and not to the cost.
  const std::string large = no_sql + "heap1=1000000 keyed1=1000000 ";
  std::vector<Case> cases;
  for (int depth = 40; depth <= 80; depth++)
    cases.push_back({"SELECT count(*) FROM heap1 WHERE " + deep_sum("id", "s", depth) + " > 3", large, ""});
  // The other places of an expression: well within the limit, and on both sides of it.
  for (int depth : {40, 50, 52, 54, 56, 58, 60, 64}) {
    // The same depth with columns for most places, and with a parameter for OFFSET, which can't
    // contain columns.
    const std::string sum = deep_sum("x.id", "x.s", depth), zero = deep_sum("0", "($2 - 3)", depth);
    // One case for each place that can hold an expression: aggregates, HAVING, limits, sort keys,
    // and the keys and conditions of joins. At depth 40 the plan must have the shape given. At
    // greater depths it may go either way, but the query must still run and give the host's rows.
    for (auto [sql, settings, shape] : std::vector<std::array<std::string, 3>>{
             {"SELECT sum(" + sum + ") FROM heap1 x", large, "motion(agg("},
             {"SELECT s FROM heap1 x GROUP BY s HAVING sum(" + sum + ") > 3", large, "motion(agg("},
             {"SELECT id FROM keyed1 ORDER BY id LIMIT 9 OFFSET " + zero, large, "motion(limit("},
             {"SELECT " + sum + " FROM heap1 x, heap1 y ORDER BY 1", loops + "enable_custom_sort=off",
              "motion(loop(sort("},
             {"SELECT count(*) FROM heap1 x JOIN heap1 y ON y.b = " + sum, hashes, "motion(hash(seq"},
             {"SELECT count(*) FROM heap1 x JOIN heap1 y ON y.b < " + sum, loops, "agg(loop(seq"},
             {"SELECT x.id FROM heap1 x JOIN nested y ON y.id = " + sum, loops + "heap1=30 nested=3000000",
              "motion(loop(seq,append("}})
      cases.push_back({sql, settings, depth == 40 ? shape : ""});
  }
  // A chain of joins, because a tree of plan nodes gets deep just like an expression does. Each
  // table is joined to the one before it, up to t63.
  std::string joins = "SELECT count(*) FROM heap1 t0";
  for (int i = 1; i < 64; i++) {
    std::string table = "t" + std::to_string(i);
    joins += " JOIN heap1 " + table + " ON " + table + ".id = t" + std::to_string(i - 1) + ".id";
    // Halfway, with 31 tables, a condition of moderate depth is added. Neither the joins nor the
    // sum is too deep alone; here they come together.
    if (i == 30) cases.push_back({joins + " WHERE " + deep_sum("t0.id", "t0.s", 35) + " > 3", hashes, "motion(hash("});
  }
  cases.push_back({joins, hashes, "motion(hash("});
  check(cases);
}

/// Every thread that evaluates one needs room for it on its stack.
TEST(Plans, AThousandLevelsAreTheDeepestExpression) {
  // Wraps the value as often as asked, with the opening and closing text around it each time.
  auto nested = [](const std::string& opening, std::string value, const std::string& closing, int times) {
    while (times-- > 0) value = opening + value + closing;
    return "SELECT id FROM heap1 WHERE " + value;
  };
  // In the first pair 999 sums and the comparison make 1000 levels, and one sum more is too many.
  // In the second each round adds three, coalesce and two casts: 333 rounds and the comparison
  // make 1000 again. In the third each round adds two and there is no comparison, so 500 rounds
  // are the limit.
  check({
      {nested("", "id", " + s", 999) + " > 3", sql_only, "sql"},
      {nested("", "id", " + s", 1000) + " > 3", sql_only, "!sql"},
      {nested("coalesce(", "a", "::int8::int4, s)", 333) + " > 3", sql_only, "sql"},
      {nested("coalesce(", "a", "::int8::int4, s)", 334) + " > 3", sql_only, "!sql"},
      {nested("coalesce(NOT ", "k", ", k)", 500), sql_only, "sql"},
      {nested("coalesce(NOT ", "k", ", k)", 501), sql_only, "!sql"},
  });
}

/// "SQLSTATE message", or "none".
std::string error_of(const std::string& statements) {
  try {
    judge().cluster.session.run(statements);
  } catch (const SqlError& error) {
    // Only errors of the server are turned into text. Any other exception leaves the function and
    // fails the test.
    return error.sqlstate + " " + error.what();
  }
  return "none";
}

TEST(Plans, ValuesThatComeTooLateForThePlannerAreClearErrors) {
  judge().configure("steering.own_node_cost=1000000 " + no_sql);
  // The texts are compared whole, so the blank at the end of a remote error counts. A negative
  // LIMIT that stands in the query is refused by the host with its own code, while one that
  // arrives as a parameter is refused where it is used.
  for (auto [sql, value, error] : std::vector<std::array<std::string, 3>>{
           {"SELECT id FROM heap1 WHERE id < $1 LIMIT -1", "1", "2201W LIMIT must not be negative"},  // the host's own
           {"SELECT id FROM heap1 LIMIT $1", "-1", "XX000 Internal error LIMIT must not be negative "},
           {"SELECT id FROM heap1 LIMIT $1 OFFSET $1", "-1", "XX000 Internal error OFFSET must not be negative "},
           {"SELECT id FROM heap1 WHERE f < $1", "'Infinity'",
            "XX000 Internal error a parameter that is NaN or infinite can't be sent to a remote executor "},
           {"SELECT id FROM heap1 WHERE m <> $1", "'NaN'",
            "XX000 Internal error a parameter that is NaN or infinite can't be sent to a remote executor "},
           // Only the join reads it, and that runs here.
           {"SELECT x.id FROM heap1 x JOIN heap2 y ON x.a = y.a AND x.f + y.f < $1", "'Infinity'", "none"}})
    EXPECT_EQ(error_of("DEALLOCATE ALL; PREPARE query AS " + sql + "; EXECUTE query(" + value + ")"), error) << sql;
}

TEST(Plans, RunAgainForEachRowOfTheServersOwnLoop) {
  // Puts the query beside "own", whose columns it can use as o.id, o.s and so on. With another
  // outer row these values change, and what was computed for the last one must not be reused.
  auto lateral = [](const std::string& query) { return "SELECT o.id, x.c FROM own o, LATERAL (" + query + ") x"; };
  std::vector<Case> cases;
  // Each query runs with both settings, below motions and with scans at the host, to cover both
  // ways of passing new parameters on.
  for (const std::string& settings : {std::string("net_motion_penalty=0 enable_custom_nestloop=off"), sql_only})
    for (auto [query, kind] : std::vector<std::pair<std::string, std::string>>{
             {"SELECT id AS c FROM ranged WHERE s >= o.s", "append"},
             {"SELECT c FROM keyed1 WHERE c = o.c OFFSET 0", ""},
             {"SELECT p.id + o.a AS c FROM heap1 p JOIN heap2 q ON p.a = q.a AND p.id + q.s > o.s", "hash"},
             {"SELECT sum(a + o.s) AS c FROM heap1 GROUP BY s HAVING count(*) > o.id", "agg"},
             {"SELECT id AS c FROM heap1 ORDER BY a % (o.id + 2), id LIMIT o.id", "sort("},
             {"SELECT a AS c FROM heap1 WHERE id > o.id UNION SELECT s + o.id FROM heap1", "unique"}})
      cases.push_back({lateral(query), settings, kind});
  cases.push_back({lateral("SELECT t AS c FROM keyed1 WHERE id = o.a LIMIT 9"), no_sql, "motion(limit(index))"});
  cases.push_back({lateral("SELECT q.t AS c FROM heap1 p JOIN keyed1 q ON q.id = p.a + o.s LIMIT 99"),
                   loops + "heap1=30", "loop(seq,index)"});
  check(cases);
}

/// Worked out by hand, for tables of 1000 pages.
TEST(Plans, Costs) {
  // The sizes go by partitions: listed gets 245760 rows, which is 81920 for each of its three.
  const std::string sizes = no_sql + "heap1=81920 keyed1=81920 listed=245760 ";
  // A lookup by primary key for each row of heap1. On one task it costs 329545.65, and on five
  // tasks a fifth of that, 65909.13.
  const std::string by_key = " FROM heap1 x JOIN keyed1 y ON y.id = x.a";
  // The figures fit together. A motion adds 340.00 to a scan of 452.68, and the append over listed
  // costs the same 792.68, since its partitions are read side by side. The limit skips a tenth of
  // the rows and takes a tenth, 77.00 each of the 770.05 between start and end: 22.63 + 77.00
  // gives 99.64, and another 77.00 gives 176.64, but for rounding.
  check({
      {"SELECT id FROM heap1", sizes, "seq", "on heap1  (cost=22.63..452.68 rows=81920"},
      {"SELECT id FROM heap1", sizes, "motion", "motion)  (cost=22.63..792.68"},
      {"SELECT id FROM heap1", sizes + "max_custom_indexscan_parallelism=2", "seq", "(cost=41.38..827.68"},
      {"SELECT t FROM keyed1 WHERE id = 1", sizes, "index", "on keyed1  (cost=4.01..4.01 rows=1 "},
      {"SELECT id FROM keyed1 WHERE t = $3 AND s > 0", sizes, "index", "on keyed1  (cost=62.78..62.78 rows=5 "},
      {"SELECT id FROM listed ORDER BY id", sizes, "append", "on listed  (cost=22.63..792.68 rows=245760"},
      {"SELECT x.id FROM heap1 x JOIN heap1 y ON x.id = y.id", sizes, "hash", "Join)  (cost=506.03..1049.74"},
      // It spills 40 inner and 120 outer pages; stops at the first of many matches; keeps the rows without one.
      {"SELECT x.b FROM heap1 x JOIN heap1 y ON x.id = y.id", sizes + "work_mem=64", "hash",
       "Join)  (cost=509.03..1073.74"},
      {"SELECT id FROM heap1 x WHERE EXISTS (SELECT 1 FROM heap1 y WHERE y.a = x.a)", sizes, "hash",
       "Join)  (cost=506.03..1027.73"},
      {"SELECT id FROM heap1 x WHERE NOT EXISTS (SELECT 1 FROM heap1 y WHERE y.id = x.id AND y.s = 1)", sizes, "hash",
       "Join)  (cost=564.91..1079.57"},
      // A loop row by row, in batches, in batches on five tasks, and where three quarters of the rows have no match.
      {"SELECT x.id FROM heap1 x, heap1 y", loops + "heap1=8192 steering.own_node_cost=1e9", "loop",
       "loop)  (cost=0.02..3517448.22"},
      {"SELECT y.t" + by_key, loops + sizes + "custom_nestloop_parallelism=1", "loop", "loop)  (cost=6.02..329545.65"},
      {"SELECT y.t" + by_key, loops + sizes, "loop", "loop)  (cost=1.20..65909.13"},
      {"SELECT a FROM heap1 x WHERE NOT EXISTS (SELECT 1 FROM keyed1 y WHERE y.id = x.a AND y.s = 1)", loops + sizes,
       "loop", "loop)  (cost=0.93..65783.24"},
      {"SELECT count(*) FROM heap1", sizes, "agg", "aggregate)  (cost=478.28..478.28"},
      // Many groups, partitioned among eight workers; and a partial phase for each of a table's four partitions.
      {"SELECT id, count(*) FROM heap1 GROUP BY id", no_sql + "heap1=163840", "agg(motion(seq))",
       "aggregate)  (cost=1587.76..1792.56"},
      {"SELECT count(*) FROM ranged", no_sql + "ranged=327680", "agg(append(motion(agg(",
       "aggregate)  (cost=602.29..602.30"},
      {"SELECT id FROM heap1 UNION SELECT a FROM heap1", sizes, "unique", "Unique)  (cost=1289.50..1289.50"},
      {"SELECT id FROM heap1 ORDER BY id", sizes, "sort", "sort)  (cost=2460.94..2522.47"},
      {"SELECT id FROM heap1 LIMIT 8192 OFFSET 8192", sizes, "limit", "limit)  (cost=99.64..176.64 rows=8192"},
  });
}

/// Has the server take the shards' nodes for others.
void replace_in_nodes(const std::string& pattern, const std::string& replacement) {
  Cluster& cluster = judge().cluster;
  std::string nodes = cluster.session.value("SHOW shards.nodes");
  // Only the first match is replaced, so a pattern must not fit an earlier entry. The pattern "$"
  // matches the end and so appends.
  nodes = std::regex_replace(nodes, std::regex(pattern), replacement, std::regex_constants::format_first_only);
  cluster.server.reload(cluster.session, "shards.nodes = '" + nodes + "'\n");
}

TEST(Plans, ATableOfEveryShardSharesTheSnapshotOfItsMotionsShard) {
  judge().configure("steering.own_node_cost=1000000 " + hashes);
  // The blanks around the port below make sure that only the whole number is replaced and not a
  // part of a longer one.
  const std::string port = std::to_string(judge().cluster.shard(1).executor.relay_port());
  replace_in_nodes(" " + port + " ", " 1 ");  // a scan that drew a shard of its own would soon ask there
  EXPECT_EQ(error_of("SELECT 1 / 0"), "22012 division by zero");  // closes the session's connections to the nodes
  // Ten runs, because a shard that is drawn at random could be the right one by chance.
  for (int run = 0; run < 10; run++)
    EXPECT_NO_THROW(judge().cluster.session.run("SELECT count(*) FROM heap2 x JOIN common y ON x.t = y.t"));
  // Puts the port back. The setting belongs to the server and would otherwise reach all later
  // tests.
  replace_in_nodes(" 1 ", " " + port + " ");
}

TEST(Plans, FailuresAreTheHosts) {
  Cluster& cluster = judge().cluster;
  const StorageNode& node = cluster.shard(1).node;
  // The host declares "wide" with narrow columns, and the node then gets wider ones. Its row has a
  // text of 15 characters for a varchar(4) and an amount of 123456 where numeric(4,2) ends at
  // 99.99, so the values fail only when the host takes them in.
  cluster.session.run("CREATE TABLE missing (id int); CREATE TABLE wide (word varchar(4), amount numeric(4,2))");
  for (const char* table : {"missing", "wide"}) cluster.place(table, {1});
  // The table goes at the node only. The host still knows it and plans a scan, which fails when
  // the node is asked.
  node.run(
      "DROP TABLE public.missing; ALTER TABLE public.wide MODIFY word TEXT, MODIFY amount DECIMAL(10,2);"
      "INSERT INTO public.wide VALUES ('too long for it', 123456.0)");
  // These two are not placed on a real shard. The number written to relrewrite sends their scans
  // to the entries 3 and 4, which are added to the list of nodes below.
  cluster.session.run(
      "CREATE TABLE unreachable (id int); UPDATE pg_class SET relrewrite = 3 WHERE relname = 'unreachable';"
      "CREATE TABLE forbidden (id int); UPDATE pg_class SET relrewrite = 4 WHERE relname = 'forbidden'");
  // Entry 3 leads to a port where nobody answers, entry 4 to a running node that refuses the
  // login. The errors 2002 and 1045 tell the two apart.
  replace_in_nodes("$", ", 3 127.0.0.1 1 engine -, 4 127.0.0.1 " + std::to_string(node.port()) + " engine -");
  judge().configure("steering.own_node_cost=1000000 " + sql_only);
  std::vector<std::string> memory;
  // The first round may fill caches that stay. From the second to the third the memory must not
  // grow any more.
  for (int round = 0; round < 3; round++) {
    for (auto [query, error] : std::vector<std::pair<std::string, std::string>>{
             {"SELECT id FROM missing", "XX000 Internal error ERROR 1146 "},
             {"SELECT id FROM unreachable", "XX000 Internal error ERROR 2002 "},
             {"SELECT id FROM forbidden", "XX000 Internal error ERROR 1045 "},
             {"SELECT amount FROM wide", "22003 numeric field overflow"},
             {"SELECT word FROM wide", "XX000 value too long for type character varying(4)"}}) {
      // Only the beginning is compared, because the rest of a remote message isn't fixed here.
      EXPECT_EQ(error_of(query).substr(0, error.size()), error);
      // After each failure the same session must still be able to run a remote scan to its end and
      // find all 24 rows.
      EXPECT_EQ(cluster.session.value("SELECT count(*) FROM heap1"), "24");
    }
    memory.push_back(
        cluster.session.value("SELECT used_bytes FROM pg_backend_memory_contexts WHERE name = 'TopMemoryContext'"));
  }
  EXPECT_EQ(memory[1], memory[2]);  // no record of a task is left
  // Cuts both added entries off again, from the 3 to the end of the list.
  replace_in_nodes(", 3.*", "");
}

TEST(Explain, ShowsWhatRemotePartsHaveCounted) {
  auto analyzed = [](const std::string& sql) { return judge().explain(sql, "ANALYZE"); };
  judge().configure("steering.own_node_cost=1000000 " + no_sql);
  // The ids of heap1 run from 0 to 23, so id >= 4 leaves 20 rows for the scan to count. Only three
  // cross the motion, because the sort and the limit run below it.
  std::string plan = analyzed("SELECT id FROM heap1 WHERE id >= 4 ORDER BY t LIMIT 3");
  EXPECT_EQ(counted(plan, "motion"), "3x1") << plan;
  EXPECT_EQ(counted(plan, "Seq scan"), "20x1") << plan;

  plan = analyzed("SELECT id FROM heap1 UNION SELECT id FROM heap2");
  EXPECT_EQ(counted(plan, "CustomSubqueryScan"), "24x1") << plan;

  // Of nodes that are run here, too.
  judge().configure("steering.own_node_cost=1000000 " + sql_only);
  // The host's subquery scan filters by itself: it counts the 10 rows with an id below 10, while
  // the remote scan below it has delivered all 24.
  plan = analyzed("SELECT id FROM (SELECT t, id FROM heap1 OFFSET 0) x WHERE id < 10");
  EXPECT_EQ(counted(plan, "CustomSubqueryScan"), "10x1") << plan;
  EXPECT_EQ(counted(plan, "CustomRemoteScan"), "24x1") << plan;

  // Where there are many groups, eight workers share them, behind eight that shuffle the rows.
  judge().configure("steering.own_node_cost=1000000 heap1=1000000 " + no_sql);
  plan = analyzed("SELECT id, count(*) FROM heap1 GROUP BY id ORDER BY id");
  EXPECT_TRUE(counted(plan, "aggregate").ends_with("x17")) << plan;

  // Of the four partitions, a value that is known only when the query runs leaves one.
  const std::string pruned = "SELECT id FROM ranged WHERE a = (SELECT count(*) - 3 FROM own) ORDER BY id";
  // "own" has five rows, so the value is 2, which belongs to ranged_middle.
  plan = analyzed(pruned);
  EXPECT_EQ(counted(plan, "on ranged_low"), "never executed") << plan;
  EXPECT_NE(counted(plan, "on ranged_middle"), "never executed") << plan;
  // Set directly in the session instead of through configure, so it has to be switched on again
  // below.
  judge().cluster.session.run("SET extension.enable_partition_prune = off");
  // Without pruning the partition is read and finds no row. "0x1" is therefore something else than
  // "never executed".
  EXPECT_EQ(counted(analyzed(pruned), "on ranged_low"), "0x1");
  judge().cluster.session.run("SET extension.enable_partition_prune = on");

  // Where the server repeats a part for each row of another, it runs once unless it has new parameters.
  judge().configure("steering.own_node_cost=1000000 " + repeats);
  plan = analyzed("SELECT o.id, x.id FROM own o LEFT JOIN (SELECT id, a FROM heap1 OFFSET 0) x ON x.a > o.a");
  // The motion hands out its 24 rows five times, once for each row of "own", but the scan below it
  // ran only once: the rows were kept.
  EXPECT_EQ(counted(plan, "motion"), "24x5") << plan;
  EXPECT_EQ(counted(plan, "Seq scan"), "24x1") << plan;
  plan = analyzed(
      "SELECT (SELECT count(*) FROM heap1 WHERE id > v) FROM (VALUES (5), (5), (NULL), (NULL), (7), (0), (0)) x (v)");
  // The values come in four runs: 5, NULL, 7 and 0. A value equal to the one before, NULL
  // included, must not start the scan again.
  EXPECT_TRUE(counted(plan, "Seq scan").ends_with("x4")) << plan;

  // Where there is nothing to join with, nobody reads the other side.
  judge().configure(hashes);
  // The table "nothing" is empty, so an inner join can't give a row, and the side with heap1 need
  // not start.
  plan = analyzed("SELECT x.id FROM heap1 x JOIN nothing y ON y.a = x.a");
  EXPECT_EQ(counted(plan, "on heap1"), "never executed") << plan;

  judge().configure("steering.own_node_cost=1000000 random_page_cost=0 " + no_sql);
  // In YAML texts are quoted, and truth values and numbers are not. The properties checked below
  // cover all three kinds.
  plan = judge().explain("SELECT t FROM keyed1 WHERE a = 1", "(FORMAT YAML)");
  for (const char* property :
       {"Scan Direction: \"Forward\"", "Index Name: \"keyed1_a_idx\"", "IndexOnly: false", "Parallelism: 0"})
    EXPECT_NE(plan.find(property), plan.npos) << property << plan;
}

TEST(Explain, NamesTheColumnsOfAUnion) {
  judge().configure("steering.own_node_cost=1000000 " + no_sql);
  // The second branch calls its first column s, but a union takes its names from the first branch,
  // so the output has to show a.
  const std::string query = "SELECT a, t FROM heap1 UNION SELECT s, t FROM heap2 ORDER BY t";
  for (const std::string& sql : {query, "SELECT o.id, x.t FROM own o, (" + query + " LIMIT 5) x"}) {
    std::string plan = judge().explain(sql, "VERBOSE");
    size_t sort = plan.find("Pipelined sort");
    // Both searches start at the sort. They give the same position only if the first Output line
    // behind it is the expected one; the text further down in the plan wouldn't do.
    EXPECT_EQ(plan.find("Output: \"*SELECT* 1\".a, \"*SELECT* 1\".t\n", sort), plan.find("Output", sort)) << plan;
  }
}

}  // namespace
