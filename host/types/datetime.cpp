// Dates, times and intervals.

#include <chrono>
#include <cstdio>
#include <cstdlib>

#include "host/types/values.hpp"

namespace {

using namespace std::chrono;

constexpr int64 day_us = host::microseconds_per_day, hour_us = day_us / 24, minute_us = hour_us / 60,
                second_us = minute_us / 60;
// Day 0 of dates and microsecond 0 of timestamps is the start of 2000-01-01.
constexpr sys_days epoch = sys_days{year{2000} / 1 / 1};

// On success `*in` moves past the date; on failure it stays put, so the caller can still report or
// try something else.
bool parse_date(const char** in, int64* days) {
  int y, length = 0;
  unsigned m, d;
  // %n stores the length read but isn't counted in the result, hence 3 and not 4.
  if (sscanf(*in, "%d-%u-%u%n", &y, &m, &d, &length) != 3) return false;
  year_month_day date{year{y}, month{m}, day{d}};
  // Refuses days the calendar lacks, such as 2023-02-30.
  if (!date.ok()) return false;
  *days = (sys_days{date} - epoch).count();
  *in += length;
  return true;
}

/// [-]HH:MM[:SS[.ffffff]]
bool parse_time(const char** in, int64* time) {
  // Also serves as the number of characters to skip before the hours. The sign covers the whole
  // time: "-01:30" gives minus 90 minutes, not -1 hour plus 30 minutes.
  bool negative = **in == '-';
  unsigned h, m;
  int length = 0;
  // Hours have no limit here because an interval may hold more than 24; parse_datetime checks the
  // range for times of day.
  if (sscanf(*in + negative, "%u:%u%n", &h, &m, &length) != 2 || m > 59) return false;
  const char* rest = *in + negative + length;
  double seconds = 0;
  if (*rest == ':') {
    char* end;
    // The fraction is read along with the seconds, and adding 0.5 below rounds to the nearest
    // microsecond. Exactly 60 is accepted and carries into the next minute.
    seconds = strtod(rest + 1, &end);
    if (end == rest + 1 || seconds < 0 || seconds > 60) return false;
    rest = end;
  }
  *time = h * hour_us + m * minute_us + static_cast<int64>(seconds * second_us + 0.5);
  if (negative) *time = -*time;
  *in = rest;
  return true;
}

Interval* parse_interval(const char* text) {
  Interval* result = static_cast<Interval*>(palloc0(sizeof(Interval)));
  for (const char* in = text; *in;) {
    if (*in == ' ') {
      in++;
      continue;
    }
    // A time is tried first; when no colon follows the number, as in "3 days", `in` hasn't moved
    // and the same text is read as a count with a unit.
    if (parse_time(&in, &result->time)) continue;
    int count, length = 0;
    char unit[8];
    if (sscanf(in, "%d %7[a-z]%n", &count, unit, &length) != 2) host::invalid_input("interval", text);
    // Comparing only the first letters accepts singular and plural alike: "mon", "mons" and
    // "months". Counts add up, so "1 year 2 mons" becomes 14 months.
    if (!strncmp(unit, "year", 4))
      result->month += 12 * count;
    else if (!strncmp(unit, "mon", 3))
      result->month += count;
    else if (!strncmp(unit, "day", 3))
      result->day += count;
    else
      host::invalid_input("interval", text);
    in += length;
  }
  return result;
}

void append_date(StringInfo out, int64 days) {
  if (days == DATEVAL_NOBEGIN || days == DATEVAL_NOEND)
    return appendStringInfoString(out, days > 0 ? "infinity" : "-infinity");
  year_month_day date{epoch + std::chrono::days{days}};
  appendStringInfo(out, "%04d-%02u-%02u", int{date.year()}, unsigned{date.month()}, unsigned{date.day()});
}

void append_time(StringInfo out, int64 time) {
  // The sign is written once in front, and the parts are then taken from the absolute value, so
  // they can't carry signs of their own.
  if (time < 0) appendStringInfoChar(out, '-');
  time = std::abs(time);
  appendStringInfo(out, "%02ld:%02ld:%02ld", time / hour_us, time / minute_us % 60, time / second_us % 60);
  // Whole seconds get no fraction. Otherwise some digit of the fraction isn't zero, so the loop
  // that trims zeros stops before the point: half a second goes from ".500000" to ".5".
  if (time % second_us == 0) return;
  appendStringInfo(out, ".%06ld", time % second_us);
  while (out->data[out->len - 1] == '0') out->data[--out->len] = '\0';
}

void append_interval(StringInfo out, const Interval& interval) {
  // Skips zero parts and puts a blank before a part unless it is the first. The buffer must
  // therefore be empty when append_interval starts. 14 months print as "1 year 2 mons".
  auto part = [=](int count, const char* unit) {
    if (count) appendStringInfo(out, "%s%d %s%s", out->len ? " " : "", count, unit, count == 1 ? "" : "s");
  };
  part(interval.month / 12, "year");
  part(interval.month % 12, "mon");
  part(interval.day, "day");
  // A zero time is left out after other parts, but an interval of nothing at all still prints
  // "00:00:00".
  if (!interval.time && out->len) return;
  if (out->len) appendStringInfoChar(out, ' ');
  append_time(out, interval.time);
}

// Division cuts toward zero, so a negative remainder needs one day less. Timestamp -1 lies in day
// -1, not day 0, which leaves a time of day of 23:59:59.999999 rather than a negative one.
int64 floor_days(Timestamp timestamp) { return timestamp / day_us - (timestamp % day_us < 0); }

}  // namespace

