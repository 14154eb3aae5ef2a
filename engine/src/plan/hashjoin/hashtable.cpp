#include "plan/hashjoin/hashtable.hpp"

#include <utility>

#include "column/murmur_hash.hpp"
#include "column/row_keys.hpp"
#include "column/short_bytes.hpp"
#include "error.hpp"

namespace engine {

namespace {

constexpr size_t min_slots = 256;
constexpr size_t slots_per_row = 2;
/// So many keys go through each step together, so that their cache misses overlap.
constexpr size_t group_size = 256;
constexpr size_t rows_per_step = 256 * group_size;

/// Whether the keys are their own tags, so that no bytes have to be compared.
template <class Keys>
constexpr bool fits_in_tag = requires {
  requires Keys::width <= sizeof(uint64_t);
};

template <class Keys>
uint64_t tag_of(const Keys& keys, size_t row) {
  if constexpr (fits_in_tag<Keys>) {
    uint64_t tag = 0;
    std::memcpy(&tag, keys[row].data(), Keys::width);
    return tag;
  } else {
    return murmur_hash(keys[row], 0);
  }
}

template <class Keys>
Keys keys_of(const Column& column) {
  if constexpr (std::is_same_v<Keys, ByteRows>)
    return column.typed_array<std::string_view>();
  else
    return {static_cast<const char*>(column.elements(column.atttype)), column.len()};
}

}  // namespace

HashTable::HashTable(Column keys, SparseDataBlock rows) : keys_(std::move(keys)), rows_(std::move(rows)) {
  if (keys_.len() >= none) fault("a table of a hash join has too many rows");
  size_t slots = std::bit_ceil(std::max(min_slots, slots_per_row * keys_.len()));
  slot_bits_ = std::countr_zero(slots);
  heads_.resize(slots * sizeof(uint32_t));
  std::fill_n(heads_.as<uint32_t>(), slots, none);
  links_.resize((keys_.len() + 1) * sizeof(Link));
  link(none) = {0, none, none};
}

bool HashTable::link_more() {
  size_t end = std::min(keys_.len(), linked_ + rows_per_step);
  visit_keys(keys_, [&](const auto& keys) {
    for (size_t first = linked_; first < end; first += group_size)
      link_group(keys, first, std::min(end, first + group_size));
  });
  linked_ = end;
  return linked_ < keys_.len();
}

/// The rows of a bucket agree in their routing hash, so the slot must owe nothing to that one.
size_t HashTable::slot(uint64_t tag) const {
  constexpr uint64_t golden_ratio = 0x9e3779b97f4a7c15;
  return (tag ^ tag >> 32) * golden_ratio >> (64 - slot_bits_);
}

template <class Keys>
void HashTable::link_group(const Keys& keys, size_t first, size_t end) {
  uint32_t* heads = heads_.as<uint32_t>();
  for (size_t row = first; row < end; row++) {
    link(row).tag = tag_of(keys, row);
    __builtin_prefetch(&heads[slot(link(row).tag)]);
  }
  for (size_t row = first; row < end; row++) {
    // The row takes the place of the one with its key, or the place at the end of the chain.
    uint64_t tag = link(row).tag;
    auto has_the_key = [&](uint32_t other) {
      return link(other).tag == tag && (fits_in_tag<Keys> || equal_bytes(keys[other], keys[row]));
    };
    uint32_t* place = &heads[slot(tag)];
    while (*place != none && !has_the_key(*place)) place = &link(*place).next;
    link(row) = {tag, link(*place).next, *place};
    has_duplicates_ |= *place != none;
    *place = row;
  }
}

std::vector<uint32_t> HashTable::lookup(const Column& keys) const {
  keys.check_kind(kind_of(keys_.atttype));
  std::vector<uint32_t> found(keys.len());
  visit_keys(keys, [&]<class Keys>(const Keys& wanted) {
    Keys own_keys = keys_of<Keys>(keys_);
    for (size_t first = 0; first < found.size(); first += group_size)
      lookup_group(own_keys, wanted, first,
                   std::span(found).subspan(first, std::min(group_size, found.size() - first)));
  });
  return found;
}

template <class Keys>
void HashTable::lookup_group(const Keys& own_keys, const Keys& keys, size_t first, std::span<uint32_t> found) const {
  const uint32_t* heads = heads_.as<uint32_t>();
  uint64_t tags[group_size];
  const uint32_t* starts[group_size];
  for (size_t i = 0; i < found.size(); i++) {
    tags[i] = tag_of(keys, first + i);
    starts[i] = &heads[slot(tags[i])];
    __builtin_prefetch(starts[i]);
  }
  for (size_t i = 0; i < found.size(); i++) {
    found[i] = *starts[i];
    __builtin_prefetch(&link(found[i]));
  }

  // In each round all that are still searching take one step along their chains, without a branch: nobody could predict
  // where a single chain ends.
  uint32_t searching[group_size];
  size_t left = 0;
  auto step = [&](uint32_t i) {
    uint32_t row = found[i];
    Link at = link(row);
    bool hit = at.tag == tags[i];  // a hit on the link of `none` leaves `none`, as it should
    if constexpr (!fits_in_tag<Keys>) hit = hit && row != none && equal_bytes(own_keys[row], keys[first + i]);
    uint32_t if_hit = -uint32_t(hit);
    found[i] = (row & if_hit) | (at.next & ~if_hit);
    searching[left] = i;
    left += (at.next | if_hit) != none;
  };
  for (size_t i = 0; i < found.size(); i++) step(i);
  while (left > 0) {
    std::span round(searching, std::exchange(left, 0));
    for (uint32_t i : round) __builtin_prefetch(&link(found[i]));
    for (uint32_t i : round) step(i);
  }
}

}  // namespace engine
