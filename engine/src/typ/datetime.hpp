#pragma once
// Dates, times and intervals are plain counts, and columns store them as such. They count from 2000-01-01 in the
// Gregorian calendar, which is taken to hold for all times. So does the host: a date, time or timestamp reaches it
// unchanged (pg-extension/src/types.hpp shows the way).

#include <algorithm>
#include <compare>
#include <cstdint>
#include <limits>

#include "wire/record.hpp"

namespace engine {

constexpr int64_t microseconds_per_day = 86'400'000'000;

/// Days since 2000-01-01. The smallest and the largest number stand for minus and plus infinity.
struct Date {
  int32_t v;

  constexpr bool infinite() const {
    return v == std::numeric_limits<int32_t>::min() || v == std::numeric_limits<int32_t>::max();
  }
  WIRE_BARE(Date, v)
  auto operator<=>(const Date&) const = default;
};

/// Microseconds since midnight.
struct Time {
  int64_t v;
  WIRE_BARE(Time, v)
  auto operator<=>(const Time&) const = default;
};

/// Microseconds since 2000-01-01 00:00. The smallest and the largest number stand for minus and plus infinity.
struct Timestamp {
  int64_t v;
  WIRE_BARE(Timestamp, v)
  auto operator<=>(const Timestamp&) const = default;
};

/// The same count as in `Timestamp`, read in UTC. No zone is stored or applied anywhere.
struct TimestampTz {
  int64_t v;
  WIRE_BARE(TimestampTz, v)
  auto operator<=>(const TimestampTz&) const = default;
};

/// Whether a timestamp of either kind is infinite.
constexpr bool infinite(int64_t timestamp) {
  return timestamp == std::numeric_limits<int64_t>::min() || timestamp == std::numeric_limits<int64_t>::max();
}

/// Three parts that are never turned into each other: a month has no fixed number of days.
struct Interval {
  int32_t month, day;
  int64_t ns;

  WIRE_NAMED(Interval, "MonthDayNano", month, day, ns)

  constexpr int64_t microseconds() const { return ns / 1000; }
  bool operator==(const Interval&) const = default;
};

/// Midnight of the day; an infinite date gives the infinite timestamp of its side. A day that is too late for a
/// timestamp gives the last midnight, which lies behind all timestamps that the host has.
constexpr Timestamp date_to_timestamp(Date date) {
  constexpr int64_t infinity = std::numeric_limits<int64_t>::max();
  constexpr int32_t last_day = infinity / microseconds_per_day;
  if (date.v == std::numeric_limits<int32_t>::min()) return {std::numeric_limits<int64_t>::min()};
  // A factor of 32 bits lets several dates be multiplied at a time.
  static_assert(int64_t(10'546'875) << 13 == microseconds_per_day);
  int64_t midnight = int64_t(std::min(date.v, last_day)) * 10'546'875 << 13;
  // Vectors add faster than they choose.
  return {midnight + (date.v == std::numeric_limits<int32_t>::max() ? infinity % microseconds_per_day : 0)};
}

/// The first moment that interval arithmetic takes, 4714-11-24 BC. An earlier one that isn't infinite is the fault
/// "Timestamp out of range.".
constexpr int64_t first_timestamp = -2'451'545 * microseconds_per_day;

/// A day in the Gregorian calendar. Month 0 is December of the year before.
struct CalendarDay {
  int32_t year, month, day;
};
CalendarDay split_day(int32_t days_since_2000);
int32_t join_day(CalendarDay date);

/// A moment as a day and the microseconds since its midnight.
struct DayTime {
  int32_t days_since_2000;
  int64_t time_of_day;
};
/// Faults before `first_timestamp`.
DayTime split_timestamp(int64_t timestamp);

/// Adds the interval's months, then its days, then its time, or takes them away where `sign` is -1. The day of the
/// month stays and may run over: a month after January 31 is March 3, or March 2 in a leap year.
/// Infinity stays infinite, overflow wraps.
Timestamp add_interval(Date date, const Interval& interval, int sign = 1);
Timestamp add_interval(Timestamp timestamp, const Interval& interval, int sign = 1);
TimestampTz add_interval(TimestampTz timestamp, const Interval& interval, int sign = 1);

}  // namespace engine
