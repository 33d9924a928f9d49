#pragma once

#include <atomic>

#include "python/binding/ref.h"

namespace vorlane {

// A reference that the engine keeps, to call the object later. It may end on any thread: without the
// interpreter lock the object is given back when the lock is next taken, and not at all once the interpreter
// has ended or when there is no memory left to note it.
class KeptRef {
 public:
  explicit KeptRef(PyRef object) noexcept : object_(object.release()) {}
  ~KeptRef();
  KeptRef(const KeptRef&) = delete;
  KeptRef& operator=(const KeptRef&) = delete;

  PyObject* get() const noexcept { return object_; }

  // For whoever has just taken the lock.
  static void release_abandoned() noexcept {
    if (any_abandoned_.load(std::memory_order_relaxed)) [[unlikely]]
      release_all_abandoned();
  }

 private:
  static void release_all_abandoned() noexcept;

  static inline std::atomic<bool> any_abandoned_{false};

  PyObject* const object_;
};

}  // namespace vorlane
