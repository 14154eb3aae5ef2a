#pragma once

#include <utility>
#include <vector>

namespace engine {

/// First in, first out, in one piece of memory that an empty queue doesn't have.
template <class T>
class Queue {
 public:
  size_t size() const { return items_.size() - head_; }
  bool empty() const { return size() == 0; }

  void push(T item) {
    if (items_.size() == items_.capacity() && head_ * 2 >= items_.size()) {
      items_.erase(items_.begin(), items_.begin() + head_);
      head_ = 0;
    }
    items_.push_back(std::move(item));
  }

  T pop() {
    T item = std::move(items_[head_]);
    if (++head_ == items_.size()) {
      items_.clear();
      head_ = 0;
    }
    return item;
  }

 private:
  std::vector<T> items_;
  size_t head_ = 0;  // the items before it are gone
};

}  // namespace engine