namespace host {

Datum parse_datetime(Oid type, const char* text) {
  if (type == INTERVALOID) return IntervalPGetDatum(parse_interval(text));
  const char* in = text;
  int64 days = 0, time = 0;
  bool valid = type == TIMEOID || parse_date(&in, &days);
  // A timestamp may end after its date and then means midnight; a TIMEOID text has no date and
  // must have a time.
  if (valid && type != DATEOID && (type == TIMEOID || *in)) {
    if (*in == ' ' || *in == 'T') in++;
    // The upper bound is included: 24:00 is a valid time, and in a timestamp it gives the midnight
    // that starts the next day.
    valid = parse_time(&in, &time) && time >= 0 && time <= day_us;
  }
  if (type == TIMESTAMPTZOID && !strcmp(in, "+00")) in += 3;  // the server lives in UTC
  // Whatever is left unread makes the input invalid, including a time after a DATEOID value or a
  // zone other than +00.
  if (!valid || *in) invalid_input(type == DATEOID ? "date" : type == TIMEOID ? "time" : "timestamp", text);
  if (type == DATEOID) return Int32GetDatum(static_cast<int32>(days));
  return Int64GetDatum(days * day_us + time);
}

char* print_datetime(Oid type, Datum value) {
  StringInfoData out;
  initStringInfo(&out);
  if (type == DATEOID) {
    append_date(&out, DatumGetInt32(value));
  } else if (type == TIMEOID) {
    append_time(&out, DatumGetInt64(value));
  } else if (type == INTERVALOID) {
    append_interval(&out, *DatumGetIntervalP(value));
  } else if (Timestamp timestamp = DatumGetInt64(value); timestamp == INT64_MAX || timestamp == INT64_MIN) {
    appendStringInfoString(&out, timestamp > 0 ? "infinity" : "-infinity");
  } else {
    append_date(&out, floor_days(timestamp));
    appendStringInfoChar(&out, ' ');
    // floor_days rounds down, so this is never negative and append_time writes no sign in the
    // middle of a timestamp.
    append_time(&out, timestamp - floor_days(timestamp) * day_us);
    if (type == TIMESTAMPTZOID) appendStringInfoString(&out, "+00");
  }
  return out.data;
}

Timestamp date_to_timestamp(DateADT date) {
  // The two infinite dates map to the infinite timestamps; multiplying them would give ordinary
  // numbers that no longer print as infinity.
  return date == DATEVAL_NOEND ? INT64_MAX : date == DATEVAL_NOBEGIN ? INT64_MIN : date * day_us;
}

// Months go first, then days, then the time, and the time of day is set aside while the calendar
// date moves. A sign of -1 subtracts each part.
Timestamp add_interval(Timestamp timestamp, const Interval* interval, int sign) {
  int64 days = floor_days(timestamp), time = timestamp - days * day_us;
  if (interval->month) {
    year_month_day date{epoch + std::chrono::days{days}};
    date += months{sign * interval->month};
    // A day that the new month lacks becomes its last day: 2024-01-31 plus one month is
    // 2024-02-29.
    if (!date.ok()) date = date.year() / date.month() / last;
    days = (sys_days{date} - epoch).count();
  }
  return (days + sign * interval->day) * day_us + time + sign * interval->time;
}

int compare_intervals(const Interval* a, const Interval* b) {
  // A month counts as 30 days, so "1 mon" equals "30 days". Large month counts exceed 64 bits once
  // turned into microseconds, hence the 128-bit sum.
  auto span = [](const Interval* i) { return __int128{i->month * 30L + i->day} * day_us + i->time; };
  return compare(span(a), span(b));
}

}  // namespace host
