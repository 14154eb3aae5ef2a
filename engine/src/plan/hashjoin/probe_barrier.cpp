/*
 * The handles share one barrier and count; each leaves the count once, in wait() or, failing that,
 * in its destructor.
 */
#include "plan/hashjoin/probe_barrier.hpp"

#include "error.hpp"
#include "log.hpp"

namespace engine {

std::vector<std::shared_ptr<ProbeBarrier>> ProbeBarrier::create(size_t participants) {
  auto inner = std::make_shared<Inner>();
  std::vector<std::shared_ptr<ProbeBarrier>> handles;
  // All attach before any handle is given out, so an early worker can't miss later ones.
  for (size_t i = 0; i < participants; i++) handles.emplace_back(new ProbeBarrier(inner));
  return handles;
}

ProbeBarrier::ProbeBarrier(std::shared_ptr<Inner> inner) : inner_(std::move(inner)), guard_(inner_->barrier.attach()) {
  inner_->remain++;
}

ProbeBarrier::~ProbeBarrier() {
  if (consumed_) return;
  log_line(excused_ ? Level::Debug : Level::Error,
           "poison the probe barrier, the remain of paricipants = ", inner_->remain--);
}

Async<bool> ProbeBarrier::wait() {
  if (std::exchange(consumed_, true)) fault("assertion failed: !self.consumed");
  // Logs the count before its own decrement: of 4 participants, the first logs 4, the last 1.
  log_line(Level::Debug, "waiting for probe barrier, the remain of paricipants = ", inner_->remain--);
  try {
    co_await guard_.detach_and_wait();
  } catch (const Error&) {
    co_return false;
  }
  co_return true;
}

}  // namespace engine
