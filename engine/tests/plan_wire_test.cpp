// A whole plan as peers write it. The text is written by hand, so that it can't change along with the records.

#include <gtest/gtest.h>

#include <algorithm>

#include "fixtures/failure.hpp"
#include "fixtures/rows.hpp"
#include "plan/aggregate/aggfun.hpp"
#include "plan/indexscan/comparator.hpp"
#include "plan/prune/prune.hpp"
#include "testing/remote_executor.hpp"

using namespace engine;

namespace {

// The comma depends on what `all` holds already, so an empty first text gets none after it: {"",
// "a"} gives "a". Callers pass whole JSON values or entries.
std::string joined(const Texts& texts) {
  std::string all;
  for (const std::string& text : texts) all += (all.empty() ? "" : ",") + text;
  return all;
}

/// The pattern without its white space, and with the values in place of $0 to $9.
std::string json(std::string_view pattern, const Texts& values = {}) {
  std::string text;
  for (size_t i = 0; i < pattern.size(); i++) {
    // One digit follows the $, so $10 is $1 and then a 0; a digit without a value makes at()
    // throw. Values go in as they are, so texts made by json() can be nested. White space is
    // dropped even within the pattern's own strings, so a name with a space in it must come as a
    // value.
    if (pattern[i] == '$')
      text += values.at(pattern[++i] - '0');
    else if (!std::isspace(pattern[i]))
      text += pattern[i];
  }
  return text;
}

// ---- the plan ----

std::string column(int number, std::string type, std::string side = "DirectVar") {
  // attrno counts from 1. The default side suits expressions that read a single row, such as hash
  // clauses; the targets of a join must name their side.
  return json(R"({"type":"Variable", "ty":"$0", "varno":"$1", "attrno":$2})", {type, side, std::to_string(number)});
}

std::string int4(int value) {
  return json(R"({"type":"Constant", "val":{"INT4":$0}, "typ":"INT4"})", {std::to_string(value)});
}

// Arguments are ready before the call, so children have lower ids than their parent. The counter
// runs on from call to call: the same helper called twice gives different texts, so two texts can
// be compared only if both stem from one call.
std::string task_text(std::string plan, std::string types, const Texts& children = {}, std::string params = "") {
  static int ids = 0;
  return json(R"({"task_id":$0, "name":"t", "plan":$1, "resultattrs":[$2], "children":[$3], "paramset":[$4],
                  "extern_paramset":[]})",
              {std::to_string(++ids), plan, types, joined(children), params});
}

// The shipped task is nested in the plan as "task" and not listed among the children, so the
// Motion itself has none.
std::string motion(const std::string& url, std::string shipped, std::string types) {
  return task_text(json(R"({"type":"Motion", "target_url":"$0", "target_list":null, "task":$1})", {url, shipped}),
                   types);
}

/// The columns item and amount.
std::string scan(std::string table) {
  return task_text(json(R"({"type":"SeqScan", "schema":"d", "table":"$0", "parallelism":1,
                            "read_fields":[["item","INT4"], ["amount","INT4"]], "quals":null, "targetlist":null,
                            "snapshot_donor":0})",
                        {table}),
                   R"("INT4","INT4")");
}

/// The partitions of orders that hold items below 10: the first one of two.
std::string low_orders(const std::string& url) {
  // There is one index more than there are bounds: slot 0 lies below MINVALUE, slot 1 from there
  // to 10, slot 2 from 10 up, slot 3 above MAXVALUE. Items below 10 are in slot 1, which is
  // partition 0 and, through subplan_map, child 0. A COMBINE with one source passes that result
  // on.
  std::string append = json(R"(
      {"type":"Append", "tlist":null, "prune_state":{"other_subplans":[], "multi_prune_state":[[{
        "schema":{"partattrs":1, "strategy":"Range",
                  "bound_info":[{"bound_datum":[{"val":null, "typ":"INT4"}], "bound_kind":["MINVALUE"]},
                                {"bound_datum":[{"val":{"INT4":10}, "typ":"INT4"}], "bound_kind":["VALUE"]},
                                {"bound_datum":[{"val":null, "typ":"INT4"}], "bound_kind":["MAXVALUE"]}],
                  "indexes":[-1,0,1,-1], "default_index":-1, "null_index":-1},
        "nparts":2, "subplan_map":[0,1], "subpart_map":[null,null], "present_parts":[0,1],
        "exec_pruning_steps":[
          {"STEP":{"step_id":0, "strategy":"BTLess", "nullkeys":[], "exprs":[$0],
                   "comparators":[{"type":"IntegerPartitionKeyComparator"}], "hashers":[]}},
          {"COMBINE":{"step_id":1, "union":false, "source_stepids":[0]}}]}]]}})",
                            {int4(10)});
  std::string types = R"("INT4","INT4")";
  // The order must match subplan_map: child 0 reads orders_low, child 1 orders_high.
  return task_text(append, types, {motion(url, scan("orders_low"), types), motion(url, scan("orders_high"), types)});
}

