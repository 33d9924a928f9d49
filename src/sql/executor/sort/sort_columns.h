#pragma once

#include <compare>
#include <cstdint>
#include <span>

#include "base/cancel.h"
#include "base/large_vector.h"
#include "sql/planner/sort_key.h"
#include "sql/value/batch.h"

namespace vorlane {

// One key, with its values for some rows.
struct SortColumn {
  Column values;
  SortKey key = {};
};

// The order of two rows by several keys, the most important first. The rows may lie in different columns; the
// keys of `a` count.
std::weak_ordering compare_rows(std::span<const SortColumn> a, size_t row_a, std::span<const SortColumn> b,
                                size_t row_b) noexcept;

// Sets the mark of each of these rows that differs by the keys from the one before it.
void mark_changes(std::span<const SortColumn> keys, std::span<const uint32_t> rows, std::span<uint8_t> marks,
                  const CancelFlag* cancel);

// The numbers of the first `limit` of so many rows, in order. Rows that are equal keep their order. Many rows
// are sorted on all cores.
LargeVector<uint32_t> sorted_rows(std::span<const SortColumn> keys, size_t rows, uint64_t limit,
                                  const CancelFlag* cancel);

}  // namespace vorlane
