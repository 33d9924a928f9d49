#pragma once

#include "base/box.h"
#include "sql/value/check_stack.h"

namespace vorlane {

// For the source files that instantiate BoxOperations. A tree grows tall only through its boxes, so here its
// copy, comparison and destructor keep away from the end of the stack.

template <class T>
T* BoxOperations<T>::copy(const T& object) {
  check_stack();
  return new T(object);
}

template <class T>
bool BoxOperations<T>::equal(const T& a, const T& b) {
  check_stack();
  return a == b;
}

template <class T>
void BoxOperations<T>::destroy(T* object) noexcept {
  destroy_within_stack(object, [](void* doomed) noexcept { delete static_cast<T*>(doomed); });
}

}  // namespace vorlane
