// What `./dev run` and `./dev psql` start: a cluster with a small shop in it, and queries over that. `help` below says
// how it is used.

#include <signal.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <charconv>
#include <chrono>
#include <cstdio>
#include <fstream>
#include <sstream>

#include "testing/cluster/cluster.hpp"

namespace {

constexpr const char* help = R"(usage: ./dev run [--orders=N] [STATEMENT...]
       ./dev psql [--orders=N] [OPTION...]

Starts PostgreSQL with the module and two shards, and fills a shop with N orders (2,000,000).

`run` shows for each query how it ran and its first rows. Without statements, it gives a tour. Settings hold for the
statements after them; this runs without the engine:

    ./dev run "SET extension.enable_custom_planner = off" "SELECT count(*) FROM orders"

`psql` opens psql there with the given options, or has it run what comes from its standard input.
)";

// A step of the tour: `what` is printed as a comment line above the statement.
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

// Limits only what is printed. The whole result is still fetched, timed and counted.
constexpr size_t rows_shown = 10;

// ---- the terminal ----

using Clock = std::chrono::steady_clock;

double seconds_since(Clock::time_point start) { return std::chrono::duration<double>(Clock::now() - start).count(); }

// The escape codes go only to a terminal, so a file or a pipe gets the plain text.
std::string bold(const std::string& text) { return isatty(STDOUT_FILENO) ? "\033[1m" + text + "\033[0m" : text; }

/// Of a text without wide characters.
size_t width_of(const std::string& text) {
  // Counts the bytes that do not continue a UTF-8 character: "é" has two bytes, of which the
  // second is `10xxxxxx`, and so counts as 1.
  return std::ranges::count_if(text, [](char c) { return (c & 0xC0) != 0x80; });
}

bool is_number(const std::string& text) {
  double number;
  // The whole text must be used up: "12.5" is, while "2024-02-29" stops after 2024 and is no
  // number. An empty text counts as one, since there is nothing left over.
  return std::from_chars(text.data(), text.data() + text.size(), number).ptr == text.data() + text.size();
}

/// Numbers stand to the right, all else to the left.
void print_first_rows(const Rows& result) {
  size_t shown = std::min(rows_shown, result.rows.size());
  // Two lines for the heading and the rule, then one for each row. These two blanks and the two
  // before each column make the indent of four that the other output has.
  std::vector<std::string> lines(2 + shown, "  ");
  for (size_t column = 0; column < result.columns.size(); column++) {
    // The second cell is the rule. It stays empty until the width of the column is known.
    std::vector<std::string> cells = {result.columns[column], ""};
    bool numbers = true;
    for (size_t row = 0; row < shown; row++) {
      const Cell& cell = result.rows[row][column];
      cells.push_back(cell.value_or("NULL"));
      // A null does not decide the side, so a column with only nulls, or without rows, stands to
      // the right.
      numbers = numbers && (!cell || is_number(*cell));
    }
    size_t width = width_of(std::ranges::max(cells, {}, width_of));
    cells[1].assign(width, '-');
    for (size_t i = 0; i < lines.size(); i++) {
      // `width` is that of the widest cell, so the difference cannot fall below zero.
      std::string blanks(width - width_of(cells[i]), ' ');
      lines[i] += "  " + (numbers ? blanks + cells[i] : cells[i] + blanks);
    }
  }
  // Cuts the blanks that fill up a last column standing to the left. If a line is all blanks,
  // `npos + 1` is 0 and an empty line remains.
  for (const std::string& line : lines) std::puts(line.substr(0, line.find_last_not_of(' ') + 1).c_str());
  if (shown < result.rows.size()) std::puts("    ...");
}

// ---- the shop ----

void open_shop(Cluster& cluster, const std::string& orders) {
  std::stringstream shop;
  shop << std::ifstream(SHOP_SQL).rdbuf();
  // The setting stands before the script, so it holds when the script's statements run.
  cluster.session.run("SET shop.orders = " + orders + ";" + shop.str());
  // The numbers are those of the shards. They have to agree with what `tables` tells the user.
  cluster.place("customers", {1});
  cluster.place("items", {Cluster::everywhere});
  cluster.place("orders", {1, 2});
}

constexpr const char* tables = R"(
    customers  on shard 1              (id, name, country)
    items      copied to both shards   (id, name, price)
    orders     split over both shards  (id, day, customer, item, pieces, amount, delivery)

)";

/// Takes the option, if it is there, off the front of the arguments.
std::string take_orders(std::vector<std::string>& arguments) {
  const std::string option = "--orders=";
  // Only the first argument is looked at. "--orders=500" gives "500" and is removed; further back,
  // `run` refuses it as an option and `psql` gets it passed on.
  if (arguments.empty() || !arguments[0].starts_with(option)) return "2000000";
  std::string orders = arguments[0].substr(option.size());
  arguments.erase(arguments.begin());
  return orders;
}

// ---- ./dev run ----

bool is_query(const std::string& sql) {
  std::string word;
  std::istringstream(sql) >> word;
  // `tolower` is undefined for negative values, which a plain `char` can have, hence the unsigned
  // parameter.
  std::ranges::transform(word, word.begin(), [](unsigned char c) { return std::tolower(c); });
  return word == "select" || word == "with" || word == "values" || word == "table" || word.starts_with('(');
}

/// A fault of the engine comes as "... place \nmessage, backtrace: \nframes". Of that, this is the message.
std::string gist_of(const std::string& error) {
  // The mark for the backtrace itself contains " \n", so once it is found, `place_end` is found
  // too. If that lies behind `frames`, there is no place in front, and the text is returned whole.
  // From "a.cpp \nbad, backtrace: \n..." comes "bad".
  size_t frames = error.find(", backtrace: \n"), place_end = error.find(" \n");
  if (frames == error.npos || place_end > frames) return error;
  return error.substr(place_end + 2, frames - place_end - 2);
}

