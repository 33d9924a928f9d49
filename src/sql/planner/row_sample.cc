#include "sql/planner/row_sample.h"

#include <algorithm>
#include <cmath>

#include "base/ascii.h"
#include "base/hash.h"
#include "sql/eval/eval_batch.h"
#include "sql/value/collation.h"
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
  return hash_bytes(ascii_lower(collation_key_text(Collation::Rtrim, value.as_text())));
}

}  // namespace

RowSample::RowSample(const ColumnRows& rows, std::span<const Expr> keys, const RowEvaluator& evaluate,
                     uint32_t seed)
    : size_(choose_size(rows.size())),
      part_(rows.empty() ? 1 : static_cast<double>(size_) / static_cast<double>(rows.size())) {
  hashes_.reserve(size_);
  // One row of each stretch.
  const auto choose = [&](size_t i) {
    const size_t begin = i * rows.size() / size_, end = (i + 1) * rows.size() / size_;
    return begin + mix_hash((uint64_t{seed} << 32) + i) % (end - begin);
  };
  BatchProjection projection(keys, evaluate);
  size_t chosen = 0, first = 0;
  rows.hand_to([&](Batch& batch) {
    batch.rows.clear();
    for (size_t row; (row = choose(chosen)) < first + batch.size; ++chosen)
      batch.rows.push_back(static_cast<uint16_t>(row - first));
    first += batch.size;
    return batch.rows.empty() || projection.pass(batch, [this](const Batch& made) {
      add(made);
      return true;
    });
  });
  std::ranges::sort(hashes_);
}

void RowSample::add(const Batch& keys) {
  for (const uint16_t row : keys.rows) {
    const auto is_null = [&](const Column& column) { return column.is_null(row); };
    if (std::ranges::any_of(keys.columns, is_null)) continue;
    uint64_t hash = 0;
    for (const Column& column : keys.columns) hash = combine_hash(hash, hash_loosely(column.at(row)));
    hashes_.push_back(hash);
  }
}

double RowSample::share_of_equals(const RowSample& other) const {
  double pairs = 0;
  auto begin = hashes_.begin();
  for (const uint64_t hash : other.hashes_) {
    while (begin != hashes_.end() && *begin < hash) ++begin;
    pairs += static_cast<double>(std::upper_bound(begin, hashes_.end(), hash) - begin);
  }
  // Each row meets itself here, but only a part of them does in another sample of the same rows.
  if (&other == this) pairs -= static_cast<double>(hashes_.size()) * (1 - part_);
  // Where there is none, one might have been next.
  if (pairs == 0 && part_ * other.part_ < 1) pairs = 1;
  return pairs / static_cast<double>(std::max<size_t>(size_ * other.size_, 1));
}

}  // namespace vorlane
