#pragma once

#include <utility>

namespace vorlane {

// What a Box does with its object. The functions are not inline, so that a header can hold boxes of a type
// that is complete only elsewhere: it declares `extern template struct BoxOperations<T>`, and one source file
// defines and instantiates it.
template <class T>
struct BoxOperations {
  static T* copy(const T& object);
  static bool equal(const T& a, const T& b);
  static void destroy(T* object) noexcept;
};

// Owns one object, or none, and copies and compares it as if it were the object itself. Trees are made of
// these.
template <class T>
class Box {
 public:
  Box() = default;
  explicit Box(T* object) noexcept : object_(object) {}
  Box(const Box& other) : object_(other ? BoxOperations<T>::copy(*other) : nullptr) {}
  Box(Box&& other) noexcept : object_(std::exchange(other.object_, nullptr)) {}
  Box& operator=(Box other) noexcept {
    std::swap(object_, other.object_);
    return *this;
  }
  ~Box() {
    if (object_ != nullptr) BoxOperations<T>::destroy(object_);
  }

  explicit operator bool() const noexcept { return object_ != nullptr; }
  T& operator*() noexcept { return *object_; }
  const T& operator*() const noexcept { return *object_; }
  T* operator->() noexcept { return object_; }
  const T* operator->() const noexcept { return object_; }

  friend bool operator==(const Box& a, const Box& b) {
    if (!a || !b) return !a && !b;
    return BoxOperations<T>::equal(*a, *b);
  }

 private:
  T* object_ = nullptr;
};

template <class T, class... Arguments>
Box<T> make_box(Arguments&&... arguments) {
  return Box<T>(new T{std::forward<Arguments>(arguments)...});
}

}  // namespace vorlane