/// False if the statement fails.
bool show(Session& session, const std::string& sql) try {
  std::printf("%s\n\n", bold(sql).c_str());
  // ANALYZE runs the query too, so a query runs twice, and this run is not in the time shown
  // below. A plain INSERT or SET does not count as a query and runs once.
  if (is_query(sql)) std::printf("%s\n", session.text("EXPLAIN (ANALYZE, COSTS off) " + sql).c_str());
  auto start = Clock::now();
  Rows result = session.run(sql);
  double seconds = seconds_since(start);
  for (const std::string& notice : session.take_notices()) std::printf("%s\n\n", notice.c_str());
  // A statement without columns, such as SET, has no table to print.
  if (result.columns.empty()) return true;
  print_first_rows(result);
  std::printf("    %zu row%s in %.1f ms\n\n", result.rows.size(), result.rows.size() == 1 ? "" : "s", 1000 * seconds);
  return true;
} catch (const SqlError& error) {
  // Only errors of the server end here, and the next statement can go on. Others pass through to
  // `main`, which ends the program.
  std::fprintf(stderr, "ERROR: %s\n\n", gist_of(error.what()).c_str());
  return false;
}

int run(Session& session, const std::vector<std::string>& statements) {
  bool all_well = true;
  // `&=` evaluates its right side in any case, so the statements after a failed one still run.
  // They share the session, which is why settings last.
  for (const std::string& sql : statements) all_well &= show(session, sql);
  if (statements.empty()) {
    for (const auto& [what, sql] : tour) {
      std::printf("-- %s\n", what);
      all_well &= show(session, sql);
    }
    std::puts("Now one of your own:  ./dev run \"SELECT name, price FROM items ORDER BY price DESC LIMIT 3\"");
    std::puts("or many of them:      ./dev psql");
  }
  return all_well ? 0 : 1;
}

// ---- ./dev psql ----

int run_psql(const std::string& address, std::vector<std::string> options) {
  // The program name has to be the first argument. The user's options follow the address.
  options.insert(options.begin(), {"psql", "--dbname=" + address});
  std::vector<char*> arguments;
  // These pointers lead into the strings of `options`, which must not change until psql has
  // started.
  for (std::string& option : options) arguments.push_back(option.data());
  arguments.push_back(nullptr);
  signal(SIGINT, SIG_IGN);  // Ctrl-C is for psql, which takes it for a query's cancel
  posix_spawnattr_t attributes;
  posix_spawnattr_init(&attributes);
  sigset_t with_default;
  sigemptyset(&with_default);
  // A signal that is ignored stays so in a started program. Without this, psql would not get
  // Ctrl-C either; the flag set below makes the set count.
  sigaddset(&with_default, SIGINT);
  posix_spawnattr_setsigdefault(&attributes, &with_default);
  posix_spawnattr_setflags(&attributes, POSIX_SPAWN_SETSIGDEF);
  pid_t psql;
  // This call returns its error number and does not set `errno`, so `failure` itself goes into the
  // exception.
  int failure = posix_spawnp(&psql, "psql", nullptr, &attributes, arguments.data(), environ), status = 0;
  posix_spawnattr_destroy(&attributes);
  if (failure) throw std::system_error(failure, std::generic_category(), "psql");
  // The cluster belongs to `main` and must last as long as psql does, so this waits for its end.
  // If a signal ended psql, there is no exit code, and 1 is returned.
  waitpid(psql, &status, 0);
  return WIFEXITED(status) ? WEXITSTATUS(status) : 1;
}

}  // namespace

int main(int argc, char** argv) try {
  std::setvbuf(stdout, nullptr, _IONBF, 0);  // errors stand where they belong, also in a file
  std::vector<std::string> arguments(argv + 1, argv + argc);
  bool psql = !arguments.empty() && arguments[0] == "psql";
  // Help that was asked for is a success; a call without arguments gets the same text but the
  // status 2.
  if (arguments.empty() || arguments == std::vector<std::string>{"run", "--help"}) {
    std::fputs(help, stdout);
    return arguments.empty() ? 2 : 0;
  }
  arguments.erase(arguments.begin());
  std::string orders = take_orders(arguments);
  // To the server, a mistyped option is a comment.
  auto is_option = [](const std::string& text) { return text.starts_with("--") && text.find('\n') == text.npos; };
  // Looked at before the cluster starts, so a typing error costs no waiting. A comment with a line
  // break, as in "-- all\nSELECT 1", may have a statement after it and is let through.
  if (!psql && std::ranges::any_of(arguments, is_option)) {
    std::fputs(help, stderr);
    return 2;
  }

  // If psql reads from a file or a pipe, its output may be read by a program too, so nothing is
  // added to it.
  bool tell_progress = !psql || isatty(STDIN_FILENO);
  if (tell_progress) std::printf("Starting PostgreSQL and two shards, and filling a shop ... ");
  auto start = Clock::now();
  // Lives until `main` returns, thus through all statements or the whole psql session.
  Cluster cluster;
  open_shop(cluster, orders);
  if (tell_progress) std::printf("ready after %.1f s.\n%s", seconds_since(start), tables);
  return psql ? run_psql(cluster.server.address(), arguments) : run(cluster.session, arguments);
} catch (const std::exception& error) {
  std::fprintf(stderr, "%s\n", error.what());
  // Sets a failure of the demo itself apart from a failed statement, for which `run` returns 1.
  return 2;
}
