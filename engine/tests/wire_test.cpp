/*
 * Checks the JSON form of records: what is read, what is written back, and the exact text and
 * position of errors. The sample types cover the kinds of member that records have, among them
 * objects behind an interface whose type is named in the text. Most checks are rows of one table,
 * in which again() reads a text as some type and returns either the rewritten text or the error.
 * The same table then supplies the seeds for randomly damaged texts, so a new row there widens
 * both tests.
 */
#include "wire/wire.hpp"

#include <gtest/gtest.h>

#include <algorithm>
#include <limits>
#include <random>

#include "error_wire.hpp"
#include "fixtures/failure.hpp"

using namespace engine;
using namespace std::literals;
using wire::Bytes, wire::IdSet, wire::Marker, wire::Runtime;

namespace sample {

// The names stand in the order of the enumerators, and only they count in texts: Desc is
// "SortDesc", while "Asc" is refused.
enum class Direction { Desc, Asc };
WIRE_NAMES(Direction, "SortDesc", "SortAsc")
enum class Join { Inner, Left, Anti };
WIRE_NAMES(Join, "Inner", "Left", "Anti")

struct Day {
  int32_t days;
  WIRE_BARE(Day, days)
};
struct Span {
  int32_t month, day;
  int64_t ns;
  WIRE_NAMED(Span, "MonthDayNano", month, day, ns)
};

// The names below match the alternatives by position, so both lists have to change together. Day
// goes by "DATA", and "DATE" is unknown.
struct Value : std::variant<int32_t, float, double, Bytes, Day, Span> {
  using variant::variant;
};
WIRE_NAMES(Value, "INT4", "FLOAT4", "FLOAT8", "BINARY", "DATA", "INTERVAL")

struct Node {
  // The interface's name appears in errors as "dyn Node". For reading, wire_register() lists the
  // types that the "type" entry may name; for writing, wire_view() supplies the name and members
  // of the object at hand.
  static constexpr std::string_view wire_interface = "Node";
  static void wire_register(wire::Registry<Node>& types);
  virtual wire::View wire_view() const = 0;
  virtual ~Node() = default;
};
using NodePtr = std::unique_ptr<Node>;

struct Constant : wire::Tagged<Constant, Node> {
  std::optional<Value> val;
  Direction direction;
  WIRE(Constant, val, direction)
};
struct Lookup : wire::Tagged<Lookup, Node> {
  Span step;
  // Keys of a JSON object are strings, so the numbers are read from and written to texts such as
  // "7"; "x" is refused as a key.
  std::unordered_map<uint32_t, NodePtr> params;
  std::optional<__int128> limit;
  WIRE(Lookup, step, params, limit)
};
struct Series : wire::Tagged<Series, Node> {
  int32_t from;
  // Exists only while a plan runs: reading it and writing it both fail, and leaving it out of a
  // text is an error too.
  Runtime<int*> func;
  WIRE(Series, from, func)
};
struct Comparator : wire::Tagged<Comparator, Node> {
  WIRE(Comparator)
};

// One type for a whole table of names.
struct Row {
  std::string_view name;
};
constexpr Row rows[] = {{"Plus"}, {"Minus"}};
// Plus and Minus share this class, so the name comes from the row and not from the type. The
// object keeps a reference to its row, which must outlive it; the rows are constants of the
// program.
struct Operator : Node {
  const Row& row;
  std::vector<NodePtr> inputs;
  explicit Operator(const Row& row) : row(row) {}
  WIRE(Operator, inputs)
  wire::View wire_view() const override { return wire::View::of(row.name, *this); }
};

// The order here doesn't matter to readers: the error for an unknown type lists the names
// alphabetically.
void Node::wire_register(wire::Registry<Node>& types) {
  types.add<Series>();
  types.add<Lookup>();
  types.add<Constant>();
  types.add<Comparator>();
  for (const Row& row : rows) types.add<Operator>(row.name, row);
}

struct Task {
  uint64_t task_id;
  std::string name;
  NodePtr plan;
  std::vector<std::shared_ptr<const Task>> children;
  // Written in ascending order without duplicates: [3,1,3] comes back as [1,3].
  IdSet paramset;
  WIRE(Task, task_id, name, plan, children, paramset)
};
// union_ is called "union" in texts, since C++ reserves that word. The marker carries no data and
// is written as null, yet its entry is required; an absent `ratio` simply reads as null.
struct Mixed {
  bool union_;
  Marker _mark{"i64"};
  std::vector<std::pair<std::string, Join>> fields;
  std::optional<double> ratio;
  WIRE(Mixed, union_, _mark, fields, ratio)
};
struct One {
  std::vector<std::optional<int16_t>> list;
  WIRE(One, list)
};

}  // namespace sample
using namespace sample;

