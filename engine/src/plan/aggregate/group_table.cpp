#include "plan/aggregate/group_table.hpp"

#include <utility>

#include "async/channel.hpp"
#include "column/murmur_hash.hpp"
#include "column/row_keys.hpp"
#include "column/short_bytes.hpp"
#include "log.hpp"

namespace engine {

static constexpr uint64_t hash_seed = 137;

// Addresses of this process need 47 bits. The highest bits of a slot are those of the hash.
static constexpr uint64_t address_bits = (uint64_t(1) << 48) - 1;
static StateAddress group_in(uint64_t slot) { return reinterpret_cast<StateAddress>(slot & address_bits); }
static bool has_hash(uint64_t slot, uint64_t hash) { return (slot ^ hash) <= address_bits; }

// A table of more slots doesn't stay in the cache. There a row's slot is fetched long before its turn, and once that
// has come, the group that it points to.
static constexpr size_t cached_slots = 32768, slots_ahead = 48, groups_ahead = 16;
static constexpr size_t usual_key = 24;  // so many bytes are fetched of a key whose length isn't known

// So many groups are moved to a larger table between two looks at the reader.
static constexpr size_t moved_at_once = 16384;

// The number of groups is a guess. Slots beyond this size take memory only as far as it comes true.
static constexpr size_t trusted_bytes = 64 << 20, slots_per_page = 512;

using KeyLength = uint32_t;

/// The width of all keys, or 0 if they differ.
template <class Keys>
static constexpr size_t key_width = 0;
template <size_t width>
constexpr size_t key_width<FixedKeys<width>> = width;

/// Above a few joins the planner's guess can be any number. A table that really needs more slots grows to them.
static size_t first_size(uint64_t expected_groups) {
  constexpr uint64_t most_slots = 1 << 28;
  return std::bit_ceil(std::min(expected_groups, most_slots - 1) + 1);
}

static Buffer first_slots(size_t bytes) {
  return bytes > trusted_bytes ? Buffer::sparse(bytes) : Buffer::zeroed(bytes);
}

GroupTable::Slots::Slots(Buffer zeros)
    : Buffer(std::move(zeros)), used_pages((size() / sizeof(Slot) - 1) / slots_per_page + 1) {}

GroupTable::GroupTable(std::vector<std::byte> fresh_states, uint64_t expected_groups, std::stop_token reader_gone)
    : fresh_states_(std::move(fresh_states)),
      reader_gone_(std::move(reader_gone)),
      mask_(first_size(expected_groups) - 1),
      slots_(first_slots((mask_ + 1) * sizeof(Slot))) {}

/// A crowd (far_groups.hpp) tells early that more groups are coming than there are slots, and each doubling thins it by
/// half. Keys with equal hashes stay together in any table, so there is an end to what a group may cost.
bool GroupTable::crowded() const {
  constexpr size_t most_far_groups = 16384, most_slots_per_group = 64;
  return far_.size() > most_far_groups && mask_ < most_slots_per_group * used_;
}

void GroupTable::resize_hashtable(size_t used, size_t incoming, std::source_location where) {
  size_t size = mask_ + 1;
  if (used + incoming < 2 * size / 3 && !crowded()) return;
  grow(std::max(2 * size, std::bit_ceil(used + incoming)));
  log_line({Level::Info, where}, "current hashtable size:", size, ", unsed:", used, ", input groupkeys:", incoming,
           ", resize hashtable to ", mask_ + 1);
}

void GroupTable::grow(size_t size) {
  Slots old = std::exchange(slots_, Slots(Buffer::zeroed(size * sizeof(Slot))));
  mask_ = size - 1;
  far_ = {};
  for (std::vector<StateAddress> moved;; moved.clear()) {
    old.list_more_groups(moved, moved_at_once);
    if (moved.empty()) return;
    if (reader_gone_.stop_requested()) throw channel_closed();
    give_slots(moved);
  }
}

void GroupTable::give_slots(std::span<const StateAddress> moved) {
  const Slot* slots = slots_.as<Slot>();
  for (size_t i = 0; i < moved.size(); i++) {
    if (i + slots_ahead < moved.size()) __builtin_prefetch(moved[i + slots_ahead] + fresh_states_.size());
    uint64_t hash = murmur_hash(key_of(moved[i], key_width_), hash_seed);
    uint64_t at = hash;
    while (at != FarGroups::reach(hash) && slots[at & mask_]) at++;
    fill_slot(at, moved[i], hash);
  }
}

/// `at` is where the search for the group's key has ended: at an empty slot, or at its reach.
void GroupTable::fill_slot(uint64_t at, StateAddress group, uint64_t hash) {
  if (at == FarGroups::reach(hash)) [[unlikely]]
    at = far_.add(key_of(group, key_width_), group, hash, {slots_.as<Slot>(), mask_ + 1});
  at &= mask_;
  slots_.as<Slot>()[at] = reinterpret_cast<uintptr_t>(group) | (hash & ~address_bits);
  slots_.used_pages[at / slots_per_page] = true;
}

GroupTable::Added GroupTable::add_groupkeys(const Column& keys) {
  if (used_ + keys.len() > mask_ + 1) fault("the table of groups has no room for the block");
  if (used_ > 0 && key_width_ != width_of(keys.atttype)) fault("the type of the group keys has changed");
  key_width_ = width_of(keys.atttype);
  hashes_.assign(keys.len() + slots_ahead, hash_seed);
  keys.into_hashes(nullptr, std::span(hashes_).first(keys.len()));
  row_groups_.resize(keys.len());
  new_rows_.clear();
  visit_keys(keys, [&](auto rows) { add_rows(rows, keys.validity()); });
  return {row_groups_, new_rows_};
}

/// Counts the hash up until it leads to a slot that is empty or has its bits, but not out of its stretch: its reach
/// must stay the same.
static uint64_t skip_other_hashes(const uint64_t* slots, size_t mask, uint64_t hash) {
  while (slots[hash & mask] && !has_hash(slots[hash & mask], hash) && (hash + 1) % FarGroups::stretch != 0) hash++;
  return hash;
}

template <class Keys>
void GroupTable::add_rows(Keys keys, const Bitmap& validity) {
  uint64_t* hashes = hashes_.data();
  const Slot* slots = slots_.as<Slot>();
  StateAddress* groups = row_groups_.data();
  const size_t mask = mask_, key_offset = fresh_states_.size();
  const bool nulls = bool(validity);
  for (size_t i = 0; i < keys.size(); i++) {
    if (mask >= cached_slots && i + groups_ahead < keys.size()) {
      __builtin_prefetch(&slots[hashes[i + slots_ahead] & mask]);
      uint64_t& hash = hashes[i + groups_ahead];
      hash = skip_other_hashes(slots, mask, hash);  // those slots stay taken, so the search goes on from here
      size_t at = hash & mask;
      __builtin_prefetch(group_in(slots[at]));
      __builtin_prefetch(group_in(slots[at]) + key_offset + (key_width<Keys> ? key_width<Keys> : usual_key) - 1);
    }
    if (nulls && !validity[i]) [[unlikely]] {
      if (!keyless_) new_rows_.push_back(i);
      groups[i] = keyless_group();
    } else {
      groups[i] = find_or_add(keys[i], key_width<Keys>, hashes[i], i);
    }
  }
}

/// Inline, so that where the width is a constant, comparing two keys is one instruction.
[[gnu::always_inline]] inline StateAddress GroupTable::find_or_add(std::string_view key, size_t width, uint64_t hash,
                                                                   size_t row) {
  const Slot* slots = slots_.as<Slot>();
  uint64_t at = hash;
  while (Slot slot = slots[at & mask_]) {
    if (has_hash(slot, hash) && equal_bytes(key_of(group_in(slot), width), key)) [[likely]]
      return group_in(slot);
    if (++at == FarGroups::reach(hash)) [[unlikely]] {
      if (StateAddress group = far_.find(key)) return group;
      break;
    }
  }
  StateAddress group = new_group(key, width == 0);
  fill_slot(at, group, hash);
  used_++;
  new_rows_.push_back(row);
  return group;
}

StateAddress GroupTable::new_group(std::string_view key, bool with_length) {
  size_t size = fresh_states_.size() + (with_length ? sizeof(KeyLength) : 0) + key.size();
  StateAddress group = memory_.allocate(size);
  std::byte* end = std::copy(fresh_states_.begin(), fresh_states_.end(), group);
  if (KeyLength length = KeyLength(key.size()); with_length)
    end = static_cast<std::byte*>(std::memcpy(end, &length, sizeof length)) + sizeof length;
  copy_text(reinterpret_cast<char*>(end), key);
  return group;
}

std::string_view GroupTable::key_of(StateAddress group, size_t width) const {
  auto* key = reinterpret_cast<const char*>(group + fresh_states_.size());
  if (width > 0) return {key, width};
  return {key + sizeof(KeyLength), load_word<KeyLength>(key)};
}

StateAddress GroupTable::keyless_group() {
  if (!keyless_) keyless_ = new_group({}, true);
  return keyless_;
}

void GroupTable::Slots::list_more_groups(std::vector<StateAddress>& groups, size_t count) {
  const size_t page_slots = std::min(slots_per_page, size() / sizeof(Slot));
  for (; groups.size() < count && listed_pages < used_pages.size(); listed_pages++) {
    if (!used_pages[listed_pages]) continue;
    size_t found = groups.size();
    groups.resize(found + page_slots);
    // Without a branch, which would be a guess at every slot: an empty one is overwritten by the next.
    for (StateAddress* list = groups.data();
         Slot slot : std::span(as<Slot>() + listed_pages * page_slots, page_slots)) {
      list[found] = group_in(slot);
      found += slot != 0;
    }
    groups.resize(found);
  }
}

void GroupTable::list_more_groups(std::vector<StateAddress>& groups, size_t count) {
  slots_.list_more_groups(groups, count);
  if (groups.size() < count && keyless_ && !std::exchange(keyless_listed_, true)) groups.push_back(keyless_);
}

std::vector<StateAddress> GroupTable::groups_like(const GroupTable& other, std::span<const StateAddress> groups) {
  if (used_ > 0 && other.used_ > 0 && key_width_ != other.key_width_) fault("the type of the group keys has changed");
  if (used_ == 0) key_width_ = other.key_width_;
  std::vector<StateAddress> found;
  for (StateAddress group : groups) {
    if (group == other.keyless_) {
      found.push_back(keyless_group());
      continue;
    }
    if (used_ > mask_) grow(2 * used_);  // a search for a missing key needs an empty slot to end at
    std::string_view key = other.key_of(group, key_width_);
    found.push_back(find_or_add(key, key_width_, murmur_hash(key, hash_seed), 0));
  }
  return found;
}

}  // namespace engine
