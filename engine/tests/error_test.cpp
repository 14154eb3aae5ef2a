#include "error.hpp"

#include <gtest/gtest.h>

using namespace engine;

TEST(Error, TextsKeepTheirOddBlanks) {
  EXPECT_STREQ(Error::timeout().what(), "Task timeout");
  EXPECT_STREQ(Error::panic("m").what(), "Panic message :m");
  EXPECT_STREQ(Error::internal("x").what(), "Internal error x ");
}

TEST(Fault, NamesItsModuleAndLine) {
  uint32_t line = 0;
  try {
    line = __LINE__, fault("broken");
  } catch (const Fault& f) {
    EXPECT_STREQ(f.what(), "broken");
    EXPECT_EQ(f.place().file, "engine/tests/error_test");
    EXPECT_EQ(f.place().line, line);
  }
}
