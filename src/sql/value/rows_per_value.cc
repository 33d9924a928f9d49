#include "sql/value/rows_per_value.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "base/hash.h"
#include "base/ordered_set.h"
#include "sql/value/compare.h"

namespace vorlane {
namespace {

// The numbers of some rows. Where each value has three, some four pairs of these are alike, however many rows
// there are.
std::vector<uint64_t> choose_sample(uint64_t rows) {
  std::vector<uint64_t> sample(static_cast<size_t>(2 * std::sqrt(rows)));
  for (uint64_t i = 0; i < sample.size(); ++i) sample[i] = mix_hash(i) % rows;
  make_ordered_set(sample);
  return sample;
}

// Of what these rows have in the columns, ascending. Those with a NULL are left out.
std::vector<uint64_t> hash_values(const ColumnRows& rows, std::span<const uint32_t> columns,
                                  std::span<const uint64_t> sample) {
  std::vector<uint64_t> hashes;
  hashes.reserve(sample.size());
  for (const uint64_t row : sample) {
    const auto is_null = [&](uint32_t column) { return rows.column(column).is_null(row); };
    if (std::ranges::any_of(columns, is_null)) continue;
    uint64_t hash = 0;
    for (const uint32_t column : columns) hash = combine_hash(hash, hash_value(rows.at(row, column)));
    hashes.push_back(hash);
  }
  std::ranges::sort(hashes);
  return hashes;
}

}  // namespace

// Frequent values are all in the sample. How many others there are, its pairs of equal rows tell.
uint64_t count_rows_per_value(const ColumnRows& rows, std::span<const uint32_t> columns) {
  constexpr size_t kFrequent = 8;
  const std::vector<uint64_t> sample = choose_sample(rows.size());
  const std::vector<uint64_t> hashes = hash_values(rows, columns, sample);
  if (hashes.empty()) return 0;
  const double rows_for_each = static_cast<double>(rows.size()) / sample.size();
  double frequent_values = 0, other_rows = 0, pairs = 0;
  for (auto begin = hashes.begin(); begin != hashes.end();) {
    const auto end = std::ranges::upper_bound(begin, hashes.end(), *begin);
    const auto count = static_cast<double>(end - begin);
    begin = end;
    if (count > kFrequent) {
      ++frequent_values;
      continue;
    }
    other_rows += count;
    pairs += count * (count - 1) / 2;
  }
  const double rows_for_other = 1 + 2 * pairs / std::max(other_rows, 1.0) * rows_for_each;
  const double values = frequent_values + other_rows * rows_for_each / rows_for_other;
  return static_cast<uint64_t>(std::ceil(hashes.size() * rows_for_each / values));
}

}  // namespace vorlane
