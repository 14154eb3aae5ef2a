/*
 * Measures the runs of a task and adds them up. Each run begins with start_execute(), which sets
 * the time that trace_send() and stop_execute() measure from; asking for a time before any start
 * is a fault.
 */
#include "instrument.hpp"

#include "error.hpp"

namespace engine {

Duration::Duration(std::chrono::nanoseconds time) : secs(time.count() / 1000000000), nanos(time.count() % 1000000000) {}

Duration& Duration::operator+=(const Duration& other) {
  nanos += other.nanos;
  // Both parts are below a second, so one carry is enough and 32 bits hold the sum: 0.7 s and 0.6
  // s make 1300000000 ns, which becomes 1 s and 300000000 ns.
  uint64_t carry = nanos >= 1000000000;
  if (carry) nanos -= 1000000000;
  if (__builtin_add_overflow(secs, other.secs, &secs) || __builtin_add_overflow(secs, carry, &secs))
    fault("overflow when adding durations");
  return *this;
}

void Instrumentation::start_execute() {
  start_ = std::chrono::steady_clock::now();
  first_block_ = true;
  nloops++;
}

void Instrumentation::trace_send(const DataBlock& block) {
  if (std::exchange(first_block_, false)) first_tuple += since_start();
  ntuples += block.num_rows();
}

void Instrumentation::stop_execute() { counter += since_start(); }

Instrumentation& Instrumentation::operator+=(const Instrumentation& other) {
  first_tuple += other.first_tuple;
  counter += other.counter;
  ntuples += other.ntuples;
  nloops += other.nloops;
  return *this;
}

Duration Instrumentation::since_start() const {
  if (!start_) fault("a run is measured that has not started");
  return Duration(std::chrono::steady_clock::now() - *start_);
}

}  // namespace engine
