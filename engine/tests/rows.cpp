#include "rows.hpp"

#include <charconv>

#include "scalar/function_register.hpp"
#include "typ/decimal.hpp"

namespace engine {

Cell cell(ColumnType type, std::string_view text) {
  if (text == "null") return std::nullopt;
  Scope scope;
  if (type == ColumnType::DECIMAL) text = Decimal::from_str(text, scope).bytes();
  return visit(kind_of(type), [&]<class T>() -> MatValue {
    if constexpr (std::is_same_v<T, std::string_view>) {
      return {type, std::string(text)};
    } else if constexpr (std::is_same_v<T, bool>) {
      return {type, text == "t"};
    } else if constexpr (std::is_same_v<T, Interval>) {
      return {type, Interval{0, std::stoi(std::string(text)), 0}};
    } else {
      T number{};
      auto [end, error] = std::from_chars(text.begin(), text.end(), number);
      if (error != std::errc() || end != text.end()) fault("no number: " + std::string(text));
      return {type, number};
    }
  });
}

Rows rows_from(const Types& types, const std::vector<std::string>& texts) {
  Rows rows;
  for (std::string_view rest : texts) {
    Row& row = rows.emplace_back();
    for (ColumnType type : types) {
      std::string_view text = rest.substr(0, rest.find('|'));
      row.push_back(cell(type, text));
      rest.remove_prefix(std::min(rest.size(), text.size() + 1));
    }
  }
  return rows;
}

std::string cell_text(const Cell& cell) {
  if (!cell) return "null";
  auto text = [&]<class T>(const T& value) -> std::string {
    if constexpr (std::is_same_v<T, std::string>) {
      return cell->type == ColumnType::DECIMAL ? Decimal::from_bytes(value).to_char_vec() : value;
    } else if constexpr (std::is_same_v<T, bool>) {
      return value ? "t" : "f";
    } else if constexpr (std::is_same_v<T, Interval>) {
      return value == Interval{0, value.day, 0} ? std::to_string(value.day) : debug_text(*cell);
    } else {
      char digits[32];
      return {digits, std::to_chars(digits, std::end(digits), value).ptr};
    }
  };
  return std::visit(text, cell->payload);
}

std::string row_text(const Row& row) {
  std::string text;
  for (size_t i = 0; i < row.size(); i++) text += (i > 0 ? "|" : "") + cell_text(row[i]);
  return text;
}

std::vector<std::string> row_texts(const Rows& rows) {
  std::vector<std::string> texts;
  for (const Row& row : rows) texts.push_back(row_text(row));
  return texts;
}

std::vector<std::string> sorted_texts(const Rows& rows) {
  std::vector<std::string> texts = row_texts(rows);
  std::ranges::sort(texts);
  return texts;
}

/// The text of value `number` of a type.
static std::string nth_value(ColumnType type, size_t number) {
  int64_t with_sign = number % 3 == 1 ? -int64_t(number) : int64_t(number);
  switch (type) {
    case ColumnType::BOOL:
      return number % 2 ? "t" : "f";
    case ColumnType::INT2:
      return std::to_string(int16_t(with_sign));
    case ColumnType::FLOAT4:
    case ColumnType::FLOAT8:
    case ColumnType::DECIMAL:
      return std::to_string(with_sign / 4.0);
    case ColumnType::TIME:
      return std::to_string(number);
    case ColumnType::BINARY:
      return number == 0 ? ""
                         : (number % 3 == 1 ? "A" : "a") + std::to_string(number / 3) + (number % 3 == 2 ? " " : "");
    default:
      return std::to_string(with_sign);
  }
}

Rows random_rows(std::mt19937_64& random, const Types& types, size_t count, size_t distinct) {
  Rows rows(count);
  for (Row& row : rows)
    for (ColumnType type : types)
      row.push_back(random() % 8 ? cell(type, nth_value(type, random() % distinct)) : Cell());
  return rows;
}

std::vector<DataBlock> blocks_of(const Types& types, const Rows& rows, size_t block_size) {
  std::vector<DataBlock> blocks;
  for (size_t first = 0; first < rows.size(); first += block_size) {
    std::vector<Column> columns;
    for (size_t j = 0; j < types.size(); j++) {
      MutableColumn column(types[j]);
      for (size_t i = first; i < std::min(rows.size(), first + block_size); i++)
        fill_builder_with_value(column, lend(rows[i].at(j)));
      columns.push_back(column.task_as_column());
    }
    blocks.push_back(DataBlock::from_columns(std::move(columns)));
  }
  return blocks;
}

Rows rows_of(const std::vector<DataBlock>& blocks) {
  Rows rows;
  for (const DataBlock& block : blocks)
    for (size_t i = 0; i < block.num_rows(); i++) {
      Row& row = rows.emplace_back();
      for (const Column& column : block.columns) {
        if (column.len() != block.num_rows()) fault("columns of different length");
        row.push_back(materialize(column.row(i)));
      }
    }
  return rows;
}

Column from_hex(ColumnType type, const std::vector<std::string>& values) {
  MutableColumn column(type);
  for (std::string digits : values) {
    if (digits == "null") {
      column.push_null();
      continue;
    }
    std::erase(digits, ' ');
    std::string bytes;
    for (size_t i = 0; i < digits.size(); i += 2) bytes += char(std::stoi(digits.substr(i, 2), nullptr, 16));
    column.push(std::string_view(bytes));
  }
  return column.task_as_column();
}

Expr var(uint64_t attrno, ColumnType type, VarKind kind) { return std::make_shared<Variable>(type, kind, attrno); }

Expr literal(ColumnType type, std::string_view text) {
  return std::make_shared<Constant>(lend(cell(type, text)), type);
}

Expr call(std::string_view signature, ExprList operands, ColumnType type, std::string collation) {
  const ScalarConstructor* make = lookup_scalar_func(signature);
  if (!make) fault("no operator " + std::string(signature));
  return (*make)(std::move(operands), type, std::move(collation));
}

Task source(const Types& types, std::vector<DataBlock> blocks, Then then) {
  Task result = task([blocks = std::move(blocks), then](PlanExecuteContext& ctx) -> Async<void> {
    do {
      for (const DataBlock& block : blocks) co_await send(ctx, block);
    } while (then == Then::Repeats);
    if (then == Then::Fails) throw Error::internal("source failed");
    if (then == Then::Ends) co_return;
    Channel<TaskOutput> silent(1);
    co_await next_output(ctx, silent.receiver);
  });
  result.resultattrs = std::make_shared<Types>(types);
  return result;
}

}  // namespace engine
