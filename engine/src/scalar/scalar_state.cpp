/*
 * Answers what expression nodes ask during evaluation: columns, the row count, parameters and
 * aggregate results. Each query looks at which alternative the input slot or aggregate slot holds
 * and goes to the data behind it; a kind that doesn't fit ends in an error. Returned references
 * and pointers lead into the caller's blocks and lists, so they last only as long as those.
 */
#include "scalar/scalar_state.hpp"

namespace engine {

static std::string debug_text(const InputSlot& slot) {
  auto both = [](std::string_view name, const auto& outer, const auto& inner) {
    return std::string(name) + "(" + outer.debug_text() + ", " + inner.debug_text() + ")";
  };
  // A local struct can't capture `both`, so it carries a reference to it. The lambda is generic
  // because it serves dense and sparse pairs alike.
  struct Text {
    decltype(both)& join;
    std::string operator()(const SlotColumns& s) { return "SlotColumns(" + s.block.debug_text() + ")"; }
    std::string operator()(const SlotJoinColumns& s) { return join("SlotJoinColumns", s.outer, s.inner); }
    std::string operator()(const SlotSemiAntiColumns& s) {
      return "SlotSemiAntiColumns(" + s.outer.debug_text() + ", " + std::to_string(s.outer_row) + ", " +
             s.inner.debug_text() + ")";
    }
    std::string operator()(const SlotSparseColumns& s) { return "SlotSparseColumns(" + s.block.debug_text() + ")"; }
    std::string operator()(const SlotJoinSparseColumns& s) { return join("SlotJoinSparseColumns", s.outer, s.inner); }
    std::string operator()(const SlotDummy&) { return "SlotDummy"; }
  };
  return std::visit(Text{both}, slot);
}

[[noreturn]] static void unexpected(const InputSlot& slot) {
  throw Error::internal("unexpected input slot type " + debug_text(slot));
}

void no_tuple_interface() {
  throw Error::panic("The tuple interface has been deprecated, please use a vectorized interface.");
}

static const Column& column_of(const DataBlock& block, size_t i) { return block.column(i); }
// A sparse block may lack a column, so this overload checks before it gives out a reference.
static const Column& column_of(const SparseDataBlock& block, size_t i) {
  const auto& column = block.column(i);
  if (!column) throw Error::internal("missing column (" + std::to_string(i) + ") in sparse datablock");
  return *column;
}

const Column& ScalarExecState::column(size_t i) const {
  if (auto* slot = std::get_if<SlotColumns>(&input_slot)) return column_of(slot->block, i);
  if (auto* slot = std::get_if<SlotSparseColumns>(&input_slot)) return column_of(slot->block, i);
  unexpected(input_slot);
}

// A single sparse block answers from its own `inner` if that is set. What has no inner side goes
// on to `column`, so a lone block serves inner and outer reads alike, and a dummy slot is reported
// there.
const Column& ScalarExecState::inner_column(size_t i) const {
  if (auto* slot = std::get_if<SlotJoinColumns>(&input_slot)) return column_of(slot->inner, i);
  if (auto* slot = std::get_if<SlotSemiAntiColumns>(&input_slot)) return column_of(slot->inner, i);
  if (auto* slot = std::get_if<SlotJoinSparseColumns>(&input_slot)) return column_of(slot->inner, i);
  if (auto* slot = std::get_if<SlotSparseColumns>(&input_slot); slot && slot->inner) return column_of(*slot->inner, i);
  return column(i);
}

// A semi or anti join has one outer row and no outer column of matching length, so its slot ends
// in the error of `column`; `outer_var` reads it instead.
const Column& ScalarExecState::outer_column(size_t i) const {
  if (auto* slot = std::get_if<SlotJoinColumns>(&input_slot)) return column_of(slot->outer, i);
  if (auto* slot = std::get_if<SlotJoinSparseColumns>(&input_slot)) return column_of(slot->outer, i);
  return column(i);
}

std::optional<Value> ScalarExecState::outer_var(size_t i) const {
  auto* slot = std::get_if<SlotSemiAntiColumns>(&input_slot);
  if (!slot) no_tuple_interface();
  return slot->outer.column(i).row(slot->outer_row);
}

size_t ScalarExecState::tuples() const {
  struct Count {
    const ScalarExecState& state;
    size_t operator()(const SlotColumns& s) { return s.block.num_rows(); }
    size_t operator()(const SlotJoinColumns& s) { return s.outer.num_rows(); }
    // The one outer row meets each inner row, so 1 outer and 500 inner rows count as 500.
    size_t operator()(const SlotSemiAntiColumns& s) { return s.inner.num_rows(); }
    size_t operator()(const SlotSparseColumns& s) { return s.block.tuples; }
    size_t operator()(const SlotJoinSparseColumns& s) { return s.outer.tuples; }
    size_t operator()(const SlotDummy&) {
      // With no input block the aggregates give the count, and without those either it is an
      // error. Columns count by the first one's length, say 40; a row of values, or an empty list
      // of columns, counts as one row.
      if (std::holds_alternative<std::monostate>(state.aggref_slot)) unexpected(state.input_slot);
      auto* columns = std::get_if<AggrefColumns>(&state.aggref_slot);
      return columns && !columns->empty() ? columns->front().len() : 1;
    }
  };
  return std::visit(Count{*this}, input_slot);
}

// Tells three cases apart: no list throws, an id past the end faults, and a listed parameter
// without a value gives null. In a list of 3, ids 0 to 2 are valid and 3 faults.
static const ParamVal* param_of(const ParamList* list, uint32_t id, const char* missing) {
  if (!list) throw Error::internal(missing + std::to_string(id));
  if (id >= list->size()) fault("parameter " + std::to_string(id) + " of a list of " + std::to_string(list->size()));
  return (*list)[id] ? &*(*list)[id] : nullptr;
}

const ParamVal* ScalarExecState::param(uint32_t id) const { return param_of(params, id, "missing param: "); }
const ParamVal* ScalarExecState::extern_param(uint32_t id) const {
  return param_of(extern_params.get(), id, "missing extern param: ");
}

template <class List>
static auto& checked(const List& list, size_t i) {
  // Indexing a span isn't guaranteed to check its bounds, so a number past the end has to stop
  // here.
  if (i >= list.size()) fault("aggregate " + std::to_string(i) + " of " + std::to_string(list.size()));
  return list[i];
}

// An empty aggregate slot gives the same answer as a result without a value; `aggref_column`
// treats it as an error.
std::optional<Value> ScalarExecState::aggref(size_t i) const {
  if (std::holds_alternative<std::monostate>(aggref_slot)) return std::nullopt;
  if (auto* values = std::get_if<AggrefValues>(&aggref_slot)) return checked(*values, i);
  throw Error::internal("The aggref slot should be VALUE, but got COLUMN");
}

const Column& ScalarExecState::aggref_column(size_t i) const {
  if (auto* columns = std::get_if<AggrefColumns>(&aggref_slot)) return checked(*columns, i);
  std::string found = "None";
  if (auto* values = std::get_if<AggrefValues>(&aggref_slot)) {
    found = "Some(VALUES([";
    for (size_t k = 0; k < values->size(); k++) {
      const auto& value = (*values)[k];
      found += (k ? ", " : "") + (value ? "Some(" + engine::debug_text(*value) + ")" : std::string("None"));
    }
    found += "]))";
  }
  throw Error::internal("The aggref slot should be COLUMN, but got " + found);
}

}  // namespace engine
