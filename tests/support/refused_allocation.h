#pragma once

#include <cstddef>

namespace vorlane {

// While it lives, no allocation of exactly so many bytes succeeds: the way to one place in the code.
class RefusedAllocation {
 public:
  explicit RefusedAllocation(size_t size) noexcept;
  ~RefusedAllocation();
};

}  // namespace vorlane
