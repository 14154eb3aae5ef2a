#pragma once
// Tables as plain rows, and plans over them made by hand: what the answers of plan nodes are checked with.

#include <random>

#include "scalar/variable.hpp"
#include "script.hpp"

namespace engine {

using Types = std::vector<ColumnType>;
using Cell = std::optional<MatValue>;
using Row = std::vector<Cell>;
using Rows = std::vector<Row>;

/// A value from its text: a number, "t" or "f", or the bytes themselves; days or microseconds for dates and times, days
/// for an interval. "null" is null.
Cell cell(ColumnType type, std::string_view text);
/// Rows from their texts, with "|" between the values: `rows_from({INT4, BINARY}, {"1|a", "null|"})`.
Rows rows_from(const Types& types, const std::vector<std::string>& texts);
/// The way back.
std::string cell_text(const Cell& cell);
std::string row_text(const Row& row);
std::vector<std::string> row_texts(const Rows& rows);
/// For answers that come in no order.
std::vector<std::string> sorted_texts(const Rows& rows);

/// Rows of which each column has about `distinct` values, negative ones and the empty text among them, and one null in
/// eight. Texts differ in case and trailing blanks too. Floats are multiples of a quarter, so that their sums are
/// exact.
Rows random_rows(std::mt19937_64& random, const Types& types, size_t count, size_t distinct);

std::vector<DataBlock> blocks_of(const Types& types, const Rows& rows, size_t block_size = 4096);
Rows rows_of(const std::vector<DataBlock>& blocks);
/// Values from hexadecimal digits, with blanks where they help the eye.
Column from_hex(ColumnType type, const std::vector<std::string>& values);

// Expressions.

/// The column with this number, counted from 1.
Expr var(uint64_t attrno, ColumnType type, VarKind kind = VarKind::DirectVar);
Expr literal(ColumnType type, std::string_view text);
/// An operator by its signature: `call("<(int4,int4)", {a, b})`.
Expr call(std::string_view signature, ExprList operands, ColumnType type = ColumnType::BOOL,
          std::string collation = "");

// Tasks.

/// What a source does behind its last block.
enum class Then {
  Ends,
  Fails,    // with the error "source failed"
  Repeats,  // for ever
  Waits,    // without a word, until its reader has gone
};
Task source(const Types& types, std::vector<DataBlock> blocks, Then then = Then::Ends);

/// A task that runs the node over these children and sends columns of the types.
template <class Plan, class... Children>
Task task_of(Plan node, const Types& types, Children... children) {
  Task result = task(std::make_unique<Plan>(std::move(node)));
  result.resultattrs = std::make_shared<Types>(types);
  (result.add(std::move(children)), ...);
  return result;
}

}  // namespace engine
