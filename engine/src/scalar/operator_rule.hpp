#pragma once
// How a rule over values of fixed width becomes an operator. A rule says what one row means: it is a function of two
// values that never fails. Where some values have no result, the rule also tells which, and raises the fault for them:
//
//   struct Quotient {
//     int operator()(int a, int b) const;
//     static bool refuses(int a, int b);
//     static void raise(int a, int b);
//   };

#include <emmintrin.h>

#include <concepts>

#include "clones.hpp"
#include "scalar/operator_binary.hpp"

namespace engine {

/// The type of a column whose rows are of a C++ type.
template <class T>
inline constexpr ColumnType column_type = [] {
  if constexpr (std::same_as<T, bool>) return ColumnType::BOOL;
  if constexpr (std::same_as<T, int16_t>) return ColumnType::INT2;
  if constexpr (std::same_as<T, int32_t>) return ColumnType::INT4;
  if constexpr (std::same_as<T, int64_t>) return ColumnType::INT8;
  if constexpr (std::same_as<T, float>) return ColumnType::FLOAT4;
  if constexpr (std::same_as<T, double>) return ColumnType::FLOAT8;
  if constexpr (std::same_as<T, Date>) return ColumnType::DATE;
  if constexpr (std::same_as<T, Time>) return ColumnType::TIME;
  if constexpr (std::same_as<T, Timestamp>) return ColumnType::TIMESTAMP;
  if constexpr (std::same_as<T, TimestampTz>) return ColumnType::TIMESTAMPTZ;
  if constexpr (std::same_as<T, Interval>) return ColumnType::INTERVAL;
}();

/// What the loops run over: plain arrays, or one element for a constant.
struct Elements {
  const void *left, *right;
  size_t rows;
  const Bitmap &validity, &mask;
  void* result;  // BOOL: one bit per row, in whole words
};

/// Runs the loop for these operands. The result is of type `result`.
Column run_loop(const Operand& left, const Operand& right, const BinaryInput& input, ColumnType result,
                void (*const (&loops)[3])(const Elements&));

// The helpers of `loop` must become part of it, or its clones would share the slowest version of them.

/// Packs 64 truth values, `truth(0)` to `truth(63)`, into a word.
template <class Truth>
[[gnu::always_inline]] inline uint64_t pack_word(Truth truth) {
  // The compiler turns the first loop into vector comparisons. It finds no good way to gather their bits by itself.
  alignas(16) uint8_t bytes[64];
  for (size_t i = 0; i < 64; i++) bytes[i] = truth(i);
  uint64_t word = 0;
  for (int i = 0; i < 64; i += 16) {
    __m128i lowest_to_highest = _mm_slli_epi16(_mm_load_si128(reinterpret_cast<const __m128i*>(bytes + i)), 7);
    word |= uint64_t(uint32_t(_mm_movemask_epi8(lowest_to_highest))) << i;
  }
  return word;
}

/// Calls `use(word, bits)` with the truth of each 64 rows.
template <class Truth, class Use>
[[gnu::always_inline]] inline void for_each_word(size_t rows, Truth truth, Use use) {
  size_t word = 0;
  for (; word < rows / 64; word++) use(word, pack_word([&](size_t i) { return truth(word * 64 + i); }));
  uint64_t bits = 0;
  for (size_t i = word * 64; i < rows; i++) bits |= uint64_t(truth(i)) << i % 64;
  if (rows % 64) use(word, bits);
}

/// Null rows and rows that nobody asked for are computed like all others: that costs less than telling them apart.
/// `raise` throws, which a cloned function may do only because `run_loop` calls it through a pointer (clones.hpp).
template <class Rule, class L, class R, bool left_constant, bool right_constant>
ALSO_FOR("avx2")
void loop(const Elements& in) {
  size_t rows = in.rows;  // a result that is written might be this number, for all the compiler knows
  const L* left = static_cast<const L*>(in.left);
  const R* right = static_cast<const R*>(in.right);
  L first_left = left_constant ? *left : L{};
  R first_right = right_constant ? *right : R{};
  auto apply = [&](auto f, size_t i) {
    return f(left_constant ? first_left : left[i], right_constant ? first_right : right[i]);
  };

  if constexpr (requires { Rule::refuses(first_left, first_right); }) {
    for_each_word(
        rows, [&](size_t i) { return apply(Rule::refuses, i); },
        [&](size_t word, uint64_t refused) {
          refused &= word_or_ones(in.validity, word) & word_or_ones(in.mask, word);
          if (refused) apply(Rule::raise, word * 64 + std::countr_zero(refused));
        });
  }

  using Out = std::invoke_result_t<Rule, L, R>;
  if constexpr (std::same_as<Out, bool>) {
    auto* out = static_cast<uint64_t*>(in.result);
    for_each_word(
        rows, [&](size_t i) { return apply(Rule(), i); }, [&](size_t word, uint64_t bits) { out[word] = bits; });
  } else {
    auto* __restrict out = static_cast<Out*>(in.result);
    for (size_t i = 0; i < rows; i++) out[i] = apply(Rule(), i);
  }
}

template <class Rule, class L, class R>
Column run_rule(const Operand& left, const Operand& right, const BinaryInput& input) {
  return run_loop(left, right, input, column_type<std::invoke_result_t<Rule, L, R>>,
                  {loop<Rule, L, R, false, false>, loop<Rule, L, R, false, true>, loop<Rule, L, R, true, false>});
}
template <class Rule, class L, class R>
Column run_rule(const BinaryInput& input) {
  return run_rule<Rule, L, R>(input.left, input.right, input);
}

/// Calls `f.operator()<L, R>()` for every pair of the types.
template <class... T, class F>
void for_each_pair(F f) {
  auto with_left = [&]<class L>() { (f.template operator()<L, T>(), ...); };
  (with_left.template operator()<T>(), ...);
}

/// "i4" for int32_t.
template <class T>
std::string code_of() {
  return (std::integral<T> ? "i" : "f") + std::to_string(sizeof(T));
}

template <class L, class R, class Out>
BinaryOp binary_op(std::string name, std::string_view symbol, CheckOrder order, Column (*run)(const BinaryInput&)) {
  constexpr ColumnType left = column_type<L>, right = column_type<R>;
  return {std::move(name), signature_of(symbol, left, right), left, right, column_type<Out>, order, run};
}

}  // namespace engine