/// Id and name of the items that are in stock, each looked up by its key.
std::string items_in_stock() {
  // Stock may list an item twice, as it does item 1. Without this step the loop would return nail
  // twice, the join would match its two orders four times, and the total would be nail|4|24
  // instead of nail|2|12.
  std::string unique = json(R"({"type":"Unique", "unique_clauses":[$0], "collations":[null], "ndistinct":4,
                                "quals":null, "targetlist":null})",
                            {column(1, "INT4")});
  // The key arrives as parameter 1, which the loop sets from its outer row. The paramid here, the
  // key in nest_params and the paramset of the lookup's task must be the same number.
  std::string lookup = json(R"(
      {"type":"IndexScan", "index":{"schema":"d", "table":"items", "name":"PRIMARY", "columns":["id"]},
       "scankeys":{"scankeys":[{"attnos":[1], "typs":["INT4"], "strategy":"BTEqual", "arguments":[$0]}],
                   "comparators":[{"type":"IntegerComparator"}]},
       "index_only":false, "parallelism":1, "read_fields":[["id","INT4"], ["name","BINARY"]], "quals":null,
       "targetlist":null, "snapshot_donor":0})",
                            {json(R"({"type":"Parameter", "external":false, "paramid":1, "typ":"INT4"})")});
  std::string loop = json(R"({"type":"Nestloop", "jointype":0, "join_clauses":null, "other_clauses":null,
                              "target_list":[$0,$1], "nest_params":{"1":$0}, "batch_mode":false,
                              "semianti_batch_size":0, "parallelism":1})",
                          {column(1, "INT4", "OuterVar"), column(2, "BINARY", "InnerVar")});
  std::string types = R"("INT4","BINARY")";
  // The outer child comes first, then the inner one: OuterVar takes the item from Unique, InnerVar
  // the name from the lookup.
  return task_text(loop, types, {task_text(unique, R"("INT4")", {scan("stock")}), task_text(lookup, types, {}, "1")});
}

/// Name and amount of each order.
std::string join(std::string orders, std::string items) {
  // Item is the first column of both inputs, so one expression serves as hash clause and as probe
  // clause. The targets take name from column 2 of the inner row and amount from column 2 of the
  // outer row.
  std::string plan = json(R"(
      {"type":"HashJoin", "state":{"jointype":0, "hashclauses":[$0], "probeclauses":[$0], "collations":[null],
                                   "join_clauses":null, "other_clauses":null, "target_list":[$1,$2],
                                   "outerattrs":["INT4","INT4"], "innerattrs":["INT4","BINARY"],
                                   "resultattrs":["BINARY","INT4"]},
       "num_buckets":4, "num_batches":1})",
                          {column(1, "INT4"), column(2, "BINARY", "InnerVar"), column(2, "INT4", "OuterVar")});
  return task_text(plan, R"("BINARY","INT4")", {orders, items});
}

/// SELECT name, count(*), sum(amount) GROUP BY name
std::string totals(std::string input) {
  std::string name = column(1, "BINARY"), amount = column(2, "INT4");
  Texts functions, results;
  // Writes one aggregate in two places: as the function that computes it and as the target that
  // refers to it. aggno ties the two together. It is the number of functions so far, 0 to 2 here,
  // so it must be taken before the push_back.
  auto select = [&](std::string tag, std::string inner, std::string signature, std::string type, std::string argument) {
    // The pattern has no braces of its own, for it becomes the whole of "aggref" in one place and
    // the rest of a ScalarAggref object in the other.
    std::string call = json(R"("signature":"$0", "aggno":$1, "split":"Simple", "typ":"$2", "location":0,
                               "distinct":false, "distinct_rows":0, "input_collation":[], "children":[$3])",
                            {signature, std::to_string(functions.size()), type, argument});
    functions.push_back(json(R"({"type":"$0", "inner":$1, "aggref":{$2}})", {tag, inner, call}));
    results.push_back(json(R"({"type":"ScalarAggref", $0})", {call}));
  };
  // Name is the grouping column, so the rows of a group agree on it and one value from among them
  // will do.
  select("AnyText", json(R"({"ty":"BINARY", "in_slot":1})"), "any(binary)", "BINARY", name);
  select("CountStar", json(R"({"input":null})"), "count()", "INT8", "");
  select("SumInt4", json(R"({"ty":"INT8", "input":$0, "initval":0, "_mark":null})", {amount}), "sum(int4)", "INT8",
         amount);
  std::string plan = json(R"({"type":"SimpleHashAggregation", "state":{"group_columns":[$0], "collations":[null],
                              "aggs":[$1], "targetlist":[$2], "having":null, "aggkind":"Simple", "numGroups":4}})",
                          {name, joined(functions), joined(results)});
  return task_text(plan, R"("BINARY","INT8","INT8")", {input});
}

