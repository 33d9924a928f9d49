#pragma once

#include <cstddef>

namespace vorlane {

// While it lives, no allocation of exactly so many bytes succeeds: the way to one place in the code.
class RefusedAllocation {
 public:
  explicit RefusedAllocation(size_t size) noexcept;
  ~RefusedAllocation();
};

// Lets the n-th allocation of the scope fail on its thread; the first has the number 0.
class FailingAllocation {
 public:
  explicit FailingAllocation(int n) noexcept;
  ~FailingAllocation();

  // Whether there were enough for one to fail.
  static bool happened() noexcept;
};

}  // namespace vorlane
