#include "src/delivery.hpp"

#include <algorithm>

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
  bool fits = type && type->to_datum && type->type == column.atttype;
  visit(kind_of(column.atttype), [&]<class T>() {
    auto&& rows = column.typed_array<T>();
    for (size_t i = 0; i < column.len(); i++) {
      if (!set_or_absent(column.validity(), i)) continue;
      Value value{column.atttype, T(rows[i])};
      static_assert(std::is_trivially_destructible_v<Value>);
      if (!fits) wrong_type(value, wanted.atttypid);
      datums[i] = {type->to_datum(value, wanted.atttypmod), false};
    }
  });
}

}  // namespace

void deliver(const DataBlock& block, BatchContext* context) {
  if (!context->attrs || !context->buf || !context->nulls)
    throw Error::internal("Invalid agurment batch context: " + debug_text(*context));
  size_t columns = std::min(context->size, block.columns.size());
  size_t rows = block.num_rows();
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
