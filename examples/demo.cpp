// What `./dev run` starts: a cluster with a small shop in it, and queries over that. `help` below says how it is used.

#include <unistd.h>

#include <algorithm>
#include <charconv>
#include <chrono>
#include <cstdio>
#include <regex>
#include <sstream>

#include "examples/shop.hpp"

namespace {

constexpr const char* help = R"(usage: ./dev run [--orders=N] [STATEMENT...]

Starts a server and two shards, fills a shop with N orders (2,000,000), and shows for each query how it ran and its first
rows. Without statements, it gives a tour.

"SET name = value" changes a setting of the README's table for the queries after it. This runs without the engine:

    ./dev run "SET extension.enable_custom_planner = off" "SELECT count(*) FROM orders"

The server is a stand-in that reads only this much of SQL:

    SELECT ... FROM ... WHERE ... GROUP BY ... HAVING ... ORDER BY ... LIMIT ... OFFSET, and UNION [ALL]
    comma, CROSS, INNER, LEFT and LATERAL joins; sub-selects in FROM, as values, and after EXISTS and IN
    + - * / % ||, comparisons, AND, OR, NOT, IS [NOT] NULL, COALESCE, length
    casts between numbers, and literals like date '2024-02-29'
    count, sum, avg, min and max, also with DISTINCT

It has no IN (1, 2), BETWEEN, LIKE, CASE, SELECT DISTINCT, RIGHT or FULL JOIN or EXPLAIN, and it doesn't write.
)";

struct Stop {
  const char *what, *sql;
};

constexpr Stop tour[] = {
    {"Each shard sums up its own orders. Only the groups travel.",
     "SELECT delivery, count(*) AS orders, sum(amount) AS revenue\n"
     "FROM orders GROUP BY delivery ORDER BY revenue DESC"},
    {"The customers are on one shard, their orders on both.",
     "SELECT country, count(*) AS orders, sum(amount) AS revenue\n"
     "FROM orders JOIN customers ON customers.id = orders.customer\n"
     "GROUP BY country ORDER BY revenue DESC"},
    {"To find the first few of many rows, the others need no sorting.",
     "SELECT id, day, amount FROM orders WHERE delivery = 'courier' AND pieces = 1\n"
     "ORDER BY amount DESC, day DESC LIMIT 5"},
    {"Only one shard has this day's orders. It looks their customers up in an index, in batches.",
     "SELECT name, country, amount FROM orders JOIN customers ON customers.id = orders.customer\n"
     "WHERE day = '2024-02-29' AND delivery = 'post' AND pieces = 5"},
    {"The sides of a union run at the same time, and its duplicates are dropped as they come.",
     "SELECT id FROM customers WHERE country = 'Norway'\n"
     "UNION SELECT customer FROM orders WHERE amount > 990"},
};

constexpr size_t rows_shown = 10;

// ---- the terminal ----

using Clock = std::chrono::steady_clock;

double seconds_since(Clock::time_point start) { return std::chrono::duration<double>(Clock::now() - start).count(); }

constexpr int bold = 1, faint = 2;

std::string styled(int style, const std::string& text) {
  return isatty(STDOUT_FILENO) ? "\033[" + std::to_string(style) + "m" + text + "\033[0m" : text;
}

/// "3,000,000 rows"
std::string counted_rows(size_t count) {
  std::string digits = std::to_string(count);
  for (auto at = std::ssize(digits) - 3; at > 0; at -= 3) digits.insert(at, ",");
  return digits + (count == 1 ? " row" : " rows");
}

/// Of a text without wide characters.
size_t width_of(const std::string& text) {
  return std::ranges::count_if(text, [](char c) { return (c & 0xC0) != 0x80; });
}

bool is_number(const std::string& text) {
  double number;
  return std::from_chars(text.data(), text.data() + text.size(), number).ptr == text.data() + text.size();
}

/// Numbers stand to the right, all else to the left.
void print_first_rows(const host::Rows& result) {
  size_t shown = std::min(rows_shown, result.rows.size());
  std::vector<std::string> lines(2 + shown, "  ");
  for (size_t column = 0; column < result.columns.size(); column++) {
    std::vector<std::string> cells = {result.columns[column], ""};
    bool numbers = true;
    for (size_t row = 0; row < shown; row++) {
      const host::Cell& cell = result.rows[row][column];
      cells.push_back(cell.value_or("NULL"));
      numbers = numbers && (!cell || is_number(*cell));
    }
    size_t width = width_of(std::ranges::max(cells, {}, width_of));
    cells[1].assign(width, '-');
    for (size_t i = 0; i < lines.size(); i++) {
      std::string blanks(width - width_of(cells[i]), ' ');
      lines[i] += "  " + (numbers ? blanks + cells[i] : cells[i] + blanks);
    }
  }
  for (const std::string& line : lines) std::puts(line.substr(0, line.find_last_not_of(' ') + 1).c_str());
  if (shown < result.rows.size()) std::puts("    ...");
}