namespace {

/// Reads a text and writes it again. Errors come back as their text.
template <class T>
std::string again(std::string_view text) {
  // Only Error is turned into text. Another exception leaves the function and fails the test.
  try {
    return wire::write(wire::read<T>(text));
  } catch (const Error& error) {
    return error.detail();
  }
}

std::string nested(int levels, std::string_view inside = "") {
  std::string text;
  // Every round opens an object and an array, so 63 rounds around a Comparator are 127 levels, the
  // most allowed. In 64 rounds of 25 characters the last bracket, at column 1600, is one level too
  // many, and the error is placed before it at 1599.
  for (int i = 0; i < levels; i++) text += R"({"type":"Plus","inputs":[)";
  text += inside;
  for (int i = 0; i < levels; i++) text += "]}";
  return text;
}

struct Case {
  // The instance of again() for the type under test, which lets one table hold rows for many
  // types.
  std::string (*again)(std::string_view);
  std::string in, out;  // an empty `out` is the same text
};

constexpr auto task = again<Task>;
constexpr auto node = again<NodePtr>;
constexpr auto mixed = again<Mixed>;
constexpr auto value = again<Value>;
constexpr auto span = again<Span>;
constexpr auto one = again<One>;

// Skipping an unknown entry must not recurse for each level, as a million nested calls would
// exhaust an ordinary stack.
const std::string deep_brackets = std::string(1000000, '[') + std::string(1000000, ']');

// Columns count from 1 and mostly name the last character read: in {"BINARY":[256]} the number
// ends at column 14. When "type" isn't the first entry, the earlier ones are kept until it is
// known. Errors in them then move to the object's end and may read differently: four numbers for a
// Span give "invalid length 4" instead of "trailing characters". Kept entries also count toward
// the depth: after the five characters of {"x": another 126 brackets fit, hence column 131.
const Case cases[] = {
    // Values.
    {value, R"({"INT4":-42})", ""},
    {value, R"({"DATA":-1})", ""},
    {value, R"({"BINARY":[]})", ""},
    {value, R"({"BINARY":[97,255]})", ""},
    {value, R"({"BINARY":[256]})", "invalid value: integer `256`, expected u8 at line 1 column 14"},
    {value, R"({"INTERVAL":{"month":1,"day":2,"ns":3}})", ""},
    {value, R"({"INTERVAL":[1, 2,3] })", R"({"INTERVAL":{"month":1,"day":2,"ns":3}})"},
    {value, R"({"DATA":[12]})", "invalid type: sequence, expected i32 at line 1 column 8"},
    {value, R"({"FLOAT4":null})", "invalid type: null, expected f32 at line 1 column 14"},
    {value, R"({"DATE":1})",
     "unknown variant `DATE`, expected one of `INT4`, `FLOAT4`, `FLOAT8`, `BINARY`, `DATA`, `INTERVAL` at line 1 "
     "column 7"},
    {value, R"("INT4")", "invalid type: unit variant, expected newtype variant at line 1 column 6"},
    {value, "7", "invalid type: integer `7`, expected enum Value at line 1 column 1"},
    {again<Direction>, R"("Asc")", "unknown variant `Asc`, expected `SortDesc` or `SortAsc` at line 1 column 5"},
    {again<Join>, R"("")", "unknown variant ``, expected one of `Inner`, `Left`, `Anti` at line 1 column 2"},
    {again<uint64_t>, "18446744073709551615", ""},
    {again<uint64_t>, "18446744073709551616",
     "invalid type: floating point `1.8446744073709552e19`, expected u64 at line 1 column 20"},
    {again<uint32_t>, "4294967296", "invalid value: integer `4294967296`, expected u32 at line 1 column 10"},
    {again<int64_t>, "-9223372036854775808", ""},
    {again<__int128>, "-170141183460469231731687303715884105728", ""},
    {again<__int128>, "170141183460469231731687303715884105728", "number out of range at line 1 column 39"},
    {again<int32_t>, "1.0", "invalid type: floating point `1.0`, expected i32 at line 1 column 3"},
    {again<int32_t>, "01", "invalid number at line 1 column 2"},
    {again<double>, "1", "1.0"},
    {again<double>, "1e999", "number out of range at line 1 column 5"},
    {again<float>, "0.1", ""},
    {again<std::string>, R"("\u0061\ud83d\ude00\/\u001F\n\"\\")", "\"a\xF0\x9F\x98\x80/\\u001f\\n\\\"\\\\\""},
    {again<std::string>, R"("\udc00")", "lone leading surrogate in hex escape at line 1 column 7"},
    {again<std::string>, "\"\xC3\xBC\xED\x9F\xBF\xF4\x8F\xBF\xBF\"", ""},
    {again<std::string>, "\"\xC0\xAF\"", "invalid unicode code point at line 1 column 2"},
    {again<std::string>, "\"\xED\xA0\x80\"", "invalid unicode code point at line 1 column 2"},
    {again<std::string>, "\"\xF4\x90\x80\x80\"", "invalid unicode code point at line 1 column 2"},