/// ORDER BY 3 DESC OFFSET 1
std::string all_but_the_largest(std::string input) {
  // col_idx counts from 0, unlike attrno, so 2 is the sum. The limit is the largest unsigned
  // 64-bit number, which a reader that went through a signed or floating type would not give back.
  std::string sort = json(R"(
      {"type":"MergeSort", "sort":{"adjusted_input":null,
         "sort_columns":[{"col_idx":2, "col_type":"INT8", "direction":"SortbyDesc", "nullfirst":true, "collation":null,
                          "constant_size":true, "prefix_size":9}],
         "variant_columns":[], "entry_size":9, "limit":18446744073709551615},
       "work_mem_bytes":1048576, "target_list":null})");
  std::string limit = json(R"({"type":"Limit", "offset":{"type":"Constant", "val":{"INT8":1}, "typ":"INT8"},
                               "limit":null, "targetlist":null})");
  std::string types = R"("BINARY","INT8","INT8")";
  // Limit stands above the sort, so the one row it skips is the one with the largest sum.
  return task_text(limit, types, {task_text(sort, types, {input})});
}

// ---- other ways to write it ----

/// The entries of an object or the elements of an array, whose strings hold no brackets or commas.
Texts parts_of(std::string_view text) {
  Texts parts;
  int depth = 0;
  for (char letter : text.substr(1, text.size() - 2)) {
    // The first part begins with the first letter, so [] has no parts instead of one empty part.
    if (parts.empty()) parts.emplace_back();
    depth += (letter == '{' || letter == '[') - (letter == '}' || letter == ']');
    // depth counts the brackets still open. In {"a":[1,2],"b":3} the comma after 1 is at depth 1
    // and stays; the one before "b" is at depth 0 and splits.
    if (letter == ',' && depth == 0)
      parts.emplace_back();
    else
      parts.back() += letter;
  }
  return parts;
}

// KeysReversed turns round the entries of objects, tagged ones included, so that a tag comes last.
// RecordsAsArrays drops the keys of plain records and leaves the values in their order.
enum class Form { KeysReversed, RecordsAsArrays };

// Works recursively on one JSON value; numbers, strings and null come back as they are. White
// space must be gone already, since the first letters decide what the value is.
std::string rewritten(const std::string& text, Form form) {
  bool object = text[0] == '{';
  if (!object && text[0] != '[') return text;
  // Tagged objects have no array form; nor have variants and maps, whose keys are capitals and digits.
  bool record = object && std::islower(text[2]) && !text.starts_with(R"({"type":)");
  bool as_array = !object || (record && form == Form::RecordsAsArrays);
  Texts parts = parts_of(text);
  for (std::string& part : parts) {
    // The first colon ends the key. Further colons belong to the value and stay with it for the
    // recursive call.
    size_t value = object ? part.find(':') + 1 : 0;
    part = (as_array ? "" : part.substr(0, value)) + rewritten(part.substr(value), form);
  }
  // Arrays keep their order, because there the position carries the meaning.
  if (object && form == Form::KeysReversed) std::ranges::reverse(parts);
  return as_array ? "[" + joined(parts) + "]" : "{" + joined(parts) + "}";
}

/// Whoever asks for an unknown type is told all names, each in backquotes like the unknown one.
template <class Interface>
size_t registered() {
  // With 3 names registered the message holds 8 backquotes: 4 pairs, less the one around the
  // unknown name, make 3.
  std::string error = failure([] { wire::read<std::unique_ptr<Interface>>(R"({"type":""})"); });
  return std::ranges::count(error, '`') / 2 - 1;
}

}  // namespace

// The counts are exact, so adding or removing a registered type means changing its number here.
TEST(PlanText, EveryTypeThatPeersSendIsRegistered) {
  EXPECT_EQ(registered<PlanNode>(), 21);
  EXPECT_EQ(registered<ScalarNode>(), 254);
  EXPECT_EQ(registered<AggregateFunction>(), 39);
  EXPECT_EQ(registered<ScanKeyComparator>(), 5);
  EXPECT_EQ(registered<PartitionKeyComparator>(), 3);
  EXPECT_EQ(registered<PartitionKeyHasher>(), 1);
}

