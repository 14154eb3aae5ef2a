#pragma once
// The types that host and engine both have, and how their values cross: one row per type, in types.cpp.
//
// The way of a value, a timestamp for example, from a storage node to the host:
//   1. engine/src/storage/block_reader.cpp turns its fields into microseconds since 2000-01-01, in a column;
//   2. `deliver` (delivery.cpp) calls the type's `to_datum` for each row. The host counts alike, so that only copies;
//   3. `fill_cache` (cshim/execution/cache.cpp) keeps the row until the host asks for it.
// Constants and parameters go the other way, through `from_datum`.

#include "column/value.hpp"
#include "host/host.h"

namespace engine {

struct HostType {
  Oid id;
  ColumnType type;
  // Null for a type whose values stay inside the engine.
  std::optional<MatValue> (*from_datum)(Datum datum);   // none for a value that the engine can't hold
  Datum (*to_datum)(const Value& value, int32 typmod);  // to be called inside `host_call`
};

/// Null for a type that the engine doesn't have. In a database whose texts aren't UTF-8, it has none of them.
const HostType* find_host_type(Oid id);
/// The engine must have the type.
ColumnType column_type(Oid id);

/// What the host calls a column of partial aggregates. Bytes are no text there, but its type "internal".
Oid partial_state_type(ColumnType type);

/// A name or a statement of the host, which may have it in another encoding.
std::string make_string(const char* text);

}  // namespace engine