    // Objects. Keys come in any order, once; unknown ones are passed over whatever they hold.
    {span, R"( {"ns":3,"x":{"y":[1,"}"]},"day":2,"mont\u0068":1} )", R"({"month":1,"day":2,"ns":3})"},
    {span, R"({"Month":1,"day":2})", "missing field `month` at line 1 column 19"},
    {span, R"({"month":1,"month":oops})", "duplicate field `month` at line 1 column 18"},
    {span, "{}\n}", "missing field `month` at line 1 column 2"},
    {span, "{\"month\":1,\n  \"day\":\"2\"}", "invalid type: string \"2\", expected i32 at line 2 column 11"},
    {span, R"({"month":1,"day":2,"ns":3}x)", "trailing characters at line 1 column 27"},
    {span, "true", "invalid type: boolean `true`, expected struct MonthDayNano at line 1 column 4"},
    {span, R"({"month":1)", "EOF while parsing an object at line 1 column 10"},
    {span, R"({"month":)", "EOF while parsing a value at line 1 column 9"},
    {span, R"({"month":1 "day":2})", "expected `,` or `}` at line 1 column 12"},
    {span, R"({"month":1,})", "trailing comma at line 1 column 12"},
    {span, "{1:2}", "key must be a string at line 1 column 2"},
    {span, R"({"x":)" + deep_brackets + R"(,"month":1,"day":2,"ns":3})", R"({"month":1,"day":2,"ns":3})"},

    // Arrays in place of objects.
    {span, "[1,2]", "invalid length 2, expected struct MonthDayNano with 3 elements at line 1 column 5"},
    {span, "[]", "invalid length 0, expected struct MonthDayNano with 3 elements at line 1 column 2"},
    {one, "[]", "invalid length 0, expected struct One with 1 element at line 1 column 2"},
    {one, "[[1,null]]", R"({"list":[1,null]})"},
    {span, "[1,2,3,4]", "trailing characters at line 1 column 8"},
    {span, "[1,2,3,]", "trailing comma at line 1 column 8"},
    {span, "[1 2 3]", "expected `,` or `]` at line 1 column 4"},
    {span, "[1,2,3", "EOF while parsing a list at line 1 column 6"},
    {again<Comparator>, "[]", "{}"},
    {again<Comparator>, "[0]", "trailing characters at line 1 column 2"},

    // Every other kind of member.
    {mixed, R"({"union":true,"_mark":null,"fields":[["a","Left"]],"ratio":1.5})", ""},
    {mixed, R"({"union":true,"_mark":null,"fields":[]})", R"({"union":true,"_mark":null,"fields":[],"ratio":null})"},
    {mixed, R"({"union":true,"fields":[]})", "missing field `_mark` at line 1 column 26"},
    {mixed, R"({"_mark":{}})", "invalid type: map, expected unit at line 1 column 9"},
    {mixed, R"({"union":1})", "invalid type: integer `1`, expected a boolean at line 1 column 10"},
    {mixed, R"({"fields":{}})", "invalid type: map, expected a sequence at line 1 column 10"},
    {mixed, R"({"fields":[["a"]]})", "invalid length 1, expected a tuple of size 2 at line 1 column 16"},
    {mixed, R"({"fields":[["a","Left",1]]})", "trailing characters at line 1 column 24"},

    // Objects behind an interface.
    {node, R"({"type":"Comparator"})", ""},
    {node, R"({"type":"Comparator","type":7,"x":[]})", R"({"type":"Comparator"})"},
    {node, R"({"type":"Minus","inputs":[{"type":"Constant","val":{"INT4":1},"direction":"SortAsc"}]})", ""},
    {node, R"({"type":"Lookup","step":[1,2,3],"params":{"7":{"type":"Comparator"}}})",
     R"({"type":"Lookup","step":{"month":1,"day":2,"ns":3},"params":{"7":{"type":"Comparator"}},"limit":null})"},
    {node, R"({"type":"Lookup","params":{"x":1}})", "invalid type: string \"x\", expected u32 at line 1 column 30"},
    {node, R"({"type":"HashShuffle"})",
     "unknown variant `HashShuffle`, expected one of `Comparator`, `Constant`, `Lookup`, `Minus`, `Plus`, `Series` at "
     "line 1 column 21"},
    {node, R"({"inputs":[]})", "missing field `type` at line 1 column 13"},
    {node, R"({"type":null})", "invalid type: null, expected dyn Node at line 1 column 12"},
    {node, "[]", "invalid type: sequence, expected dyn Node at line 1 column 0"},
    {node, R"({"type":"Series","func":null})", "This is a dummy deserializer at line 1 column 24"},
    {node, R"({"type":"Series","from":1})", "missing field `func` at line 1 column 26"},

    // The same with the type behind other entries: errors are placed at the end of the outermost such object.
    {node, R"({"inputs":[{"inputs":[],"type":"Plus"}],"type":"Minus"})",
     R"({"type":"Minus","inputs":[{"type":"Plus","inputs":[]}]})"},
    {node, R"({"inputs":[{"direction":null,"type":"Constant"}],"type":"Minus","x":1})",
     "invalid type: unit value, expected enum Direction at line 1 column 70"},
    {node, R"({"step":[1,2,3,4],"type":"Lookup"})",
     "invalid length 4, expected 3 elements in sequence at line 1 column 34"},
    {node, R"({"step":[1,2,3],"params":{},"limit":99999999999999999999,"type":"Lookup"})",
     R"({"type":"Lookup","step":{"month":1,"day":2,"ns":3},"params":{},"limit":99999999999999999999})"},

    // Depth: 127 levels, but what is skipped may nest without limit unless its object has to be kept.
    {node, nested(63, R"({"type":"Comparator"})"), ""},
    {node, nested(64), "recursion limit exceeded at line 1 column 1599"},
    {node, R"({"type":"Comparator","x":)" + deep_brackets + "}", R"({"type":"Comparator"})"},
    {node, R"({"x":)" + deep_brackets + R"(,"type":"Comparator"})", "recursion limit exceeded at line 1 column 131"},

    // A whole record.
    {task, R"({"task_id":7,"name":"a","plan":{"type":"Comparator"},"children":[],"paramset":[3,1,3]})",
     R"({"task_id":7,"name":"a","plan":{"type":"Comparator"},"children":[],"paramset":[1,3]})"},
    {task, R"([7,"a",{"type":"Comparator"},[[8,"b",{"type":"Comparator"},[],[]]],[]])",
     R"({"task_id":7,"name":"a","plan":{"type":"Comparator"},"children":[{"task_id":8,"name":"b","plan":)"
     R"({"type":"Comparator"},"children":[],"paramset":[]}],"paramset":[]})"},
    {task, R"({"name":"a"})", "missing field `task_id` at line 1 column 12"},
    {task, "", "EOF while parsing a value at line 1 column 0"},
};

}  // namespace

