#include "sql/value/equal_rows.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "base/hash.h"
#include "base/ordered_set.h"
#include "sql/value/compare.h"

namespace vorlane {
namespace {

// The numbers of some rows, others for each seed. Where a row equals one of as many others, two such samples
// have some four pairs of these, however many rows there are.
std::vector<uint64_t> choose_sample(uint64_t rows, uint32_t seed) {
  std::vector<uint64_t> sample(static_cast<size_t>(2 * std::sqrt(rows)));
  for (uint64_t i = 0; i < sample.size(); ++i) sample[i] = mix_hash((uint64_t{seed} << 32) + i) % rows;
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

double count_equal_rows(const ColumnRows& rows, std::span<const uint32_t> columns, const ColumnRows& others,
                        std::span<const uint32_t> columns_of_others) {
  if (rows.empty() || others.empty()) return 0;
  const std::vector<uint64_t> sample = choose_sample(rows.size(), 0);
  const std::vector<uint64_t> other_sample = choose_sample(others.size(), 1);
  const std::vector<uint64_t> hashes = hash_values(rows, columns, sample);
  size_t pairs = 0;
  for (const uint64_t hash : hash_values(others, columns_of_others, other_sample))
    pairs += std::ranges::equal_range(hashes, hash).size();
  // Where there is none, one might have been next.
  const auto tried = static_cast<double>(sample.size()) * static_cast<double>(other_sample.size());
  return static_cast<double>(std::max<size_t>(pairs, 1)) / tried * static_cast<double>(rows.size());
}

}  // namespace vorlane
