/*
 * Checks the memory that a Scope hands out: where a piece lands, that pieces are aligned and
 * apart, and what a reset keeps. A scope has 512 bytes inside itself and takes buckets for what
 * does not fit there. A reset frees the inline bytes and keeps one bucket, so a scope reused for
 * block after block stops growing.
 */
#include "scope.hpp"

#include <gtest/gtest.h>

#include <cstring>
#include <random>
#include <vector>

using namespace engine;

TEST(Scope, SmallListsStayInsideTheScope) {
  Scope scope;
  scope.allocate(300, 8);
  // 300 bytes take 304 at this alignment, and 512 - 304 = 208.
  EXPECT_EQ(scope.inline_free(), 208u);
  EXPECT_FALSE(scope.used());
  EXPECT_EQ(scope.capacity(), 256u);

  scope.allocate(300, 8);  // fits neither there nor into the first bucket
  EXPECT_EQ(scope.inline_free(), 208u);
  EXPECT_TRUE(scope.used());
  EXPECT_GE(scope.capacity(), 256u + 300u);

  size_t all = scope.capacity();
  scope.reset();
  EXPECT_EQ(scope.inline_free(), 512u);
  EXPECT_FALSE(scope.used());
  EXPECT_EQ(scope.capacity(), all - 256);  // only the newest bucket is kept
}

TEST(Scope, BuffersGoToTheArena) {
  Scope scope;
  std::span<uint8_t> buffer = scope.buffer(1000, 0x20);
  EXPECT_EQ(std::vector<uint8_t>(buffer.begin(), buffer.end()), std::vector<uint8_t>(1000, 0x20));
  EXPECT_EQ(scope.inline_free(), 512u);
  EXPECT_TRUE(scope.used());
}

// Every piece is written to its ends and read back at the end of its block, so an overlap shows.
TEST(Scope, PiecesAreApartAlignedAndSettle) {
  Scope scope;
  std::mt19937 random(1);
  size_t settled = 0;
  for (int block = 0; block < 50; block++) {
    std::vector<std::pair<std::byte*, size_t>> pieces;
    for (int i = 0; i < 100; i++) {
      // The remainder is taken before the shift, so alignments run from 1 to 64. Sizes may be 0.
      size_t size = random() % 200, alignment = size_t(1) << random() % 7;
      auto* piece = static_cast<std::byte*>(scope.allocate(size, alignment));
      ASSERT_EQ(reinterpret_cast<uintptr_t>(piece) % alignment, 0u);
      std::memset(piece, i, size);
      pieces.push_back({piece, size});
    }
    for (size_t i = 0; i < pieces.size(); i++)
      for (size_t k = 0; k < pieces[i].second; k++) ASSERT_EQ(pieces[i].first[k], std::byte(i));
    // Taken before a reset, while the last capacity is read after one, so block 10 must already
    // fit into what a reset keeps.
    if (block == 10) settled = scope.capacity();
    scope.reset();
  }
  EXPECT_EQ(scope.capacity(), settled);
}

TEST(Scope, HoldsStandardContainers) {
  Scope scope;
  std::vector<int, ScopeAllocator<int>> list(scope);
  for (int i = 0; i < 1000; i++) list.push_back(i);
  for (int i = 0; i < 1000; i++) ASSERT_EQ(list[i], i);
}
