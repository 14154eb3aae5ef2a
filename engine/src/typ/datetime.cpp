#include "typ/datetime.hpp"

#include "error.hpp"

namespace engine {

// Sums and products wrap around, which only unsigned numbers may do.
static constexpr int32_t wrap(uint32_t v) { return int32_t(v); }
static constexpr int64_t wrap(uint64_t v) { return int64_t(v); }

// Years begin in March here, so that a leap day is the last day of its year; 7834 / 256 is the mean length of the
// months from March to January.
CalendarDay split_day(int32_t days_since_2000) {
  uint32_t j = uint32_t(days_since_2000) + 2'483'589;
  uint32_t quad = j / 146'097;
  uint32_t extra = (j - quad * 146'097) * 4 + 3;
  j += 60 + quad * 3 + extra / 146'097;
  quad = j / 1461;
  j -= quad * 1461;
  uint32_t y = j * 4 / 1461;
  j = (y != 0 ? (j + 305) % 365 : (j + 306) % 366) + 123;
  uint32_t q = j * 2141 / 65'536;
  return {wrap(y + quad * 4 - 4800), wrap((q + 10) % 12 + 1), wrap(j - 7834 * q / 256)};
}

int32_t join_day(CalendarDay date) {
  bool after_february = date.month > 2;
  int32_t month = date.month + (after_february ? 1 : 13);
  int32_t year = wrap(uint32_t(date.year) + (after_february ? 4800 : 4799));
  int32_t century = year / 100;
  return wrap(uint32_t(year) * 365 - 32'167 + uint32_t(year / 4 - century + century / 4) +
              uint32_t(7834 * month / 256) + uint32_t(date.day) - 2'451'545);
}

DayTime split_timestamp(int64_t timestamp) {
  // Known to callers under this module's name.
  if (timestamp < first_timestamp) throw Fault("Timestamp out of range.", {"engine/src/typ/temporal/utils", 0, 0});
  int64_t day = timestamp / microseconds_per_day;
  int64_t time_of_day = timestamp % microseconds_per_day;
  if (time_of_day < 0) {
    day--;
    time_of_day += microseconds_per_day;
  }
  return {int32_t(day), time_of_day};
}

namespace {

int32_t shift_months(int32_t days_since_2000, uint32_t months) {
  CalendarDay date = split_day(days_since_2000);
  int32_t month = wrap(uint32_t(date.month) + months);
  date.year = wrap(uint32_t(date.year) + uint32_t(month / 12));
  date.month = month % 12;
  if (date.month < 0) {
    date.month += 12;
    date.year = wrap(uint32_t(date.year) - 1);
  }
  return join_day(date);
}

int64_t add(int32_t day, int64_t time_of_day, const Interval& interval, int sign) {
  // Splitting a day and joining it again changes nothing, so an interval without months is spared that.
  if (interval.month != 0) day = shift_months(day, uint32_t(sign) * uint32_t(interval.month));
  day = wrap(uint32_t(day) + uint32_t(sign) * uint32_t(interval.day));
  return wrap(uint64_t(day) * uint64_t(microseconds_per_day) + uint64_t(time_of_day) +
              uint64_t(int64_t(sign)) * uint64_t(interval.microseconds()));
}

int64_t add(int64_t timestamp, const Interval& interval, int sign) {
  if (infinite(timestamp)) return timestamp;
  DayTime moment = split_timestamp(timestamp);
  return add(moment.days_since_2000, moment.time_of_day, interval, sign);
}

}  // namespace

Timestamp add_interval(Date date, const Interval& interval, int sign) {
  if (date.infinite()) return date_to_timestamp(date);
  return {add(date.v, 0, interval, sign)};
}

Timestamp add_interval(Timestamp timestamp, const Interval& interval, int sign) {
  return {add(timestamp.v, interval, sign)};
}

TimestampTz add_interval(TimestampTz timestamp, const Interval& interval, int sign) {
  return {add(timestamp.v, interval, sign)};
}

}  // namespace engine
