#include "sql/value/row_sample.h"

#include <algorithm>
#include <cmath>

#include "base/hash.h"
#include "sql/value/compare.h"

namespace vorlane {
namespace {

// Where a row equals one of as many others, two samples have some four pairs of these, however many rows
// there are. Few rows are all in it.
size_t choose_size(size_t rows) {
  return std::min(rows, std::max<size_t>(64, static_cast<size_t>(3 * std::sqrt(rows))));
}

// A column may have a collation by which more texts are equal. It costs less to take all as such than to ask.
uint64_t hash_loosely(const Value& value) {
  if (value.tag() != ValueTag::Text) return hash_value(value);
  const Value trimmed = normalize_for_collation(Collation::Rtrim, value);
  return hash_value(normalize_for_collation(Collation::NoCase, trimmed));
}

}  // namespace

RowSample::RowSample(const ColumnRows& rows, std::span<const uint32_t> columns, uint32_t seed)
    : size_(choose_size(rows.size())), has_all_(size_ == rows.size()) {
  std::vector<Column> values;
  for (const uint32_t column : columns) values.push_back(rows.column(column));
  hashes_.reserve(size_);
  for (size_t i = 0; i < size_; ++i) {
    // One of each stretch.
    const size_t row = (i * rows.size() + mix_hash((uint64_t{seed} << 32) + i) % rows.size()) / size_;
    const auto is_null = [&](const Column& column) { return column.is_null(row); };
    if (std::ranges::any_of(values, is_null)) continue;
    uint64_t hash = 0;
    for (const Column& column : values) hash = combine_hash(hash, hash_loosely(column.at(row)));
    hashes_.push_back(hash);
  }
  std::ranges::sort(hashes_);
}

double RowSample::share_of_equals(const RowSample& other) const {
  size_t pairs = 0;
  auto begin = hashes_.begin();
  for (const uint64_t hash : other.hashes_) {
    while (begin != hashes_.end() && *begin < hash) ++begin;
    pairs += std::upper_bound(begin, hashes_.end(), hash) - begin;
  }
  // Where there is none, one might have been next.
  if (pairs == 0 && !(has_all_ && other.has_all_)) pairs = 1;
  return static_cast<double>(pairs) / static_cast<double>(std::max<size_t>(size_ * other.size_, 1));
}

}  // namespace vorlane
