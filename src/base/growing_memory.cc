#include "base/growing_memory.h"

#include "base/array_memory.h"

namespace vorlane {

void GrowingMemory::grow(size_t size) {
  if (size <= size_) return;
  data_ = grow_array(data_, size_, size);
  size_ = array_capacity(size);
}

void GrowingMemory::release() noexcept { free_array(data_, size_); }

}  // namespace vorlane
