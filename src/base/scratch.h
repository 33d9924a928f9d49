#pragma once

#include <memory>
#include <utility>

namespace vorlane {

// Borrows this thread's spare object of type T, with whatever buffers it kept from its last use, and gives it
// back at the end. A borrower inside another one gets an object of its own. The borrower clears what it
// finds.
template <class T>
class Scratch {
 public:
  Scratch() : object_(std::move(spare())) {
    if (object_ == nullptr) object_ = std::make_unique<T>();
  }
  ~Scratch() { spare() = std::move(object_); }
  Scratch(const Scratch&) = delete;
  Scratch& operator=(const Scratch&) = delete;

  T& operator*() noexcept { return *object_; }
  T* operator->() noexcept { return object_.get(); }

 private:
  static std::unique_ptr<T>& spare() {
    thread_local std::unique_ptr<T> object;
    return object;
  }

  std::unique_ptr<T> object_;
};

}  // namespace vorlane
