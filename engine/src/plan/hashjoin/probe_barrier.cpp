#include "plan/hashjoin/probe_barrier.hpp"

#include "error.hpp"
#include "log.hpp"

namespace engine {

static constexpr std::string_view log_target = "engine::plan::hashjoin::utils";

std::vector<std::shared_ptr<ProbeBarrier>> ProbeBarrier::create(size_t participants) {
  auto inner = std::make_shared<Inner>();
  inner->remain = participants;
  std::vector<std::shared_ptr<ProbeBarrier>> handles;
  for (size_t i = 0; i < participants; i++) handles.emplace_back(new ProbeBarrier(inner));
  return handles;
}

ProbeBarrier::~ProbeBarrier() {
  if (consumed_) return;
  std::unique_lock lock(inner_->mutex);
  inner_->poisoned = true;
  log_line({Level::Error, log_target}, "poison the probe barrier, the remain of paricipants = ", inner_->remain);
  if (--inner_->remain == 0) inner_->complete.notify_all(lock);
}

Async<bool> ProbeBarrier::wait() {
  if (std::exchange(consumed_, true)) fault("assertion failed: !self.consumed");
  std::unique_lock lock(inner_->mutex);
  log_line({Level::Debug, log_target}, "waiting for probe barrier, the remain of paricipants = ", inner_->remain);
  bool last = --inner_->remain == 0;
  while (inner_->remain > 0 && !inner_->poisoned) co_await inner_->complete.wait(lock);
  bool sound = !inner_->poisoned;
  if (last) inner_->complete.notify_all(lock);
  co_return sound;
}

}  // namespace engine
