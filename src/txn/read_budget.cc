#include "txn/read_budget.h"

#include "base/storage_error.h"

namespace vorlane {

void ReadBudget::charge(uint64_t size) {
  uint64_t remaining = remaining_.load(std::memory_order_relaxed);
  do {
    if (size > max_value_ || size > remaining) throw_exceeded(size, remaining);
  } while (!remaining_.compare_exchange_weak(remaining, remaining - size, std::memory_order_relaxed));
}

void ReadBudget::throw_exceeded(uint64_t size, uint64_t remaining) const {
  throw StorageError(StorageError::ReadBudgetExceeded, size, max_value_, remaining);
}

}  // namespace vorlane
