#pragma once

#include <memory>
#include <stop_token>

#include "async/condvar.hpp"
#include "async/queue.hpp"
#include "error.hpp"

namespace engine {

/// The failure of somebody who can't go on without the receiver.
inline Error channel_closed() { return Error::internal("channel closed"); }

template <class T>
class Sender;
template <class T>
class Receiver;

/// A bounded queue between coroutines, with many senders and one receiver. It ends when the last sender is gone.
///
///   auto [sender, receiver] = Channel<int>(10);
template <class T>
struct Channel {
  Sender<T> sender;
  Receiver<T> receiver;

  explicit Channel(size_t capacity);
};

template <class T>
struct ChannelState {
  std::mutex mutex;
  Condvar arrived, room;
  Queue<T> items;
  const size_t capacity;
  size_t senders = 0;
  bool broken = false;
  std::stop_source receiver_gone;

  bool closed() const { return receiver_gone.stop_requested(); }
  bool full() const { return items.size() >= capacity; }
  /// Whether the receiver has nothing to wait for.
  bool has_answer() const { return !items.empty() || senders == 0 || broken; }

  explicit ChannelState(size_t capacity) : capacity(capacity) {
    if (capacity == 0) fault("mpsc bounded channel requires buffer > 0");
  }
};

template <class T>
class Sender {
 public:
  enum class Sent { Yes, Full, Closed };

  Sender() = default;
  Sender(const Sender& other) : Sender(other.state_) {}
  Sender(Sender&& other) noexcept = default;
  Sender& operator=(Sender other) noexcept {
    std::swap(state_, other.state_);
    return *this;
  }
  ~Sender() {
    if (!state_) return;
    std::unique_lock lock(state_->mutex);
    if (--state_->senders == 0) state_->arrived.notify_one(lock);
  }

  /// Waits for room. False if the receiver has gone, or if `give_up` signals before there is room; the item is then
  /// dropped.
  Async<bool> send(T item, std::stop_token give_up = {}) const {
    co_await GiveWay();
    ChannelState<T>& state = *state_;
    std::stop_callback wake(give_up, WakeAll{state.mutex, state.room});
    std::unique_lock lock(state.mutex);
    while (!state.closed() && state.full() && !give_up.stop_requested()) co_await state.room.wait(lock);
    if (state.closed() || state.full()) co_return false;
    state.items.push(std::move(item));
    bool awaited = state.arrived.notify_one(lock);
    if (!awaited) hurry();
    co_return true;
  }

  /// Takes the item only if there is room for it at once.
  Sent try_send(T& item) const {
    std::unique_lock lock(state_->mutex);
    if (state_->closed()) return Sent::Closed;
    if (state_->full()) return Sent::Full;
    state_->items.push(std::move(item));
    if (!state_->arrived.notify_one(lock)) hurry();
    return Sent::Yes;
  }

  /// Whether the receiver waits for an item.
  bool awaited() const {
    std::lock_guard lock(state_->mutex);
    return state_->arrived.awaited();
  }

  /// Makes the receiver fail from now on: for a sender who can neither send all that it had to nor an error in its
  /// place. It needs no memory. A sender that was moved away has nothing to break.
  void break_off() const noexcept {
    if (!state_) return;
    std::unique_lock lock(state_->mutex);
    state_->broken = true;
    state_->arrived.notify_all(lock);
  }

  /// Whether the receiver has gone.
  bool closed() const { return state_->closed(); }
  /// Signals when the receiver goes: for who waits for something else meanwhile.
  std::stop_token on_close() const { return state_->receiver_gone.get_token(); }

 private:
  friend Channel<T>;
  explicit Sender(std::shared_ptr<ChannelState<T>> state) : state_(std::move(state)) {
    if (!state_) return;
    std::lock_guard lock(state_->mutex);
    state_->senders++;
  }

  std::shared_ptr<ChannelState<T>> state_;
};

template <class T>
class Receiver {
 public:
  Receiver() = default;
  Receiver(Receiver&& other) noexcept = default;
  Receiver& operator=(Receiver other) noexcept {
    std::swap(state_, other.state_);
    return *this;
  }
  ~Receiver() {
    if (!state_) return;
    state_->receiver_gone.request_stop();
    Queue<T> dropped;  // destroyed without the lock: an item may hold a sender of this channel
    std::unique_lock lock(state_->mutex);
    std::swap(dropped, state_->items);
    state_->room.notify_all(lock);
  }

  /// The next item, or nothing once all senders are gone and all their items received. Nothing, too, if `give_up`
  /// signals before an item is there.
  Async<std::optional<T>> next(std::stop_token give_up = {}) {
    ChannelState<T>& state = *state_;
    if (GiveWay::wanted() && has_answer()) co_await GiveWay();  // else it is about to wait, which does the same
    std::stop_callback wake(give_up, WakeAll{state.mutex, state.arrived});
    std::unique_lock lock(state.mutex);
    while (!state.has_answer() && !give_up.stop_requested()) co_await state.arrived.wait(lock);
    if (state.broken) throw Error::internal("a task broke off, probably for lack of memory");
    if (state.items.empty()) co_return std::nullopt;
    std::optional<T> item = state.items.pop();
    // Waking a thread costs more than light work on a block, so a sender sleeps on until it has room for several.
    bool awaited = state.items.size() <= state.capacity / 2 && state.room.notify_one(lock);
    if (lock) lock.unlock();
    if (!awaited) hurry();
    co_return item;
  }

  /// Whether `next` would return without waiting.
  bool has_answer() const {
    std::lock_guard lock(state_->mutex);
    return state_->has_answer();
  }

  /// Whether `next` would give an item without waiting.
  bool has_item() const {
    std::lock_guard lock(state_->mutex);
    return !state_->items.empty();
  }

  /// Waits until `next` has an answer, but not longer than `time` or until `give_up` signals. False if there is none.
  Async<bool> ready_within(std::chrono::nanoseconds time, std::stop_token give_up = {}) {
    ChannelState<T>& state = *state_;
    if (has_answer()) co_return true;
    Alarm alarm(std::chrono::steady_clock::now() + time, state.mutex, state.arrived);
    std::stop_callback wake(give_up, WakeAll{state.mutex, state.arrived});
    std::unique_lock lock(state.mutex);
    while (!state.has_answer() && !alarm.rung() && !give_up.stop_requested()) co_await state.arrived.wait(lock);
    co_return state.has_answer();
  }

 private:
  friend Channel<T>;
  explicit Receiver(std::shared_ptr<ChannelState<T>> state) : state_(std::move(state)) {}

  std::shared_ptr<ChannelState<T>> state_;
};

template <class T>
Channel<T>::Channel(size_t capacity) : sender(std::make_shared<ChannelState<T>>(capacity)), receiver(sender.state_) {}

}  // namespace engine