TEST(PlanText, ANodeWithoutItsChildrenIsAFault) {
  const std::string grouping = R"("state":[[],[],null,null,null,"Simple",0])",
                    join =
                        R"("HashJoin", "state":[0,[],[],[],null,null,null,[],[],[]], "num_buckets":1, "num_batches":1)",
                    loop = R"("Nestloop", "jointype":0, "batch_mode":true, "semianti_batch_size":1, "parallelism":1)";
  // The text that follows "type": and the number of children given, which is too few. Joins need
  // two, so they are tried with none and with one.
  const std::pair<std::string, size_t> nodes[] = {
      {R"("Projection")", 0},
      {R"("Limit")", 0},
      {R"("Unique", "unique_clauses":[], "collations":[], "ndistinct":0)", 0},
      {R"("MergeSort", "sort":[null,[],[],0,0], "work_mem_bytes":0)", 0},
      {R"("SimpleHashAggregation",)" + grouping, 0},
      {R"("PartialHashAggregation",)" + grouping, 0},
      {R"("FinalHashAggregation",)" + grouping, 0},
      {R"("PartitionedHashAggregation",)" + grouping, 0},
      {R"("HashAggWorker",)" + grouping, 0},
      {join, 0},
      {join, 1},
      {loop, 0},
      {loop, 1},
  };
  for (const auto& [node, children] : nodes) {
    Texts below(children, task_text(R"({"type":"Append"})", ""));
    // Reading must succeed, since the text itself is well formed; the lack of a child shows as a
    // PANIC when the task is asked for its first output.
    uint64_t id = spawn_task(wire::read<Task>(task_text(R"({"type":)" + node + "}", "", below)));
    std::optional<TaskOutput> output = EngineRT::get_instance().task_next(id, 0);
    EXPECT_TRUE(output && std::holds_alternative<PANIC>(*output)) << node;
    EngineRT::get_instance().task_end(id);
  }
}

TEST(PlanText, GivesTheSameRowsInEachOfItsForms) {
  StorageNode node;
  // Item 1 is in stock twice; sold out has an order but no stock; pruned has both, but its order
  // lies in the partition that must be skipped; one order of hook has no amount.
  node.run(R"(
    CREATE DATABASE d; USE d;
    CREATE TABLE items (id INT PRIMARY KEY, name TEXT);
    INSERT INTO items VALUES (1, 'nail'), (2, 'bolt'), (3, 'hook'), (4, 'sold out'), (11, 'pruned');
    CREATE TABLE stock (item INT, amount INT);
    INSERT INTO stock VALUES (1, 1), (1, 2), (2, 1), (3, 1), (11, 1);
    CREATE TABLE orders_low LIKE stock;
    INSERT INTO orders_low VALUES (1, 5), (2, 100), (1, 7), (3, 20), (4, 9), (3, NULL);
    CREATE TABLE orders_high LIKE stock;
    INSERT INTO orders_high VALUES (11, 50))");
  RemoteExecutor executor(node);
  std::string items = motion(executor.url(), items_in_stock(), R"("INT4","BINARY")");
  std::string plan = all_but_the_largest(totals(join(low_orders(executor.url()), items)));

  std::string reversed = rewritten(plan, Form::KeysReversed), arrays = rewritten(plan, Form::RecordsAsArrays);
  // These two make sure that the rewriting took effect. Otherwise the loop could read the same
  // form three times and still pass.
  ASSERT_TRUE(reversed.starts_with(R"({"extern_paramset":)"));
  ASSERT_NE(arrays.find(R"("index":["d","items","PRIMARY",["id"]])"), arrays.npos);
  for (const std::string& text : {plan, reversed, arrays}) {
    SCOPED_TRACE(text);
    // Whichever form was read, the writer gives the first one. The helpers above must therefore
    // keep the writer's order of keys.
    EXPECT_EQ(wire::write(wire::read<Task>(text)), plan);
    // nail is 5 + 7; hook's NULL is counted but adds nothing to 20; sold out finds no partner in
    // the join; bolt has the largest sum, 100, and is skipped. If orders_high were read,
    // pruned|1|50 would come first.
    EXPECT_EQ(row_texts(rows_of(run_task(wire::read<Task>(text)))), (Texts{"hook|2|20", "nail|2|12"}));
  }
}
