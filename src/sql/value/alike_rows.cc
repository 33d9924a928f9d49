#include "sql/value/alike_rows.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "base/hash.h"
#include "base/ordered_set.h"
#include "sql/value/compare.h"

namespace vorlane {
namespace {

// The numbers of some rows. Where each row is like two others, some four pairs of these are alike, however
// many rows there are.
std::vector<uint64_t> choose_sample(uint64_t rows) {
  std::vector<uint64_t> sample(static_cast<size_t>(2 * std::sqrt(rows)));
  for (uint64_t i = 0; i < sample.size(); ++i) sample[i] = mix_hash(i) % rows;
  make_ordered_set(sample);
  return sample;
}

}  // namespace

// Of all pairs of rows, the same share is alike as in a sample.
uint64_t count_alike(const ColumnRows& rows, std::span<const uint32_t> columns) {
  if (rows.empty()) return 0;
  const std::vector<uint64_t> sample = choose_sample(rows.size());
  std::vector<uint64_t> hashes(sample.size());
  for (const uint32_t position : columns) {
    const Column column = rows.column(position);
    for (size_t i = 0; i < sample.size(); ++i) {
      const uint64_t row = sample[i];
      hashes[i] = combine_hash(hashes[i], column.is_null(row) ? row : hash_value(column.at(row)));
    }
  }
  std::ranges::sort(hashes);
  uint64_t pairs = 0;
  for (size_t i = 1, same = 0; i < hashes.size(); ++i) {
    same = hashes[i] == hashes[i - 1] ? same + 1 : 0;
    pairs += same;
  }
  const auto picked = static_cast<double>(sample.size());
  return static_cast<uint64_t>(2 * pairs / picked / picked * rows.size());
}

}  // namespace vorlane