/// Without the planner's costs, which would take half of each line.
void print_plan(const std::string& plan) {
  std::istringstream lines(plan);
  for (std::string line; std::getline(lines, line);) {
    if (size_t costs = line.find(" (cost="); costs != line.npos)
      line = line.substr(0, costs) + styled(faint, line.substr(line.find(") ", costs) + 2));
    std::printf("    %s\n", line.c_str());
  }
}

void print_tables(const std::vector<host::TableDefinition>& tables) {
  for (const host::TableDefinition& table : tables) {
    std::string columns;
    for (const host::Column& column : table.columns) columns += (columns.empty() ? "" : ", ") + column.name;
    std::string place = table.shard == Cluster::everywhere ? "copied to both shards"
                        : table.shard == 0                 ? "split over both shards"
                                                           : "on shard " + std::to_string(table.shard);
    std::printf("    %-10s %15s  %-23s (%s)\n", table.name.substr(table.name.find('.') + 1).c_str(),
                counted_rows(size_t(table.rows)).c_str(), place.c_str(), columns.c_str());
  }
}

// ---- queries ----

void run_query(host::Server& server, const std::string& sql) {
  print_plan(server.explain_analyze(sql));
  auto start = Clock::now();
  host::Rows result = server.run(sql);
  double seconds = seconds_since(start);
  std::puts("");
  print_first_rows(result);
  std::printf("    %s in %.1f ms\n\n", counted_rows(result.rows.size()).c_str(), 1000 * seconds);
}

/// False if the statement is no SET. The server's reader knows only queries.
bool run_set(host::Server& server, const std::string& sql) {
  static const std::regex set(R"(\s*set\s+([\w.]+)(?:\s*=\s*|\s+to\s+)('?)(.*?)\2\s*;?\s*)", std::regex::icase);
  std::smatch parts;
  if (!std::regex_match(sql, parts, set)) return false;
  server.set(parts[1], parts[3]);
  for (const std::string& notice : server.take_notices()) std::printf("%s\n\n", notice.c_str());
  return true;
}

/// A fault of the engine comes as "... place \nmessage, backtrace: \nframes". Of that, this is the message.
std::string gist_of(const std::string& error) {
  size_t frames = error.find(", backtrace: \n"), place_end = error.find(" \n");
  if (frames == error.npos || place_end > frames) return error;
  return error.substr(place_end + 2, frames - place_end - 2);
}

/// False if the statement fails.
bool show(host::Server& server, const std::string& sql) try {
  std::printf("%s\n\n", styled(bold, sql).c_str());
  if (!run_set(server, sql)) run_query(server, sql);
  return true;
} catch (const host::Error& error) {
  std::fprintf(stderr, "ERROR: %s\n", gist_of(error.message).c_str());
  if (error.message.starts_with("syntax error"))
    std::fputs("HINT: The stand-in server reads only a part of SQL; ./dev run --help says which.\n", stderr);
  std::fputs("\n", stderr);
  return false;
}

/// Takes the option, if it is there, off the front of the arguments.
unsigned take_orders(std::vector<std::string>& arguments) {
  constexpr std::string_view option = "--orders=";
  if (arguments.empty() || !arguments[0].starts_with('-')) return 2'000'000;
  const std::string& given = arguments[0];
  int orders = given.starts_with(option) ? std::atoi(given.c_str() + option.size()) : 0;
  if (orders <= 0) throw std::runtime_error(help);
  arguments.erase(arguments.begin());
  return orders;
}

}  // namespace

int main(int argc, char** argv) try {
  std::setvbuf(stdout, nullptr, _IONBF, 0);  // errors stand where they belong, also in a file
  std::vector<std::string> queries(argv + 1, argv + argc);
  if (std::ranges::count(queries, "--help") > 0) {
    std::fputs(help, stdout);
    return 0;
  }
  unsigned orders = take_orders(queries);

  std::printf("Starting a server and two shards, and filling a shop ... ");
  auto start = Clock::now();
  Cluster cluster;
  std::vector<host::TableDefinition> tables = open_shop(cluster, orders);
  cluster.server.run("SELECT count(*) FROM orders");  // the first query starts the threads and makes the connections
  std::printf("ready after %.1f s.\n\n", seconds_since(start));
  print_tables(tables);
  std::puts("");

  bool all_well = true;
  for (const std::string& sql : queries) all_well &= show(cluster.server, sql);
  if (queries.empty()) {
    for (const auto& [what, sql] : tour) {
      std::printf("-- %s\n", what);
      all_well &= show(cluster.server, sql);
    }
    std::puts("Now one of your own:  ./dev run \"SELECT name, price FROM items ORDER BY price DESC LIMIT 3\"");
  }
  return all_well ? 0 : 1;
} catch (const std::exception& error) {
  std::fprintf(stderr, "%s\n", error.what());
  return 2;
}
