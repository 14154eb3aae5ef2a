/*
 * Passes the rows of a column-wise block to the host's callback one at a time. `deliver` checks
 * the context and the block's shape, lets `make_datums` convert column after column, and then
 * copies each row into the context's arrays and calls the callback. The arrays are the same for
 * all rows, so a row has to be consumed before the callback returns.
 */
#include "src/delivery.hpp"

#include "error.hpp"
#include "src/sys/setjump.hpp"
#include "src/types.hpp"

namespace engine {

namespace {

[[noreturn]] void wrong_type(const Value& value, Oid wanted) {
  throw Error::internal("transform value " + debug_text(value) + " into datum with typid: " + std::to_string(wanted));
}

std::string debug_text(const BatchContext& context) {
  auto text = [](const void* pointer) { return pointer ? std::to_string(uintptr_t(pointer)) : std::string("null"); };
  return "BatchContext { attrs: " + text(context.attrs) + ", buf: " + text(context.buf) +
         ", nulls: " + text(context.nulls) + ", size: " + std::to_string(context.size) +
         ", extra: " + text(context.extra) + ", timeout: " + (context.timeout ? "true" : "false") + " }";
}

struct NullableDatum {
  Datum value = 0;
  bool isnull = true;
};

/// To be called inside `host_call`, so it owns nothing.
void make_datums(const Column& column, const FormData_pg_attribute& wanted, NullableDatum* datums) {
  const HostType* type = find_host_type(wanted.atttypid);
  // Having a converter isn't enough: the column must also hold the engine's type that belongs to
  // the wanted one, or `to_datum` would get a value of another kind.
  bool fits = type && type->to_datum && type->type == column.atttype;
  visit(kind_of(column.atttype), [&]<class T>() {
    auto&& rows = column.typed_array<T>();
    for (size_t i = 0; i < column.len(); i++) {
      // A row that is skipped keeps the null that `NullableDatum` starts with. The type is checked
      // after this, so a column of another type still passes if all its values are null.
      if (!set_or_absent(column.validity(), i)) continue;
      Value value{column.atttype, T(rows[i])};
      // An ERROR in `to_datum` jumps over this value, and its destructor wouldn't run.
      static_assert(std::is_trivially_destructible_v<Value>);
      if (!fits) wrong_type(value, wanted.atttypid);
      datums[i] = {type->to_datum(value, wanted.atttypmod), false};
    }
  });
}

}  // namespace

void deliver(const DATABLOCK& output, BatchContext* context) {
  if (!context->attrs || !context->buf || !context->nulls)
    throw Error::internal("Invalid agurment batch context: " + debug_text(*context));
  if (output.number != 0)
    throw Error::internal("a block with the number " + std::to_string(output.number) + " has reached the server");
  const DataBlock& block = output.block;
  size_t columns = context->size, rows = block.num_rows();
  // This comes before the check of the columns, so an empty block may have any number of them.
  if (rows == 0) return;
  // The host would take what is left over from an earlier row for the missing values, pointers too.
  if (block.columns.size() < columns)
    throw Error::internal("a block of " + std::to_string(block.columns.size()) + " columns where the server expects " +
                          std::to_string(columns));
  // It owns memory and therefore lives outside the trap. With 10 rows, row 2 of column 1 is at 1 *
  // 10 + 2 = 12.
  std::vector<NullableDatum> datums(columns * rows);  // column by column

  // One trap for the whole block: the host makes values and keeps rows, and may fail at each.
  host_call([&] {
    for (size_t j = 0; j < columns; j++) make_datums(block.columns[j], context->attrs[j], datums.data() + j * rows);
    for (size_t i = 0; i < rows; i++) {
      for (size_t j = 0; j < columns; j++) {
        context->buf[j] = datums[j * rows + i].value;
        context->nulls[j] = datums[j * rows + i].isnull;
      }
      if (!context->cb) fault("rows come in, and there is no callback");
      if (!context->cb(context))
        throw Error::internal("The callback function failed to consume extension output tuples");
    }
  });
}

}  // namespace engine
