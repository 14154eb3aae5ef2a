#pragma once
// Sorting the rows of one block. Only row numbers move while it is sorted; the rows follow once, at the end.

#include "plan/sort/entries.hpp"

namespace engine {

/// The numbers of the block's first `sort.limit` rows, in sort order.
std::vector<uint64_t> sort_common(const Sort& sort, const KeyedBlock& rows);

/// The rows with the given numbers, in the order of the list.
KeyedBlock reorder_data(const Sort& sort, const KeyedBlock& rows, std::span<const uint64_t> numbers);

/// The list in parts of `sorted_block_rows` numbers, and a last one with the rest.
std::vector<std::span<const uint64_t>> in_blocks(std::span<const uint64_t> numbers);

}  // namespace engine
