#pragma once

#include <algorithm>
#include <cstdlib>
#include <memory>
#include <new>
#include <type_traits>

namespace vorlane {

// A small struct for each group. Unlike a std::vector it lets the system move a large array when it grows:
// with very many groups, writing to memory for the first time costs more than adding up.
template <class State>
class StateArray {
  static_assert(std::is_trivially_copyable_v<State>);

 public:
  StateArray() = default;
  StateArray(const StateArray&) = delete;
  StateArray& operator=(const StateArray&) = delete;
  ~StateArray() { std::free(states_); }

  size_t size() const noexcept { return size_; }
  bool empty() const noexcept { return size_ == 0; }
  State* data() noexcept { return states_; }
  State& operator[](size_t group) noexcept { return states_[group]; }
  const State& operator[](size_t group) const noexcept { return states_[group]; }

  void resize(size_t size) {
    if (size > capacity_) reserve(std::max(size, 2 * capacity_));
    if (size > size_) std::uninitialized_value_construct(states_ + size_, states_ + size);
    size_ = size;
  }

 private:
  void reserve(size_t capacity) {
    void* const larger = std::realloc(states_, capacity * sizeof(State));
    if (larger == nullptr) throw std::bad_alloc();
    states_ = static_cast<State*>(larger);
    capacity_ = capacity;
  }

  State* states_ = nullptr;
  size_t size_ = 0, capacity_ = 0;
};

}  // namespace vorlane