TEST(Wire, ReadsAndWrites) {
  // The input is cut in the message because some rows hold two million characters.
  for (const auto& [again, in, out] : cases) EXPECT_EQ(again(in), out.empty() ? in : out) << in.substr(0, 200);
}

TEST(Wire, WritesNumbersAsPeersDo) {
  constexpr double infinite = std::numeric_limits<double>::infinity();
  // Whole numbers keep a ".0", so they still read as floating point. A double turns to an exponent
  // from 1e16 up and at 1e-6, while 1e15 and 1e-5 are written out. JSON has no infinity or NaN, so
  // both become null, which a plain number doesn't accept when read.
  const std::pair<double, std::string> wide[] = {
      {0, "0.0"},         {-0.0, "-0.0"}, {1e15, "1000000000000000.0"}, {1e16, "1e16"},       {123456.75, "123456.75"},
      {1e-5, "0.00001"},  {1e-6, "1e-6"}, {1.5e300, "1.5e300"},         {-2.5e-7, "-2.5e-7"}, {infinite, "null"},
      {0.0 / 0.0, "null"}};
  for (const auto& [number, text] : wide) EXPECT_EQ(wire::write(number), text);
  EXPECT_EQ(wire::write(0.1f), "0.1");
  // A float changes to an exponent earlier than a double, for which even 1e15 is written out.
  EXPECT_EQ(wire::write(1e13f), "1e13");
}

