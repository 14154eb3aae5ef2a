#include "scalar/coalesce.hpp"

#include "column/mutable_column.hpp"
#include "scalar/scalar_state.hpp"

namespace engine {

ColumnType ScalarCoalesce::typ() const {
  if (input.empty()) fault("COALESCE without an operand");
  return input[0]->typ();
}

std::optional<MatValue> ScalarCoalesce::eval(const ScalarExecState& state) const {
  for (const Expr& operand : input)
    if (auto value = operand->eval(state)) return value;
  return std::nullopt;
}

Column ScalarCoalesce::vectorized_eval(const ScalarExecState& state, const Bitmap& mask) const {
  size_t rows = state.tuples();
  std::vector<IndexPair> choice(rows);  // the operand that a row's value comes from
  for (size_t i = 0; i < rows; i++) choice[i] = {0, uint32_t(i)};

  std::vector<Column> columns;
  Bitmap open = mask;  // rows that still want a value
  for (uint32_t k = 0; k < input.size(); k++) {
    if (k > 0 && open.unset() == open.size()) break;
    columns.push_back(input[k]->vectorized_eval(state, open));
    const Bitmap& validity = columns.back().validity();
    for (size_t word = 0; k > 0 && word < open.words(); word++)
      for (uint64_t found = open.word(word) & word_or_ones(validity, word); found; found &= found - 1)
        choice[word * 64 + std::countr_zero(found)].source = k;
    open = make_bitmap(rows, [&](size_t i) { return word_or_ones(open, i) & ~word_or_ones(validity, i); });
  }

  if (columns.size() == 1) return columns[0].as_type(typ());
  MutableColumn result(typ());
  std::vector<const Column*> sources;
  for (const Column& column : columns) sources.push_back(&column);
  result.extend_pairs(choice, sources);
  return result.task_as_column();
}

}  // namespace engine
