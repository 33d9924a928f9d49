#pragma once

#include <algorithm>
#include <memory>
#include <type_traits>

#include "base/growing_memory.h"

namespace vorlane {

// A small struct for each group. Unlike a vector, a large one grows without a copy beside it.
template <class State>
class StateArray {
  static_assert(std::is_trivially_copyable_v<State>);

 public:
  size_t size() const noexcept { return size_; }
  bool empty() const noexcept { return size_ == 0; }
  State* data() const noexcept { return static_cast<State*>(memory_.data()); }
  State& operator[](size_t group) noexcept { return data()[group]; }
  const State& operator[](size_t group) const noexcept { return data()[group]; }

  void resize(size_t size) {
    const size_t bytes = size * sizeof(State);
    if (bytes > memory_.size()) memory_.grow(std::max(bytes, 2 * memory_.size()));
    if (size > size_) std::uninitialized_value_construct(data() + size_, data() + size);
    size_ = size;
  }

 private:
  GrowingMemory memory_;
  size_t size_ = 0;
};

}  // namespace vorlane
