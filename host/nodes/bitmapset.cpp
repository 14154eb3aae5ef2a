// Sets of small numbers. No set ends with an empty word, so an empty one is always the null pointer and equal sets
// have equal lengths.

#include <algorithm>

#include "host/nodes.h"

namespace {

// The words come zeroed from palloc0, so a caller sets only the bits it wants. The result may
// still end in zero words and must then go through trimmed before it leaves this file.
Bitmapset* make(int nwords) {
  auto set = static_cast<Bitmapset*>(palloc0(sizeof(Bitmapset) + nwords * sizeof(uint64)));
  set->nwords = nwords;
  return set;
}

uint64 word(const Bitmapset* a, int i) { return a && i < a->nwords ? a->words[i] : 0; }
int words(const Bitmapset* a) { return a ? a->nwords : 0; }

// Restores the rule that the last word is nonzero. Only nwords shrinks, not the allocation. If no
// word is left the set is freed, so a caller must go on with the returned pointer and drop the old
// one.
Bitmapset* trimmed(Bitmapset* a) {
  while (a->nwords > 0 && a->words[a->nwords - 1] == 0) a->nwords--;
  if (a->nwords > 0) return a;
  pfree(a);
  return nullptr;
}

template <typename Combine>
Bitmapset* combine(const Bitmapset* a, const Bitmapset* b, Combine combine_words) {
  int nwords = std::max(words(a), words(b));
  if (nwords == 0) return nullptr;
  Bitmapset* result = make(nwords);
  // word gives 0 past the end of the shorter set and for null, so lengths may differ. An
  // intersection or difference can leave zero words at the end, hence the trimming.
  for (int i = 0; i < nwords; i++) result->words[i] = combine_words(word(a, i), word(b, i));
  return trimmed(result);
}

// The replacement may be computed from old: as an argument it is complete before old is freed
// here.
Bitmapset* replace(Bitmapset* old, Bitmapset* replacement) {
  bms_free(old);
  return replacement;
}

}  // namespace

Bitmapset* bms_copy(const Bitmapset* a) { return bms_union(a, nullptr); }

void bms_free(Bitmapset* a) {
  if (a) pfree(a);
}

Bitmapset* bms_make_singleton(int x) {
  if (x < 0) elog(ERROR, "negative bitmapset member not allowed");
  Bitmapset* result = make(x / 64 + 1);
  // For x = 70 there are two words, and bit 6 of words[1] is set. The last word is never zero, so
  // no trimming is needed. The shift must be done in 64 bits, as an int would be too narrow for
  // bit 32 and up.
  result->words[x / 64] = uint64{1} << x % 64;
  return result;
}

Bitmapset* bms_union(const Bitmapset* a, const Bitmapset* b) {
  return combine(a, b, [](uint64 x, uint64 y) { return x | y; });
}
Bitmapset* bms_intersect(const Bitmapset* a, const Bitmapset* b) {
  return combine(a, b, [](uint64 x, uint64 y) { return x & y; });
}
Bitmapset* bms_difference(const Bitmapset* a, const Bitmapset* b) {
  return combine(a, b, [](uint64 x, uint64 y) { return x & ~y; });
}

bool bms_equal(const Bitmapset* a, const Bitmapset* b) { return bms_subset_compare(a, b) == BMS_EQUAL; }
bool bms_is_subset(const Bitmapset* a, const Bitmapset* b) { return !bms_nonempty_difference(a, b); }

BMS_Comparison bms_subset_compare(const Bitmapset* a, const Bitmapset* b) {
  // Null is a subset of every set: null against {3} gives BMS_SUBSET1, null against null gives
  // BMS_EQUAL.
  bool a_in_b = bms_is_subset(a, b), b_in_a = bms_is_subset(b, a);
  return a_in_b ? b_in_a ? BMS_EQUAL : BMS_SUBSET1 : b_in_a ? BMS_SUBSET2 : BMS_DIFFERENT;
}

bool bms_is_member(int x, const Bitmapset* a) {
  if (x < 0) elog(ERROR, "negative bitmapset member not allowed");
  return word(a, x / 64) >> x % 64 & 1;
}

bool bms_overlap(const Bitmapset* a, const Bitmapset* b) {
  for (int i = 0; i < words(a); i++)
    if (a->words[i] & word(b, i)) return true;
  return false;
}

bool bms_nonempty_difference(const Bitmapset* a, const Bitmapset* b) {
  // Words of b past the end of a don't matter. Where b is the shorter one, its missing words count
  // as 0 and every bit of a remains.
  for (int i = 0; i < words(a); i++)
    if (a->words[i] & ~word(b, i)) return true;
  return false;
}

bool bms_is_empty(const Bitmapset* a) { return a == nullptr; }

int bms_num_members(const Bitmapset* a) {
  int count = 0;
  for (int i = 0; i < words(a); i++) count += __builtin_popcountll(a->words[i]);
  return count;
}

Bitmapset* bms_add_member(Bitmapset* a, int x) {
  Bitmapset* single = bms_make_singleton(x);
  Bitmapset* result = bms_add_members(a, single);
  // bms_add_members frees a but only reads its second argument, so the singleton is freed here.
  pfree(single);
  return result;
}

// Works in place, unlike bms_add_member, which always allocates a new set. The membership test
// also keeps null and numbers past the last word away from the write below. Removing the last
// member frees the set and returns null.
Bitmapset* bms_del_member(Bitmapset* a, int x) {
  if (!bms_is_member(x, a)) return a;
  a->words[x / 64] &= ~(uint64{1} << x % 64);
  return trimmed(a);
}

Bitmapset* bms_add_members(Bitmapset* a, const Bitmapset* b) { return replace(a, bms_union(a, b)); }
Bitmapset* bms_del_members(Bitmapset* a, const Bitmapset* b) { return replace(a, bms_difference(a, b)); }

// Start with -1 and pass each result back until -2 comes; previous must not be below -1. With {3,
// 70} and previous 3, x is 4, the rest of word 0 is empty, x jumps to 64, and the lowest bit of
// word 1 is 6, which gives 70.
int bms_next_member(const Bitmapset* a, int previous) {
  for (int x = previous + 1; x < words(a) * 64; x = (x / 64 + 1) * 64)
    if (uint64 rest = a->words[x / 64] >> x % 64) return x + __builtin_ctzll(rest);
  return -2;
}
