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

}  // namespace

void deliver(const DataBlock& block, BatchContext* context) {
  if (!context->attrs || !context->buf || !context->nulls)
    throw Error::internal("Invalid agurment batch context: " + debug_text(*context));
  size_t columns = std::min(context->size, block.columns.size());
  std::vector<const HostType*> types(columns);
  for (size_t j = 0; j < columns; j++) types[j] = find_host_type(context->attrs[j].atttypid);

  // One trap for the whole block: the host makes values and keeps rows, and may fail at each.
  host_call([&] {
    for (size_t i = 0; i < block.num_rows(); i++) {
      for (size_t j = 0; j < columns; j++) {
        std::optional<Value> value = block.columns[j].row(i);
        static_assert(std::is_trivially_destructible_v<decltype(value)>);
        context->nulls[j] = !value;
        if (!value) continue;
        const FormData_pg_attribute& wanted = context->attrs[j];
        if (!types[j] || !types[j]->to_datum || types[j]->type != value->type) wrong_type(*value, wanted.atttypid);
        context->buf[j] = types[j]->to_datum(*value, wanted.atttypmod);
      }
      if (!context->cb) fault("rows come in, and there is no callback");
      if (!context->cb(context))
        throw Error::internal("The callback function failed to consume extension output tuples");
    }
  });
}

}  // namespace engine
