#pragma once
// Aggregate functions: count, sum, average and any-value. A function never changes and serves all workers at once; what
// it knows of a group is a state of a few bytes, which the group's table holds.
//
//   one phase   init_state, transfn for each block of rows,             finalfn
//   partial     init_state, transfn for each block of rows,             serializefn
//   final       init_state, combinefn for each block of partial states, finalfn

#include "plan/aggregate/stat_allocator.hpp"
#include "scalar/aggref.hpp"
#include "scalar/scalar_state.hpp"

namespace engine {

/// Where the states of one group lie, one behind the other.
using StateAddress = std::byte*;

/// The states of one aggregate in some groups.
struct States {
  std::span<const StateAddress> groups;
  size_t offset;
  StatAllocator& memory;  // for what outgrows a state

  size_t size() const { return groups.size(); }
  template <class State>
  State& at(size_t i) const {
    return *reinterpret_cast<State*>(groups[i] + offset);
  }
};

struct StateLayout {
  size_t size, align;

  template <class State>
  static StateLayout of() {
    static_assert(std::is_trivially_copyable_v<State> && alignof(State) <= alignof(uint64_t));
    return {sizeof(State), alignof(State)};
  }
};

class AggregateFunction {
 public:
  virtual ~AggregateFunction() = default;

  virtual StateLayout state_layout() const = 0;
  /// Makes zeroed bytes the state of a group without rows. Every new group starts from a copy of them.
  virtual void init_state(std::byte*) const {}

  // These two take one state for each row of the input, or a single one for all rows.
  virtual void transfn(const ScalarExecState& input, States states) const = 0;
  virtual void combinefn(const ScalarExecState& input, States states) const = 0;

  // These two give one row for each state.
  /// What other processes read with `combinefn`. Unless a function says otherwise, the bytes of the states.
  virtual Column serializefn(States states) const;
  virtual Column finalfn(States states) const = 0;
  virtual ColumnType serialize_type() const { return ColumnType::BINARY; }
  /// The bytes in either column, where they can be too many for a block. Those of numbers never are.
  virtual size_t text_bytes(States) const { return 0; }

  /// The call that the function was made from.
  const ScalarAggref& aggref() const { return aggref_; }
  ScalarAggref& aggref_mut() { return aggref_; }

  static constexpr std::string_view wire_interface = "AggregateFunction";
  static void wire_register(wire::Registry<AggregateFunction>& types);
  virtual wire::View wire_view() const = 0;

 protected:
  ScalarAggref aggref_;
};

using AggregateList = std::vector<std::unique_ptr<AggregateFunction>>;

/// The function that the call's signature names, or null if the engine has none.
std::unique_ptr<AggregateFunction> make_aggfn(const ScalarAggref& call);

/// A call of the any-value function over a column, which is how a group shows its key. `make_aggfn` knows it, whatever
/// the column's type.
ScalarAggref any_value_call(const Expr& column, uint64_t aggno, AggSplitKind split);

}  // namespace engine
