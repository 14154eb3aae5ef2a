// Arithmetic on columns of decimals, as its kernels do it: binary forms in, binary forms out.

#include "typ/decimal.hpp"

#include <boost/multiprecision/cpp_dec_float.hpp>
#include <random>

#include "bench.hpp"

using namespace engine;
using Rival = boost::multiprecision::cpp_dec_float_50;

namespace {

constexpr size_t rows = 4096;

struct Column {
  std::vector<uint8_t> bytes;
  std::vector<int32_t> offsets{0};

  void clear() {
    bytes.clear();
    offsets.resize(1);
  }
  Decimal operator[](size_t row) const {
    return Decimal::from_bytes({bytes.data() + offsets[row], size_t(offsets[row + 1] - offsets[row])});
  }
  void push(const Decimal& x) {
    bytes.insert(bytes.end(), x.bytes().begin(), x.bytes().end());
    offsets.push_back(int32_t(bytes.size()));
  }
};

}  // namespace

int main(int argc, char** argv) {
  Bench bench(argc, argv);
  std::mt19937_64 random(1);

  // Amounts of money: one to ten places before the point and two behind it.
  Column left, right, result;
  std::vector<Rival> rival_left, rival_right, rival_result(rows);
  Scope scope;
  auto fill = [&](Column& column, std::vector<Rival>& rival) {
    for (size_t i = 0; i < rows; i++) {
      uint64_t limit = 10;
      for (int places = random() % 10; places > 0; places--) limit *= 10;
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
          for (size_t i = 0; i < rows; i++, scope.reset()) result.push(operation(left[i], right[i], scope));
          keep(result);
        },
        [&] {
          for (size_t i = 0; i < rows; i++) rival_result[i] = rival_operation(rival_left[i], rival_right[i]);
          keep(rival_result);
        });
  };
  compare("column/decimal add", Decimal::add, [](auto& x, auto& y) -> Rival { return x + y; });
  compare("column/decimal multiply", Decimal::mul, [](auto& x, auto& y) -> Rival { return x * y; });
  compare("column/decimal divide", Decimal::div, [](auto& x, auto& y) -> Rival { return x / y; });
}
