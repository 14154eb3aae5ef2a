#include <gtest/gtest.h>

#include "error.hpp"
#include "typ/datetime.hpp"

using namespace engine;

namespace {

bool leap(int year) { return year % 4 == 0 && (year % 100 != 0 || year % 400 == 0); }

int month_length(int year, int month) {
  constexpr int lengths[] = {31, 28, 31, 30, 31, 30, 31, 31, 30, 31, 30, 31};
  return month == 2 && leap(year) ? 29 : lengths[month - 1];
}

/// Days from 2000-01-01, counted year by year and month by month.
int day_number(int year, int month, int day) {
  int days = day - 1;
  for (int y = 2000; y < year; y++) days += 365 + leap(y);
  for (int y = year; y < 2000; y++) days -= 365 + leap(y);
  for (int m = 1; m < month; m++) days += month_length(year, m);
  return days;
}

constexpr int64_t hour = 3'600'000'000, forever = std::numeric_limits<int64_t>::max();

}  // namespace

// Every day of ten thousand years, each moved by another number of months.
TEST(Interval, MonthsFollowTheCalendar) {
  std::vector<int> first_of_month;  // from the year 1 on
  for (int day = day_number(1, 1, 1), year = 1; year <= 10'010; year++)
    for (int month = 1; month <= 12; day += month_length(year, month++)) first_of_month.push_back(day);

  int day = first_of_month[0];
  for (int m = 0; m < 9999 * 12; m++)
    for (int day_of_month = 1; day < first_of_month[m + 1]; day++, day_of_month++) {
      int months = day % 120;
      if (m + months < 0) continue;
      int64_t expected = (first_of_month[m + months] + day_of_month - 1) * microseconds_per_day;
      ASSERT_EQ(add_interval(Date{day}, {months, 0, 0}).v, expected) << day << " + " << months;
      ASSERT_EQ(add_interval(Date{day}, {-months, 0, 0}, -1).v, expected) << day << " - " << -months;
      ASSERT_EQ(add_interval(Timestamp{day * microseconds_per_day + 5}, {months, 0, 0}).v, expected + 5);
    }
}

TEST(Interval, MonthsThenDaysThenTime) {
  struct {
    int year, month, day, hours, sign;
    Interval interval;
    int to_year, to_month, to_day;
    int64_t time;
  } cases[] = {
      {2023, 1, 31, 0, 1, {1, 0, 0}, 2023, 3, 3, 0},
      {2024, 1, 31, 10, 1, {1, 0, 0}, 2024, 3, 2, 10 * hour},
      {2023, 5, 31, 0, -1, {13, 0, 0}, 2022, 5, 1, 0},
      {2000, 12, 1, 0, -1, {12, 0, 0}, 1999, 12, 1, 0},
      {2001, 1, 31, 10, 1, {1, 1, 1000 * hour}, 2001, 3, 4, 11 * hour},
      {2023, 3, 15, 0, -1, {0, 1, 1500}, 2023, 3, 13, 24 * hour - 1},
      {1995, 3, 15, 1, 1, {0, 0, -1999}, 1995, 3, 15, hour - 1},
      {1995, 3, 15, 1, 1, {0, 0, 0}, 1995, 3, 15, hour},
  };
  for (auto& c : cases) {
    int day = day_number(c.year, c.month, c.day);
    int64_t expected = day_number(c.to_year, c.to_month, c.to_day) * microseconds_per_day + c.time;
    int64_t moment = day * microseconds_per_day + c.hours * hour;
    EXPECT_EQ(add_interval(Timestamp{moment}, c.interval, c.sign).v, expected) << c.year << "-" << c.month;
    EXPECT_EQ(add_interval(TimestampTz{moment}, c.interval, c.sign).v, expected) << c.year << "-" << c.month;
    if (c.hours == 0) {
      EXPECT_EQ(add_interval(Date{day}, c.interval, c.sign).v, expected) << c.year << "-" << c.month;
    }
  }
}

TEST(Interval, InfinityStaysAndPrehistoryFaults) {
  Date past{std::numeric_limits<int32_t>::min()}, future{std::numeric_limits<int32_t>::max()};
  for (int sign : {1, -1}) {
    EXPECT_EQ(add_interval(past, {1, 2, 3000}, sign).v, -forever - 1);
    EXPECT_EQ(add_interval(future, {1, 2, 3000}, sign).v, forever);
    EXPECT_EQ(add_interval(Timestamp{forever}, {1, 2, 3000}, sign).v, forever);
    for (int64_t early : {-forever - 1, first_timestamp - 1}) {
      EXPECT_THROW(add_interval(Timestamp{early}, {}, sign), Fault);
      EXPECT_THROW(add_interval(TimestampTz{early}, {}, sign), Fault);
    }
    EXPECT_EQ(add_interval(Timestamp{first_timestamp}, {}, sign).v, first_timestamp);
    // The largest counts wrap; the sanitizers watch that nothing else happens.
    Interval largest{std::numeric_limits<int32_t>::min(), std::numeric_limits<int32_t>::min(), -forever - 1};
    add_interval(Timestamp{forever - 1}, largest, sign);
    add_interval(Date{future.v - 1}, largest, sign);
    add_interval(Date{past.v + 1}, largest, sign);
  }
}
