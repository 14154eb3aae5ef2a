/*
 * Writes a duration in the largest unit that it fills, with integers only, so nothing is rounded.
 */
#include "stopwatch.hpp"

namespace engine {

std::string duration_text(std::chrono::nanoseconds duration) {
  constexpr const char* unit_names[] = {"ns", "µs", "ms", "s"};
  int64_t count = duration.count(), unit = 1;
  size_t name = 0;
  for (; name + 1 < std::size(unit_names) && count >= unit * 1000; name++) unit *= 1000;
  std::string text = std::to_string(count / unit);
  if (count % unit > 0) text += '.';
  // The rest of 1050 ns is 50: '0' for the hundreds, then '5', so "1.05µs".
  for (count %= unit; count > 0; count %= unit) text += char('0' + count / (unit /= 10));
  return text + unit_names[name];
}

}  // namespace engine
