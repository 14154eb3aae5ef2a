#pragma once
// Times a piece of our code beside a rival that does the same job, in turns within one run.

#include <algorithm>
#include <chrono>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <string>
#include <string_view>
#include <vector>

class Bench {
 public:
  /// The first argument of the program, if any, is a word that the names of the cases must hold.
  Bench(int argc, char** argv) : word_(argc > 1 ? argv[1] : "") {}

  bool wants(std::string_view name) const { return name.find(word_) != name.npos; }
  bool wants_any(std::initializer_list<std::string_view> names) const {
    return std::ranges::any_of(names, [&](std::string_view name) { return wants(name); });
  }

  /// Prints "name, our time, the rival's time, ratio" per item; one call of a function handles `items` items.
  template <class Ours, class Rival>
  void compare(std::string_view name, size_t items, Ours ours, Rival rival) {
    if (!wants(name)) return;
    size_t our_calls = calls_per_round(ours), rival_calls = calls_per_round(rival);
    std::vector<double> our_times, rival_times;
    for (int round = 0; round < 15; round++) {
      our_times.push_back(nanoseconds(ours, our_calls) / double(our_calls * items));
      rival_times.push_back(nanoseconds(rival, rival_calls) / double(rival_calls * items));
    }
    print(name, median(our_times), median(rival_times));
  }

  /// The same for whole queries, in milliseconds. Both give a checksum of their answer, and the two must agree.
  template <class Ours, class Rival>
  void compare_answers(std::string_view name, Ours ours, Rival rival) {
    double our_sum = 0, rival_sum = 0;
    compare_runs(
        name, [&] { our_sum = ours(); },
        [&] {
          rival_sum = rival();
          expect_equal(name, our_sum, rival_sum);
        });
  }

  /// Without a look at the answers. Gives our time.
  template <class Ours, class Rival>
  double compare_runs(std::string_view name, Ours ours, Rival rival) {
    if (!wants(name)) return 0;
    std::vector<double> our_times, rival_times;
    for (int round = 0; round < 7; round++) {
      our_times.push_back(milliseconds(ours));
      rival_times.push_back(milliseconds(rival));
    }
    print(name, median(our_times), median(rival_times), "ms");
    return median(our_times);
  }

  static void expect_equal(std::string_view name, double ours, double rival) {
    if (std::abs(ours - rival) <= 1e-9 * std::abs(rival)) return;  // floats are added in any order
    std::fprintf(stderr, "%.*s: our answer is %.17g, the rival's %.17g\n", int(name.size()), name.data(), ours, rival);
    std::exit(1);
  }

  static void print(std::string_view name, double ours, double rival, const char* unit = "ns") {
    std::printf("%-52.*s %12.2f %s %12.2f %s %8.2f\n", int(name.size()), name.data(), ours, unit, rival, unit,
                ours / rival);
    std::fflush(stdout);
  }

  template <class F>
  static double milliseconds(F f) {
    return nanoseconds(f, 1) / 1e6;
  }

  static double median(std::vector<double> times) {
    std::nth_element(times.begin(), times.begin() + times.size() / 2, times.end());
    return times[times.size() / 2];
  }

 private:
  template <class F>
  static double nanoseconds(F& f, size_t calls) {
    auto start = std::chrono::steady_clock::now();
    for (size_t i = 0; i < calls; i++) f();
    return std::chrono::duration<double, std::nano>(std::chrono::steady_clock::now() - start).count();
  }

  /// As many calls as take about five milliseconds, so that the clock's own cost doesn't show.
  template <class F>
  static size_t calls_per_round(F& f) {
    size_t calls = 1;
    while (nanoseconds(f, calls) < 5e6 && calls < (size_t(1) << 30)) calls *= 2;
    return calls;
  }

  std::string_view word_;
};

/// What a cancel may take. It stands in the place of a rival.
constexpr double cancel_aim_ms = 100;

/// Keeps the compiler from dropping a result that nobody reads.
template <class T>
inline void keep(const T& value) {
  asm volatile("" : : "g"(&value) : "memory");
}

/// The peak of a process's resident memory, in MiB.
inline double high_water_mark(const std::string& process = "self") {
  std::ifstream status("/proc/" + process + "/status");
  double kilobytes = 0;
  for (std::string word; status >> word;)
    if (word == "VmHWM:") status >> kilobytes;
  return kilobytes / 1024;
}

/// Sets the mark to what is resident now.
inline void reset_high_water_mark(const std::string& process = "self") {
  std::ofstream("/proc/" + process + "/clear_refs") << "5";
}
