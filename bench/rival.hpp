#pragma once
// The rival of whole operators and queries: DuckDB with 8 threads, and the tables that both sides work on.
//
//   t  10,000,000 rows: k int8 (a million values), s int4 (a thousand), v float8, n text (a million)
//   d   1,000,000 rows: k int8 (each of t's once), w int4

#include <cstdint>
#include <functional>
#include <string>

/// The rival's hash of a number, of which the tables are made.
constexpr uint64_t scatter(uint64_t x) {
  for (int round = 0; round < 2; round++) x = (x ^ x >> 32) * 0xd6e8feb86659fd93;
  return x ^ x >> 32;
}

struct RowOfT {
  static constexpr size_t rows = 10'000'000;
  int64_t k;
  int32_t s;
  double v;
  std::string n;

  explicit RowOfT(uint64_t i)
      : k(scatter(i) % 1'000'000),
        s(scatter(i + 7) % 1000),
        v(double(scatter(i + 13) % 100'000) / 7),
        n("name" + std::to_string(scatter(i + 3) % 1'000'000)) {}
};

struct RowOfD {
  static constexpr size_t rows = 1'000'000;
  int64_t k;
  int32_t w;

  explicit RowOfD(uint64_t i) : k(i), w(scatter(i) % 100) {}
};

/// Has the rival run statements; the first call makes its tables. Gives the first value of the last answer, or 0.
double ask_rival(const std::string& sql);

/// Has the rival run a query whose rows begin with an int8 and a float8, and shows these to `receive`.
void read_from_rival(const std::string& sql, const std::function<void(int64_t, double)>& receive);
