/*
 * Sets up three related tables by composing one SELECT for each, so no row passes through this
 * program. Small helpers return SQL text, which the create functions splice into a query over
 * {numbers} and hand to the cluster with a definition holding row and distinct counts. Values
 * derive from seq and the table sizes, so tables agree with each other: the price inside an
 * order's amount uses the same formula as the item's own price.
 */
#include "examples/shop.hpp"

#include <algorithm>

using std::string;
using std::to_string;

namespace {

constexpr unsigned orders_per_customer = 20, items = 1000, days = 1096, most_pieces = 5, highest_price = 199;
constexpr unsigned amounts = 587;  // so many products of a price and a number of pieces

const std::vector<string> first_names = {"Amara", "Bruno", "Chen", "Dana", "Emil", "Farah", "Goran", "Hana", "Ines",
                                         "Jonas", "Kofi",  "Lena", "Milo", "Noor", "Otto",  "Priya", "Ravi", "Zoë"};
const std::vector<string> last_names = {"Berg",  "Costa", "Diallo", "Haddad", "Ito",   "Jensen", "Kaya",
                                        "Lopez", "Novak", "Okafor", "Park",   "Rossi", "Weiß"};
const std::vector<string> countries = {"Brazil", "Canada", "Ghana", "India", "Japan", "Norway", "Spain"};
const std::vector<string> colours = {"black", "blue", "green", "grey", "red", "white", "yellow"};
const std::vector<string> goods = {"backpack", "bicycle", "blanket", "chair",  "clock",   "kettle",
                                   "lamp",     "radio",   "scarf",   "teapot", "umbrella"};
const std::vector<string> deliveries = {"collected", "courier", "post"};

// The rows are made by the storage nodes, so these functions give SQL.

/// A number from 0 to `count` - 1 that looks random. Each purpose has numbers of its own.
string dice(const string& purpose, size_t count) {
  return "(CRC32(CONCAT(seq, '" + purpose + "')) % " + to_string(count) + ")";
}

// ELT counts from 1, hence the 1 + before the dice. The first text doubles as the purpose, so two
// lists of one length that begin alike would pick the same positions. Texts are quoted without
// escaping and must not hold an apostrophe; the list must not be empty.
string one_of(const std::vector<string>& texts) {
  string sql = "ELT(1 + " + dice(texts[0], texts.size());
  for (const string& text : texts) sql += ", '" + text + "'";
  return sql + ")";
}

// In SQL * and % bind equally, from the left: item 6 gives 222 % 199 = 23, so a price of 24. The
// item needs its brackets because create_orders passes a sum.
string price_of(const string& item) { return "(1 + (" + item + ") * 37 % " + to_string(highest_price) + ")"; }

/// The planner is told how many different values a column has.
host::Column column(const char* name, const char* type, size_t values) {
  return {.name = name, .type = type, .distinct = double(values)};
}

host::TableDefinition create_customers(Cluster& cluster, unsigned customers) {
  host::TableDefinition table{.name = "shop.customers",
                              .columns = {column("id", "int4", customers),
                                          column("name", "varchar(20)", first_names.size() * last_names.size()),
                                          column("country", "varchar(20)", countries.size())},
                              .primary_key = {"id"},
                              .shard = 1,
                              .rows = double(customers)};
  cluster.create_table(table, "SELECT seq AS id, CONCAT(" + one_of(first_names) + ", ' ', " + one_of(last_names) +
                                  ") AS name, " + one_of(countries) + " AS country FROM {numbers}");
  return table;
}

host::TableDefinition create_items(Cluster& cluster) {
  host::TableDefinition table{
      .name = "shop.items",
      .columns = {column("id", "int4", items), column("name", "varchar(20)", colours.size() * goods.size()),
                  column("price", "int4", highest_price)},
      .primary_key = {"id"},
      .shard = Cluster::everywhere,
      .rows = items};
  cluster.create_table(table, "SELECT seq AS id, CONCAT(" + one_of(colours) + ", ' ', " + one_of(goods) +
                                  ") AS name, " + price_of("seq") + " AS price FROM {numbers}");
  return table;
}

/// Those of three years. The older half is on one shard, the newer half on the other.
host::TableDefinition create_orders(Cluster& cluster, unsigned orders, unsigned customers) {
  // Both partitions take their boundary from this one value, so they stay adjacent if it moves.
  string middle = "2024-07-01";
  host::TableDefinition table{
      .name = "shop.orders",
      .columns = {column("id", "int4", orders), column("day", "date", days), column("customer", "int4", customers),
                  column("item", "int4", items), column("pieces", "int2", most_pieces),
                  column("amount", "int4", amounts), column("delivery", "varchar(10)", deliveries.size())},
      .primary_key = {"id", "day"},
      .indexes = {{"by_customer", {"customer"}}},
      .rows = double(orders),
      .partitioning = {host::Partitioning::Range,
                       "day",
                       {{.name = "shop.old_orders", .shard = 1, .to = middle},
                        {.name = "shop.new_orders", .shard = 2, .from = middle}}}};
  // Both texts are used twice below and give the same number each time within a row, so the amount
  // fits the item and pieces beside it. The pieces have brackets because they are multiplied.
  string item = "1 + " + dice("item", items), pieces = "(1 + " + dice("pieces", most_pieces) + ")";
  // Days rise with seq, which is taken to start at 1. With 2192 orders, rows 1 and 2 fall on
  // 2023-01-01, and row 2192 gets 2191 * 1096 DIV 2192 = 1095 days more, which is 2025-12-31.
  cluster.create_table(table, "SELECT seq AS id, DATE '2023-01-01' + INTERVAL (seq - 1) * " + to_string(days) +
                                  " DIV " + to_string(orders) + " DAY AS day, 1 + " + dice("customer", customers) +
                                  " AS customer, " + item + " AS item, " + pieces + " AS pieces, " + pieces + " * " +
                                  price_of(item) + " AS amount, " + one_of(deliveries) + " AS delivery FROM {numbers}");
  return table;
}

}  // namespace

std::vector<host::TableDefinition> open_shop(Cluster& cluster, unsigned orders) {
  // At least one customer, or dice would take a remainder by 0: 1000 orders give 50 customers, 10
  // give 1.
  unsigned customers = std::max(1u, orders / orders_per_customer);
  return {create_customers(cluster, customers), create_items(cluster), create_orders(cluster, orders, customers)};
}
