// Runs a few queries through the server, the module and the engine over a real storage node, and shows how.

#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <cstdio>

#include "host/server.hpp"
#include "testing/storage_node.hpp"

namespace {

using Clock = std::chrono::steady_clock;

// The clock is steady, so a change of the system's time in between doesn't distort the result.
double seconds_since(Clock::time_point start) { return std::chrono::duration<double>(Clock::now() - start).count(); }

/// The width on a terminal of a text without wide characters.
size_t width(const std::string& text) {
  // Bytes of the form 10xxxxxx continue a UTF-8 character and aren't counted: "Zoë" has four bytes
  // and a width of 3.
  return static_cast<size_t>(std::count_if(text.begin(), text.end(), [](char c) { return (c & 0xC0) != 0x80; }));
}

// Needs a width for each cell, and none smaller than its cell: the subtraction is unsigned and
// would wrap round to a huge count.
void print_line(const std::vector<std::string>& cells, const std::vector<size_t>& widths) {
  std::string line = "   ";
  for (size_t i = 0; i < cells.size(); i++) line += " " + cells[i] + std::string(widths[i] - width(cells[i]) + 1, ' ');
  // Takes off the padding after the last text. If all cells are empty, the search gives npos,
  // which plus 1 is 0, so the whole line goes.
  line.erase(line.find_last_not_of(' ') + 1);
  std::printf("%s\n", line.c_str());
}

void print_table(const host::Rows& result, size_t limit) {
  // The second line stays empty until the widths are known, then gets the dashes.
  std::vector<std::vector<std::string>> lines = {result.columns, {}};
  for (size_t i = 0; i < std::min(limit, result.rows.size()); i++) {
    lines.emplace_back();
    for (const host::Cell& cell : result.rows[i]) lines.back().push_back(cell.value_or("NULL"));
  }
  std::vector<size_t> widths(result.columns.size());
  for (const auto& line : lines)
    for (size_t i = 0; i < line.size(); i++) widths[i] = std::max(widths[i], width(line[i]));
  for (size_t width : widths) lines[1].emplace_back(width, '-');
  for (const auto& line : lines) print_line(line, widths);
}

void show(host::Server& server, const char* sql) {
  // Escape codes go to a terminal only, so that redirected output stays plain text.
  const char *bold = isatty(1) ? "\033[1m" : "", *plain = isatty(1) ? "\033[0m" : "";
  std::printf("\n%s%s%s\n\n%s\n", bold, sql, plain, server.explain_analyze(sql).c_str());
  // The time covers this run alone, neither the one for the plan above nor the printing.
  auto start = Clock::now();
  host::Rows result = server.run(sql);
  double time = seconds_since(start);
  print_table(result, 5);
  std::printf("    %zu rows in %.3f s\n", result.rows.size(), time);
}

}  // namespace

int main() try {
  auto start = Clock::now();
  std::printf("Starting a storage node with 500,000 orders ...");
  // The text has no newline, so without the flush it could stay in the buffer while the node
  // starts.
  std::fflush(stdout);
  StorageNode node;
  // Every value follows from seq, so results can be predicted: row 2 has customer 5831 (15838 %
  // 10007), day 2020-01-03, amount 0.14 and note 'collected'.
  node.run(R"(
    CREATE DATABASE shop;
    CREATE TABLE shop.orders (id INT PRIMARY KEY, customer INT, day DATE, amount DECIMAL(10,2), note VARCHAR(20),
                              KEY (customer));
    INSERT INTO shop.orders
      SELECT seq, seq * 7919 % 10007, '2020-01-01' + INTERVAL seq % 1500 DAY, seq * 7 % 100000 / 100,
             ELT(seq % 4 + 1, 'by bicycle', 'by train', 'collected', NULL)
      FROM shop.seq_1_to_500000;
  )");
  std::printf(" %.1f s\n", seconds_since(start));

  host::Server server;
  server.load(MODULE);
  server.add_shard(1, {node.host, node.port(), node.user, node.password});
  server.create_table({.name = "shop.orders",
                       .columns = {{"id", "int4"},
                                   {"customer", "int4"},
                                   {"day", "date"},
                                   {"amount", "numeric(10,2)"},
                                   {"note", "varchar(20)"}},
                       .shard = 1,
                       .rows = 500'000});
  server.create_table({.name = "shop.customers",
                       .columns = {{"id", "int4"}, {"name", "text"}},
                       .contents = {{"17", "Amara"}, {"42", "Zoë"}, {"99", "Li"}}});

  // Finds ids 1, 1501, 3001 and so on, 334 rows: the day needs a remainder of 0 or 1 by 1500, the
  // note a remainder of 1 by 4.
  show(server, "SELECT id, day, amount * 2 AS double FROM orders WHERE day < '2020-01-03' AND note = 'by train'");
  show(server, "SELECT note, id, amount FROM (SELECT id, amount, note FROM orders) AS o WHERE amount > 999.9");
  show(server,
       "SELECT name, o.id, amount FROM customers,\n"
       "  LATERAL (SELECT id, amount FROM orders WHERE customer = customers.id) AS o WHERE amount > 900");
} catch (const std::exception& error) {
  std::fprintf(stderr, "%s\n", error.what());
  return 1;
}
