#pragma once
// Sorting the rows of one block. Only row numbers move while it is sorted; the rows follow once, at the end.

#include "plan/sort/entries.hpp"

namespace engine {

/// The numbers of the block's first `sort.limit` rows, in sort order.
std::vector<uint64_t> sort_common(const Sort& sort, const KeyedBlock& rows);

/// The rows with the given numbers, in the order of the list.
KeyedBlock reorder_data(const Sort& sort, const KeyedBlock& rows, std::span<const uint64_t> numbers);

/// The block's first `sort.limit` rows, in sort order.
SortedBlock sort_one(const Sort& sort, DataBlock block);

}  // namespace engine
