#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

#include "ann/cells.h"
#include "ann/parameters.h"
#include "ann/rows.h"
#include "base/cancel.h"
#include "base/secret.h"
#include "base/worker_pool.h"

namespace vorlane {

// The rows of an index, numbered in the order of their cells and, within a cell, of their ids as unsigned
// numbers. Rows without attributes have one all the same, whose code is 0.
struct Points {
  // Fails with `FennoxError`, and with `AnnBuildError` for an id that comes twice.
  static Points arrange(AnnRows rows, const FennoxParams& params, const CancelFlag* cancel);

  size_t size() const noexcept { return ids.size(); }
  std::span<const float> vector(size_t point) const noexcept { return {&vectors[point * dim], dim}; }
  bool is_wiped(uint32_t point) const noexcept { return !wiped.empty() && wiped[point]; }

  void set_norms(SecretVector<double> lengths);

  // Nothing for a row that is unknown or wiped.
  std::optional<uint32_t> find(int64_t id) const noexcept;

  FennoxParams params;
  uint16_t dim = 0;
  SecretVector<float> vectors;  // under Cosine zero or of length 1,
  SecretVector<double> norms;   // and only then with their exact lengths here,
  bool has_zeros = false;       // among which some are 0
  std::vector<int64_t> ids;
  std::vector<uint32_t> by_id;  // all points, in the order of their ids
  Cells cells;
  std::vector<bool> wiped;  // empty while none is
};

// Calls f(row) for all rows on all cores. Of those that fail, the lowest is reported.
template <class F>
void for_each_row(size_t count, size_t dim, const CancelFlag* cancel, F f) {
  constexpr size_t kValuesAtOnce = 1 << 18;
  parallel_for_ranges(count, kValuesAtOnce / dim, [&](size_t begin, size_t end) {
    poll_cancel(cancel);
    for (size_t row = begin; row < end; ++row) f(row);
  });
}

// No sum of squared differences overflows among values up to this size.
double magnitude_bound(size_t dim) noexcept;

// The position of the first value that is not finite or beyond that bound.
std::optional<size_t> find_unfit_value(std::span<const float> values, size_t dim) noexcept;

// Fails with `FennoxError` for such a value. `offset` values stand before these in what is called `name`.
void check_vector_values(std::span<const float> values, size_t dim, std::string_view name, size_t offset = 0);

// Fails with `FennoxError` unless the values are vectors that an index can hold.
void check_vectors(std::span<const float> values, size_t dim, const CancelFlag* cancel);

void normalize_rows(std::span<float> values, size_t dim, const CancelFlag* cancel);

// The lengths of vectors. Fails with `FennoxError` for one that is neither 0 nor about 1.
SecretVector<double> build_cosine_norms(std::span<const float> values, size_t dim, const CancelFlag* cancel);

}  // namespace vorlane
