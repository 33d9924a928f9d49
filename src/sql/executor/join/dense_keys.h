#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "base/cancel.h"
#include "sql/value/batch.h"

namespace vorlane {

// Whole numbers of one type that lie close together, as ids do. The number of such a key is its distance from
// the lowest one, so that nothing is hashed or kept.
class DenseKeys {
 public:
  // Of one column of some rows. Nothing: it has other values, or they lie far apart.
  static std::optional<DenseKeys> find(const BatchProducer& rows, uint32_t column, const CancelFlag* cancel);

  // Of the numbers. Not each needs to have a key.
  uint32_t count() const noexcept { return count_; }

  // The number for each of these rows, or `none` where the value is NULL or equals no key in the range.
  void number(const Column& column, std::span<const uint16_t> rows, uint32_t none,
              std::vector<uint32_t>& numbers) const;

 private:
  DenseKeys(ValueTag type, int64_t lowest, uint32_t count) noexcept
      : type_(type), lowest_(lowest), count_(count) {}

  uint32_t number_of(int64_t key, uint32_t none) const noexcept;
  uint32_t number_of(const Value& key, uint32_t none) const noexcept;

  ValueTag type_;
  int64_t lowest_;
  uint32_t count_;
};

}  // namespace vorlane
