#pragma once
// What an expression reads while it is evaluated: where the rows are, aggregate results, parameters.

#include <variant>

#include "column/data_block.hpp"
#include "scalar/constant.hpp"

namespace engine {

/// The value of a plan parameter: one per row, or one for all rows.
struct ParamVal : std::variant<Column, Constant> {
  using variant::variant;
};
WIRE_NAMES(ParamVal, "COLUMN", "VALUE")

/// Indexed by parameter id; absent without a value yet.
using ParamList = std::vector<std::optional<ParamVal>>;

// Where the rows of the input are. The blocks belong to the caller.

struct SlotColumns {
  const DataBlock& block;
};
struct SlotJoinColumns {
  const DataBlock &outer, &inner;
};
/// One outer row against a block of inner rows.
struct SlotSemiAntiColumns {
  const DataBlock& outer;
  size_t outer_row;
  const DataBlock& inner;
};
struct SlotSparseColumns {
  const SparseDataBlock& block;
  const SparseDataBlock* inner = nullptr;  // what inner variables read in its place, like the nulls of an anti join
};
struct SlotJoinSparseColumns {
  const SparseDataBlock &outer, &inner;
};
struct SlotDummy {};

using InputSlot = std::variant<SlotColumns, SlotJoinColumns, SlotSemiAntiColumns, SlotSparseColumns,
                               SlotJoinSparseColumns, SlotDummy>;

// Aggregate results by number: one row of values, or a column each.

using AggrefValues = std::span<const std::optional<Value>>;
using AggrefColumns = std::span<const Column>;
using AggrefSlot = std::variant<std::monostate, AggrefValues, AggrefColumns>;

class ScalarExecState {
 public:
  InputSlot input_slot = SlotDummy{};
  const ParamList* params = nullptr;
  std::shared_ptr<const ParamList> extern_params = nullptr;
  AggrefSlot aggref_slot = {};

  // Columns of the input, counted from 0.
  const Column& column(size_t i) const;
  const Column& inner_column(size_t i) const;
  const Column& outer_column(size_t i) const;
  /// Column i of the one outer row.
  std::optional<Value> outer_var(size_t i) const;
  /// How many rows the input has.
  size_t tuples() const;

  /// Null if the parameter has no value yet.
  const ParamVal* param(uint32_t id) const;
  const ParamVal* extern_param(uint32_t id) const;

  std::optional<Value> aggref(size_t i) const;
  const Column& aggref_column(size_t i) const;
};

/// Rows are read in batches only.
[[noreturn]] void no_tuple_interface();

}  // namespace engine

/// Columns don't travel as text: only parameters with one value for all rows can be sent.
template <>
struct engine::wire::Codec<engine::Column> {
  static void read(Reader& in, Column&) { in.fail("columns have no text form"); }
  static void write(std::string&, const Column&) { fault("not implemented: serialize array"); }
  static void debug(std::string& out, const Column& column) { out += column.debug_text(); }
};
