/*
 * Checks the texts and places that errors and faults report, mostly to the letter. Exceptions are
 * thrown and caught, or wrapped in exception pointers, and then handed to the functions that
 * extract a message, a place or a full report. A fault brings its own place and backtrace, while
 * other exceptions get an unknown place or a fixed text.
 */
#include "error.hpp"

#include <gtest/gtest.h>

#include "column/value.hpp"
#include "typ/datetime.hpp"

using namespace engine;

namespace {

template <class T>
std::exception_ptr caught(T thrown) {
  return std::make_exception_ptr(thrown);
}

}  // namespace

TEST(Error, TextsKeepTheirOddBlanks) {
  EXPECT_STREQ(Error::timeout().what(), "Task timeout");
  EXPECT_STREQ(Error::panic("m").what(), "Panic message :m");
  EXPECT_STREQ(Error::internal("x").what(), "Internal error x ");
  EXPECT_EQ(Error::panic("say \"m\"").debug_text(), "Panic { message: \"say \\\"m\\\"\" }");
}

TEST(Fault, TellsItsPlaceAndWhoCalled) {
  uint32_t line = 0;
  std::exception_ptr broken;
  try {
    // Both stand in one statement on one line, so the noted line is the one the fault must report.
    line = __LINE__, fault("broken");
  } catch (...) {
    broken = std::current_exception();
  }
  EXPECT_EQ(downcast_err(broken), "broken");
  EXPECT_EQ(take_panic_location(broken).file, "engine/tests/error_test");
  EXPECT_EQ(take_panic_location(broken).line, line);
  std::string text = decorate_error(broken), number = std::to_string(line);
  EXPECT_TRUE(text.starts_with("# engine/tests/error_test:" + number + ":")) << text;
  EXPECT_NE(text.find(" \nbroken, backtrace: \nSome(0: Fault_TellsItsPlace"), text.npos) << text;
  EXPECT_TRUE(text.ends_with("\n\t at engine/tests/error_test.cpp:" + number + ":0\n)")) << text;
}

TEST(Fault, NamesTheModulesThatUsersKnow) {
  auto place_of = [](auto call) {
    try {
      call();
    } catch (const Fault& fault) {
      return fault.place().file;
    }
    return std::string("none");
  };
  // The reported place is a module name that the fault chooses, not the path of the C++ source
  // that raised it.
  EXPECT_EQ(place_of([] { unexpected_value({ColumnType::INT4, 5}, ColumnType::INT8); }), "engine/src/scalar/value");
  EXPECT_EQ(place_of([] { split_timestamp(first_timestamp - 1); }), "engine/src/typ/temporal/utils");
}

TEST(Fault, OtherExceptionsHaveNoPlace) {
  EXPECT_EQ(decorate_error(caught(std::out_of_range("index"))), "# unknown:0:0 \nindex, backtrace: \nNone");
  // A thrown number is no std::exception but still gets some text. A JumpContext has none.
  EXPECT_TRUE(downcast_err(caught(7)));
  EXPECT_EQ(downcast_err(caught(JumpContext())), std::nullopt);
  EXPECT_EQ(decorate_error(caught(JumpContext())), "pg function report unknown error");
}
