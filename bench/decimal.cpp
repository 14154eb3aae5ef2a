// Arithmetic on columns of decimals, as its kernels do it: binary forms in, binary forms out.

#include "typ/decimal.hpp"

#include <boost/multiprecision/cpp_dec_float.hpp>
#include <random>

#include "bench.hpp"
#include "column/column.hpp"

using namespace engine;
using Rival = boost::multiprecision::cpp_dec_float_50;

namespace {

// Times add, multiply and divide over two columns of random amounts against Boost's decimal floats
// of 50 digits. fill gives both sides the same numbers, parsed from one text, and compare runs an
// operation over all rows, from the binary forms of left and right into result. All decimals share
// one Scope, which is reset after each row, so a value must be pushed before that.
constexpr size_t rows = 4096;

/// The memory of a DECIMAL column.
struct Decimals {
  // Row i is the bytes from offset i to offset i + 1: values of 4 and 6 bytes have the offsets 0,
  // 4, 10.
  Buffer offsets, data;

  Decimals() { clear(); }
  void clear() {
    offsets.resize(0);
    data.resize(0);
    // The leading 0 must be there even without values, since rows() takes one from the number of
    // offsets.
    push_offset();
  }
  void push(const Decimal& x) {
    data.append(x.bytes().data(), x.bytes().size());
    push_offset();
  }
  void push_offset() {
    int32_t offset = int32_t(data.size());
    offsets.append(&offset, sizeof offset);
  }
  ByteRows rows() const { return {offsets.as<int32_t>(), data.as<char>(), offsets.size() / 4 - 1}; }
};

}  // namespace

int main(int argc, char** argv) {
  Bench bench(argc, argv);
  std::mt19937_64 random(1);

  // Amounts of money: one to ten places before the point and two behind it.
  Decimals left, right, result;
  std::vector<Rival> rival_left, rival_right, rival_result(rows);
  Scope scope;
  auto fill = [&](Decimals& column, std::vector<Rival>& rival) {
    for (size_t i = 0; i < rows; i++) {
      uint64_t limit = 10;
      // Zero to nine rounds: two of them make the limit 1000, for a whole part from 1 to 1000.
      for (int places = random() % 10; places > 0; places--) limit *= 10;
      // The part behind the point is 10 to 99, so it needs no leading zero. The smallest amount is
      // 1.10, so no division is by zero.
      std::string text = std::to_string(1 + random() % limit) + "." + std::to_string(10 + random() % 90);
      column.push(Decimal::from_str(text, scope));
      rival.emplace_back(text);
      scope.reset();
    }
  };
  fill(left, rival_left);
  fill(right, rival_right);

  auto compare = [&](const char* name, auto operation, auto rival_operation) {
    bench.compare(
        name, rows,
        [&] {
          result.clear();
          ByteRows x = left.rows(), y = right.rows();
          for (size_t i = 0; i < rows; i++, scope.reset())
            result.push(operation(Decimal::from_bytes(x[i]), Decimal::from_bytes(y[i]), scope));
          keep(result);
        },
        [&] {
          for (size_t i = 0; i < rows; i++) rival_result[i] = rival_operation(rival_left[i], rival_right[i]);
          keep(rival_result);
        });
  };
  // In Boost x + y is an expression yet to be computed; the return type Rival makes it a number.
  compare("column/decimal add", Decimal::add, [](auto& x, auto& y) -> Rival { return x + y; });
  compare("column/decimal multiply", Decimal::mul, [](auto& x, auto& y) -> Rival { return x * y; });
  compare("column/decimal divide", Decimal::div, [](auto& x, auto& y) -> Rival { return x / y; });
}
