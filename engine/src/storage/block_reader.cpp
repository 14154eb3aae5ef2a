/*
 * Turns the rows of an executed statement into blocks of columns. The constructor decides for each
 * pair of field and column how the client library is to convert it, and binds buffers that lie in
 * `fields_`. `next` then has the connection fetch row after row into these same buffers, and
 * `take_row` passes each on to the columns before the next overwrites it. So the statement must
 * have run before a reader is made, and `fields_` must keep its size afterwards. Texts that
 * outgrow their buffers are read again, and the buffers are bound anew.
 */
#include "storage/block_reader.hpp"

#include "column/block_text.hpp"
#include "typ/decimal.hpp"

namespace engine {

namespace {

/// What a field of the binary protocol holds.
enum class Form { Bytes, Int, UInt, Float, Double, Date, Time };
// Indexed by the value of a `Form`, so both lists must keep the same order.
constexpr std::string_view form_names[] = {"Bytes", "Int", "UInt", "Float", "Double", "Date", "Time"};

Form form_of(const MYSQL_FIELD& field) {
  switch (field.type) {
    case MYSQL_TYPE_TINY:
    case MYSQL_TYPE_SHORT:
    case MYSQL_TYPE_INT24:
    case MYSQL_TYPE_LONG:
    case MYSQL_TYPE_YEAR:
      return Form::Int;  // shorter unsigned numbers fit as well
    case MYSQL_TYPE_LONGLONG:
      // An unsigned 64-bit number may exceed int64_t. `buffer_type` accepts this form for no
      // column, so even a small one is refused.
      return field.flags & UNSIGNED_FLAG ? Form::UInt : Form::Int;
    case MYSQL_TYPE_FLOAT:
      return Form::Float;
    case MYSQL_TYPE_DOUBLE:
      return Form::Double;
    case MYSQL_TYPE_DATE:
    case MYSQL_TYPE_DATETIME:
    case MYSQL_TYPE_TIMESTAMP:
      return Form::Date;
    case MYSQL_TYPE_TIME:
      return Form::Time;
    default:
      // Decimals are among these: the protocol sends them as text.
      return Form::Bytes;
  }
}

/// How the client library is to write a field for a column of the type; none if it can't be converted.
std::optional<enum_field_types> buffer_type(Form form, ColumnType type) {
  auto only = [&](Form wanted, enum_field_types buffer) {
    return form == wanted ? std::optional(buffer) : std::nullopt;
  };
  switch (type) {
    case ColumnType::BOOL:
    case ColumnType::INT2:
    case ColumnType::INT4:
    case ColumnType::INT8:
      return only(Form::Int, MYSQL_TYPE_LONGLONG);
    case ColumnType::FLOAT4:
      // Doubles may be narrowed to FLOAT4, but floats don't go into FLOAT8.
      if (form == Form::Double) return MYSQL_TYPE_FLOAT;
      return only(Form::Float, MYSQL_TYPE_FLOAT);
    case ColumnType::FLOAT8:
      return only(Form::Double, MYSQL_TYPE_DOUBLE);
    case ColumnType::DECIMAL:
    case ColumnType::BINARY:
      return only(Form::Bytes, MYSQL_TYPE_STRING);
    case ColumnType::DATE:
    case ColumnType::TIMESTAMP:
    case ColumnType::TIMESTAMPTZ:
      return only(Form::Date, MYSQL_TYPE_DATETIME);
    case ColumnType::TIME:
      return only(Form::Time, MYSQL_TYPE_TIME);
    case ColumnType::INTERVAL:
      return std::nullopt;
  }
  __builtin_unreachable();
}

int32_t day_of(const MYSQL_TIME& time) {
  // Nodes have days like 0000-00-00 and 2024-05-00.
  if (time.month == 0 || time.day == 0) throw Error::internal("date field value out of range");
  return join_day({int32_t(time.year), int32_t(time.month), int32_t(time.day)});
}

int64_t microseconds_of(const MYSQL_TIME& time) {
  // Leaves out the days, which are up to the caller. 23:59:59.999999 gives 86,399,999,999, which
  // needs 64 bits.
  return ((time.hour * 60 + time.minute) * int64_t(60) + time.second) * 1'000'000 + int64_t(time.second_part);
}

}  // namespace

BlockReader::BlockReader(StorageConnection& node, std::span<const ColumnType> types)
    : node_(node), buffers_(node.fields().size()) {
  // All fields are made before the loop takes their addresses, as a growing vector would move
  // them. Those beyond the result's fields get no buffer: their `is_null` stays true.
  for (ColumnType type : types) fields_.emplace_back(type);
  for (size_t i = 0; i < buffers_.size(); i++) {
    MYSQL_BIND& buffer = buffers_[i];
    if (i >= fields_.size()) {
      buffer.flags = MADB_BIND_DUMMY;
      continue;
    }
    Field& field = fields_[i];
    const MYSQL_FIELD& source = node.fields()[i];
    auto type = buffer_type(form_of(source), field.column.type());
    field.fits = type.has_value();
    buffer.buffer_type = type.value_or(MYSQL_TYPE_STRING);  // for the error's text
    // The members of the union share this address, so it serves numbers and times alike.
    buffer.buffer = &field.time;
    buffer.is_null = &field.is_null;
    buffer.length = &field.length;
    if (buffer.buffer_type == MYSQL_TYPE_STRING) {
      // A LONGTEXT declares 4 GB, so a buffer starts with 4096 bytes at most. A longer value
      // arrives cut, but `length` tells its full size.
      field.text.resize(std::min(source.length, 4096ul));
      buffer.buffer = field.text.data();
      buffer.buffer_length = field.text.size();
    }
  }
  node.bind(buffers_);
}

Async<std::optional<DataBlock>> BlockReader::next() {
  constexpr size_t most_rows = 4096;
  for (Field& field : fields_) field.column.reserve(most_rows);
  size_t rows = 0;
  text_size_ = 0;
  co_await node_.read_rows([&] {
    take_row();
    // Looks at the limits after the row is taken, so the one that exceeds the text limit is still
    // in the block. Only BINARY columns count towards that.
    return ++rows < most_rows && text_size_ < full_block_text;
  });
  // A result of exactly 4096 rows ends here on the second call: the first stops before it sees the
  // end.
  if (rows == 0) co_return std::nullopt;
  std::vector<Column> columns;
  for (Field& field : fields_) columns.push_back(field.column.task_as_column());
  co_return DataBlock::from_columns(std::move(columns));
}

void BlockReader::take_row() {
  bool grown = false;  // a buffer has
  auto text_of = [&](const Field& field) {
    // Happens once a row at most, since it makes room for the later fields too.
    if (field.length > field.text.size()) {
      read_long_texts();
      grown = true;
    }
    return field.bytes();
  };
  for (Field& field : fields_) {
    MutableColumn& column = field.column;
    if (field.is_null) {
      column.push_null();
      continue;
    }
    // Comes after the check for null, so a column that can't be converted does no harm until its
    // first value.
    if (!field.fits) refuse(field);
    switch (column.type()) {
      case ColumnType::BOOL:
        column.push(field.integer != 0);
        break;
      case ColumnType::INT2:
        column.push(int16_t(field.integer));
        break;
      case ColumnType::INT4:
        column.push(int32_t(field.integer));
        break;
      case ColumnType::INT8:
        column.push(int64_t(field.integer));
        break;
      case ColumnType::FLOAT4:
        column.push(field.float4);
        break;
      case ColumnType::FLOAT8:
        column.push(field.float8);
        break;
      case ColumnType::DECIMAL:
        scope_.reset();
        column.push(Decimal::from_str(text_of(field), scope_).bytes());
        break;
      case ColumnType::BINARY:
        column.push(text_of(field));
        text_size_ += field.length;
        break;
      case ColumnType::DATE:
        // A DATETIME field loses its time here.
        column.push(day_of(field.time));
        break;
      case ColumnType::TIMESTAMP:
      case ColumnType::TIMESTAMPTZ:
        column.push(day_of(field.time) * microseconds_per_day + microseconds_of(field.time));
        break;
      case ColumnType::TIME:
        if (field.time.neg) throw Error::internal("got negative time from mysql");
        // A node's TIME is a span of up to 838 hours, but the column takes a time of day. So
        // 24:00:00 is refused, whether it comes as a day or as 24 hours.
        if (field.time.day != 0 || field.time.hour > 23) throw Error::internal("time field value out of range");
        column.push(microseconds_of(field.time));
        break;
      case ColumnType::INTERVAL:
        break;  // never fits
    }
  }
  if (grown) node_.bind(buffers_);  // last: with new buffers the client forgets the row and may clear its lengths
}

/// Makes room for all texts of the current row and reads those again that were cut.
void BlockReader::read_long_texts() {
  for (size_t i = 0; i < std::min(fields_.size(), buffers_.size()); i++) {
    Field& field = fields_[i];
    MYSQL_BIND& buffer = buffers_[i];
    if (buffer.buffer_type != MYSQL_TYPE_STRING || field.is_null || field.length <= field.text.size()) continue;
    // Twice the need, so that slightly longer texts in later rows don't each cost another read and
    // bind: 5000 bytes make a buffer of 10,000.
    field.text.resize(field.length * 2);
    buffer.buffer = field.text.data();
    buffer.buffer_length = field.text.size();
    node_.read_field(i, buffer);
  }
}

void BlockReader::refuse(const Field& field) const {
  // The index comes from the address, so `field` must be the element of `fields_` itself, not a
  // copy.
  Form form = form_of(node_.fields()[&field - fields_.data()]);
  // Fields that don't fit were bound as strings, so an unsigned 7 reads "UInt(7)". A text longer
  // than its buffer is shown cut.
  std::string value = std::string(form_names[size_t(form)]) + "(" + field.text.substr(0, field.length) + ")";
  if (field.column.type() == ColumnType::DECIMAL)
    throw Error::internal("not implemented: Cannot convert " + value + " to column with type 'DECIMAL' ");
  throw Error::internal("not implemented: convert " + value + " to column of '" +
                        std::string(name_of(field.column.type())) + "'");
}

}  // namespace engine
