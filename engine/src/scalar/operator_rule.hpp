#pragma once
// How a rule becomes an operator. A rule says what one row means: it is a function of two values that never fails.
// Where some values have no result, the rule also tells which, and raises the fault for them:
//
//   struct Quotient {
//     int operator()(int a, int b) const;
//     static bool refuses(int a, int b);
//     [[noreturn]] static void raise(int a, int b);
//   };

#include <emmintrin.h>

#include <concepts>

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

// The helpers of `run_shape` must become part of it, or its clones would share the slowest version of them.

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
template <class Rule, class L, class R, Shape shape>
[[gnu::target_clones("avx2", "default")]] void run_shape(const BinaryRows& rows) {
  const L* left = static_cast<const L*>(rows.left);
  const R* right = static_cast<const R*>(rows.right);
  L left_constant = shape == Shape::ConstantColumn ? *left : L{};
  R right_constant = shape == Shape::ColumnConstant ? *right : R{};
  auto apply = [&](auto f, size_t i) {
    return f(shape == Shape::ConstantColumn ? left_constant : left[i],
             shape == Shape::ColumnConstant ? right_constant : right[i]);
  };

  if constexpr (requires { Rule::refuses(left_constant, right_constant); }) {
    for_each_word(
        rows.count, [&](size_t i) { return apply(Rule::refuses, i); },
        [&](size_t word, uint64_t refused) {
          refused &= word_or_ones(rows.validity, word) & word_or_ones(rows.mask, word);
          if (refused) apply(Rule::raise, word * 64 + std::countr_zero(refused));
        });
  }

  using Out = std::invoke_result_t<Rule, L, R>;
  if constexpr (std::same_as<Out, bool>) {
    auto* out = static_cast<uint64_t*>(rows.result);
    for_each_word(
        rows.count, [&](size_t i) { return apply(Rule(), i); }, [&](size_t word, uint64_t bits) { out[word] = bits; });
  } else {
    auto* __restrict out = static_cast<Out*>(rows.result);
    for (size_t i = 0; i < rows.count; i++) out[i] = apply(Rule(), i);
  }
}

template <class Rule, class L, class R>
void run_rule(const BinaryRows& rows) {
  switch (rows.shape) {
    case Shape::ColumnConstant:
      return run_shape<Rule, L, R, Shape::ColumnConstant>(rows);
    case Shape::ConstantColumn:
      return run_shape<Rule, L, R, Shape::ConstantColumn>(rows);
    case Shape::Columns:
      return run_shape<Rule, L, R, Shape::Columns>(rows);
  }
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

std::string signature_of(std::string_view symbol, ColumnType left, ColumnType right);

template <class L, class R, class Out>
BinaryOp binary_op(std::string name, std::string_view symbol, CheckOrder order, void (*run)(const BinaryRows&)) {
  constexpr ColumnType left = column_type<L>, right = column_type<R>;
  return {std::move(name), signature_of(symbol, left, right), left, right, column_type<Out>, order, run};
}

}  // namespace engine
