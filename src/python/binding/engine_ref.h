#pragma once

#include <memory>
#include <utility>

#include "python/binding/lock.h"

namespace vorlane {

// A Python object's share in a part of the engine, or null. The last share may have a transaction to roll
// back and a file to close, so each is given up without the interpreter lock.
template <class T>
class EngineRef {
 public:
  EngineRef() = default;
  explicit EngineRef(std::shared_ptr<T> shared) noexcept : shared_(std::move(shared)) {}
  EngineRef(const EngineRef&) = default;
  EngineRef(EngineRef&&) noexcept = default;
  EngineRef& operator=(EngineRef other) noexcept {
    shared_.swap(other.shared_);
    return *this;
  }
  ~EngineRef() {
    // When Python ends nobody else runs, and a second interpreter would not get the lock back.
    if (shared_ != nullptr && Py_IsInitialized() && InterpreterUnlocked::has_lock())
      without_lock([this] { shared_.reset(); });
  }

  explicit operator bool() const noexcept { return shared_ != nullptr; }
  T& operator*() const noexcept { return *shared_; }
  T* operator->() const noexcept { return shared_.get(); }
  const std::shared_ptr<T>& shared() const noexcept { return shared_; }

  // Calls `work(T&)` without the interpreter lock.
  template <class Work>
  auto run(Work work) const {
    return without_lock([&] { return work(*shared_); });
  }

 private:
  std::shared_ptr<T> shared_;
};

}  // namespace vorlane
