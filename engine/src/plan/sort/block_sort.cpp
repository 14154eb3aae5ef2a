#include "plan/sort/block_sort.hpp"

#include <numeric>

#include "plan/sort/row_order.hpp"

namespace engine {

namespace {

/// A row, with the eight bytes of its entry by which it is being sorted.
struct Row {
  uint64_t word, number;
};

constexpr size_t most_rows_by_insertion = 24;
constexpr int most_radix_bits = 11;

void insertion_sort(std::span<Row> rows) {
  for (size_t i = 1; i < rows.size(); i++) {
    Row row = rows[i];
    size_t place = i;
    for (; place > 0 && rows[place - 1].word > row.word; place--) rows[place] = rows[place - 1];
    rows[place] = row;
  }
}

/// Deals the rows into buckets by the highest bits in which their words differ, and so on with each bucket, until what
/// is left to do is little enough for an insertion sort.
void radix_partition(std::span<Row> rows, Row* scratch) {
  uint64_t differing = 0;
  for (const Row& row : rows) differing |= row.word ^ rows[0].word;
  if (differing == 0) return;
  int width = std::bit_width(differing), bits = std::min({most_radix_bits, width, int(std::bit_width(rows.size()))});
  size_t buckets = size_t(1) << bits;
  auto bucket = [=](const Row& row) { return row.word >> (width - bits) & (buckets - 1); };

  uint32_t places[1 << most_radix_bits];
  std::fill_n(places, buckets, 0);
  for (const Row& row : rows) places[bucket(row)]++;
  std::exclusive_scan(places, places + buckets, places, uint32_t(0));
  for (const Row& row : rows) scratch[places[bucket(row)]++] = row;
  std::copy_n(scratch, rows.size(), rows.begin());

  for (size_t i = 0, start = 0; i < buckets; start = places[i++])
    if (size_t size = places[i] - start; size > most_rows_by_insertion)
      radix_partition(rows.subspan(start, size), scratch);
}

/// Sorts by the first word of the entries, then each stretch of rows that tie by the next word, and so on. An entry
/// holds only a prefix of a text or a decimal, so rows that still tie behind such a key are compared by its whole
/// values.
class BlockSorter {
 public:
  BlockSorter(const Sort& sort, const KeyedBlock& block)
      : block_(block),
        order_(sort),
        rows_(block.block.num_rows()),
        scratch_(rows_.size() * sizeof(Row)),
        wanted_(std::min(rows_.size(), sort.limit)) {}

  std::vector<uint64_t> sorted_numbers() {
    for (size_t i = 0; i < rows_.size(); i++) rows_[i].number = i;
    sort_from(rows_, 0, 0);
    std::vector<uint64_t> numbers(wanted_);
    for (size_t i = 0; i < wanted_; i++) numbers[i] = rows_[i].number;
    return numbers;
  }

 private:
  /// Sorts rows that tie on all that comes before byte `at` of their entries, which is in or at the end of a group.
  void sort_from(std::span<Row> rows, size_t group_index, size_t at) {
    if (group_index == order_.key_groups().size()) return;
    const KeyGroup& group = order_.key_groups()[group_index];
    if (at < group.end) {
      sort_by_word(rows, at, SortEntries::word_mask(group.end - at));
      for_each_tie(
          rows, [](const Row& a, const Row& b) { return a.word == b.word; },
          [&](std::span<Row> tied) { sort_from(tied, group_index, at + sizeof(Row::word)); });
    } else if (group.variant) {
      auto compare = [&](const Row& a, const Row& b) {
        return group.compare_values(block_.block, a.number, block_.block, b.number);
      };
      // Comparisons are dear here, and a merge sort makes the fewest.
      std::stable_sort(rows.begin(), rows.end(), [&](const Row& a, const Row& b) { return compare(a, b) < 0; });
      if (group_index + 1 == order_.key_groups().size()) return;
      for_each_tie(
          rows, [&](const Row& a, const Row& b) { return compare(a, b) == 0; },
          [&](std::span<Row> tied) { sort_from(tied, group_index + 1, group.end); });
    }
  }

  void sort_by_word(std::span<Row> rows, size_t at, uint64_t mask) {
    for (Row& row : rows) row.word = SortEntries::word(block_.entries[row.number] + at) & mask;
    if (rows.size() > most_rows_by_insertion) radix_partition(rows, scratch_.as<Row>());
    insertion_sort(rows);
  }

  /// Calls `settle` for each stretch of equal rows that has a wanted row in it.
  template <class Equal, class Settle>
  void for_each_tie(std::span<Row> rows, Equal equal, Settle settle) {
    const Row* unwanted = rows_.data() + wanted_;
    for (size_t start = 0, end; start < rows.size() && &rows[start] < unwanted; start = end) {
      for (end = start + 1; end < rows.size() && equal(rows[start], rows[end]);) end++;
      if (end - start > 1) settle(rows.subspan(start, end - start));
    }
  }

  const KeyedBlock& block_;
  RowOrder order_;
  std::vector<Row> rows_;
  Buffer scratch_;
  size_t wanted_;
};

}  // namespace

std::vector<uint64_t> sort_common(const Sort& sort, const KeyedBlock& rows) {
  return BlockSorter(sort, rows).sorted_numbers();
}

KeyedBlock reorder_data(const Sort& sort, const KeyedBlock& rows, std::span<const uint64_t> numbers) {
  SortEntries entries(sort.entry_size, numbers.size());
  for (size_t i = 0; i < numbers.size(); i++) SortEntries::copy(entries[i], rows.entries[numbers[i]], sort.entry_size);
  return {std::move(entries), rows.block.permute(numbers)};
}

std::vector<std::span<const uint64_t>> in_blocks(std::span<const uint64_t> numbers) {
  std::vector<std::span<const uint64_t>> parts;
  for (size_t start = 0; start < numbers.size(); start += sorted_block_rows)
    parts.push_back(numbers.subspan(start, std::min(sorted_block_rows, numbers.size() - start)));
  return parts;
}

}  // namespace engine
