/*
 * Finds the first operand that is not null, for one row or for a column. The column form asks each
 * operand only for the rows that those before it left null, notes which operand supplies each row,
 * and gathers the values at the end. If the first operand fills all wanted rows, its column is the
 * result.
 */
#include "scalar/coalesce.hpp"

#include "column/mutable_column.hpp"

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

/// The rows of `open` in which the column is null.
static Bitmap still_open(const Bitmap& open, const Column& column) {
  const Bitmap& validity = column.validity();
  return make_bitmap(column.len(), [&](size_t i) { return word_or_ones(open, i) & ~word_or_ones(validity, i); });
}

Column ScalarCoalesce::vectorized_eval(const ScalarExecState& state, const Bitmap& mask) const {
  // typ() faults if there are no operands, so input[0] exists below.
  MutableColumn result(typ());
  std::vector<Column> columns = {input[0]->vectorized_eval(state, mask)};
  Bitmap open = still_open(mask, columns[0]);
  if (open.unset() == open.size()) return columns[0].as_type(result.type());

  // A wanted row that no operand fills keeps source 0, whose column is null there.
  std::vector<IndexPair> choice(open.size());  // the operand that a row's value comes from
  for (size_t i = 0; i < choice.size(); i++) choice[i] = {0, uint32_t(i)};
  for (uint32_t k = 1; k < input.size() && open.unset() < open.size(); k++) {
    columns.push_back(input[k]->vectorized_eval(state, open));
    if (columns.back().len() != choice.size()) fault("operands of different length");
    const Bitmap& validity = columns.back().validity();
    // Each step takes the lowest set bit and clears it: bit 3 of word 1 is row 67.
    for (size_t word = 0; word < open.words(); word++)
      for (uint64_t found = open.word(word) & word_or_ones(validity, word); found; found &= found - 1)
        choice[word * 64 + std::countr_zero(found)].source = k;
    open = still_open(open, columns.back());
  }

  // Taken only after the loop, because push_back may move the columns.
  std::vector<const Column*> sources;
  for (const Column& column : columns) sources.push_back(&column);
  result.extend_pairs(choice, sources);
  return result.task_as_column();
}

}  // namespace engine