// The text holds the child twice, so reading makes two separate objects from one shared one.
TEST(Wire, SharingEndsAtTheText) {
  auto child = std::make_shared<Task>();
  child->plan = std::make_unique<Comparator>();
  Task parent{1, "p", std::make_unique<Comparator>(), {child, child}, {}};
  Task copy = wire::read<Task>(wire::write(parent));
  ASSERT_EQ(copy.children.size(), 2);
  EXPECT_NE(copy.children[0], copy.children[1]);
}

TEST(Wire, RefusesToWriteWhatLivesOnlyWhileAPlanRuns) {
  std::vector<NodePtr> plan;
  // The node sits in a vector behind its interface, so the refusal has to come through from
  // inside.
  plan.push_back(std::make_unique<Series>());
  EXPECT_EQ(failure([&] { wire::write(plan); }), "This is a dummy serializer");
}

// The debug form follows Rust's: optional values show as Some(...) or None, strings are escaped,
// and the object's type stands before the braces instead of in a "type" entry.
TEST(Wire, ShowsRecordsInErrors) {
  auto plan = wire::read<NodePtr>(
      R"({"type":"Plus","inputs":[{"type":"Constant","val":{"DATA":8000},"direction":"SortAsc"},{"type":"Comparator"}]})");
  EXPECT_EQ(wire::debug(plan), "Plus { inputs: [Constant { val: Some(DATA(8000)), direction: SortAsc }, Comparator] }");
  // _mark isn't named here and keeps its default, whose text "i64" appears only in this form.
  Mixed mixed{.union_ = true, .fields = {{"a\"b", Join::Anti}}, .ratio = {}};
  EXPECT_EQ(wire::debug(mixed), R"(Mixed { union: true, _mark: i64, fields: [("a\"b", Anti)], ratio: None })");
}

