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
// there are.
size_t choose_size(size_t rows) {
  return std::min(rows, std::max(kLeastSample, static_cast<size_t>(3 * std::sqrt(rows))));
}

// A column may have a collation by which more texts are equal. It costs less to take all as such than to ask.
uint64_t hash_loosely(const Value& value) {
  if (value.tag() != ValueTag::Text) return hash_value(value);
  return hash_bytes(ascii_lower(collation_key_text(Collation::Rtrim, value.as_text())));
}

}  // namespace

RowSample sample_rows(const ColumnRows& rows, std::span<const Expr> keys, const RowEvaluator& evaluate,
                      uint32_t seed) {
  const size_t size = choose_size(rows.size());
  const auto random = [&](size_t i) { return mix_hash((uint64_t{seed} << 32) + i); };
  // One row of each stretch.
  const auto choose = [&](size_t i) {
    const size_t begin = i * rows.size() / size, end = (i + 1) * rows.size() / size;
    return begin + random(i) % (end - begin);
  };
  RowSample hashes;
  const BatchSink add = [&](const Batch& made) {
    for (const uint16_t row : made.rows) {
      const auto is_null = [&](const Column& column) { return column.is_null(row); };
      uint64_t hash = std::ranges::any_of(made.columns, is_null) ? random(hashes.size()) : 0;
      for (const Column& column : made.columns) hash = combine_hash(hash, hash_loosely(column.at(row)));
      hashes.push_back(hash);
    }
    return true;
  };
  BatchProjection projection(keys, evaluate);
  size_t chosen = 0, first = 0;
  rows.hand_to([&](Batch& batch) {
    batch.rows.clear();
    for (size_t row; (row = choose(chosen)) < first + batch.size; ++chosen)
      batch.rows.push_back(static_cast<uint16_t>(row - first));
    first += batch.size;
    return batch.rows.empty() || projection.pass(batch, add);
  });
  std::ranges::sort(hashes);
  return hashes;
}

double share_of_equals(const RowSample& one, const RowSample& other) {
  size_t pairs = 0;
  for (const uint64_t hash : other) pairs += std::ranges::equal_range(one, hash).size();
  // Where there is none, one might have been next.
  return static_cast<double>(std::max<size_t>(pairs, 1)) / std::max<size_t>(one.size() * other.size(), 1);
}

}  // namespace vorlane