// Each kind of error has its own message. The backtrace of an internal error is accepted, null
// address included, but only its detail gets into what().
TEST(Wire, ReadsErrorsOfPeers) {
  EXPECT_STREQ(read_error(R"({"TaskTimeoutErr":{}})").what(), "Task timeout");
  EXPECT_STREQ(read_error(R"({"Panic":["m"]})").what(), "Panic message :m");
  EXPECT_STREQ(read_error(R"({"InternalErr":{"detail":"x","backtrace":{"actual_start_index":0,"frames":[{"ip":1,)"
                          R"("symbol_address":2,"module_base_address":null,"symbols":[{"name":[97],"lineno":3}]}]}}})")
                   .what(),
               "Internal error x ");
  const std::pair<std::string_view, std::string> wrong[] = {
      {R"("TaskTimeoutErr")", "invalid type: unit variant, expected struct variant at line 1 column 16"},
      {R"({"Panic":1})", "invalid type: integer `1`, expected struct variant Error::Panic at line 1 column 10"},
      {R"({"Panic":[]})", "invalid length 0, expected struct variant Error::Panic with 1 element at line 1 column 11"},
  };
  for (const auto& [text, detail] : wrong) EXPECT_EQ(failure([&] { read_error(text); }), detail) << text;
}

// Damaged texts end in an error or in a record that survives another round.
TEST(Wire, SurvivesDamagedTexts) {
  std::vector<Case> seeds;
  for (const Case& c : cases) {
    // Leaves out the rows with a million brackets, which would make a hundred thousand rounds far
    // too slow.
    if (c.in.size() < 5000) seeds.push_back(c);
  }
  std::mt19937 random(1);
  // Gives 0 to n - 1. n must not be 0, which is why the loop below stops once a text is empty.
  auto below = [&](size_t n) { return random() % n; };
  // Characters that mean something in JSON, and bytes that begin or continue a UTF-8 sequence
  // without the rest. The sv suffix keeps the zero byte at the end in the view.
  constexpr std::string_view characters = "{}[]\",:\\0123456789.-+eEntfu \x80\xC3\xED\xF4\n\0"sv;
  size_t errors = 0, records = 0;
  for (int i = 0; i < 100000; i++) {
    const Case& seed = seeds[below(seeds.size())];
    std::string text = seed.in;
    // Starting at 0, 1 or 2 gives three, two or one changes, fewer if the text becomes empty on
    // the way.
    for (size_t change = below(3); change < 3 && !text.empty(); change++) {
      // The length is 1 to 20 but ends within the text: at position 8 of 10 it is 1 or 2.
      size_t at = below(text.size()), length = below(std::min<size_t>(text.size() - at, 20)) + 1;
      switch (below(4)) {
        case 0:
          text.resize(at);
          break;
        case 1:
          text[at] = characters[below(characters.size())];
          break;
        case 2:
          text.erase(at, length);
          break;
        case 3:
          text.insert(below(text.size()), text.substr(at, length));
          break;
      }
    }
    std::string once = seed.again(text);
    // Parse errors end with their position, which tells them from rewritten records. An error
    // without one would count as a record and be read again.
    if (once.find(" at line ") != once.npos) {
      errors++;
      continue;
    }
    records++;
    // The second round starts from the rewritten text, since the damaged one may differ in spaces,
    // order of keys or unknown entries without being wrong.
    std::string twice = seed.again(once);
    std::sort(once.begin(), once.end());  // the entries of a map may change places
    std::sort(twice.begin(), twice.end());
    ASSERT_EQ(once, twice) << text;
  }
  // Guards the test itself: if nearly all texts failed, or nearly none, one of the two outcomes
  // would hardly have been tried.
  EXPECT_GT(errors, 1000);
  EXPECT_GT(records, 1000);
}
