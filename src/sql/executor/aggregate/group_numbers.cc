#include "sql/executor/aggregate/group_numbers.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numeric>

#include "sql/eval/comparison.h"
#include "sql/executor/sort/sort_rows.h"
#include "sql/value/compare.h"

namespace vorlane {
namespace {

// The value that stands for all that belong to one group.
Value group_key_value(Collation collation, const Value& value) {
  if (value.tag() == ValueTag::Real && std::isnan(value.as_real()))
    return Value::real(std::copysign(std::numeric_limits<double>::quiet_NaN(), value.as_real()));
  return collation_key_value(collation, value);
}

}  // namespace

bool GroupNumbers::SameKey::operator()(const Row& a, const Row& b) const noexcept {
  return std::equal(a.begin(), a.end(), b.begin(), b.end(),
                    [](const Value& x, const Value& y) { return compare_values(x, y) == 0; });
}

GroupNumbers::GroupNumbers(std::span<const Expr> keys, const RowEvaluator& evaluate)
    : exprs_(keys), evaluate_(evaluate) {
  for (const Expr& key : keys)
    collations_.push_back(effective_collation(key, evaluate.scope).value_or(Collation::Binary));
}

uint32_t GroupNumbers::of(const Row& row) {
  key_.clear();
  for (const Expr& expr : exprs_) key_.push_back(evaluate_(expr, row));
  if (key_.size() == 1 && key_[0].tag() == ValueTag::Integer) return of_integer(key_[0].as_integer());
  for (size_t i = 0; i < key_.size(); ++i) key_[i] = group_key_value(collations_[i], key_[i]);
  return of_any(key_);
}

// A whole number as REAL belongs to the same group, so both tables know a key when the slower one may be
// asked.
uint32_t GroupNumbers::of_integer(int64_t key) {
  const auto [found, is_new] = by_integer_.try_emplace(key, 0);
  if (is_new) found.value() = of_any({Value::integer(key)});
  return found->second;
}

uint32_t GroupNumbers::of_any(const Row& key) {
  if (const auto found = by_key_.find(key); found != by_key_.end()) return found->second;
  by_key_.emplace(key, keys_.size());
  keys_.push_back(key);
  return static_cast<uint32_t>(keys_.size() - 1);
}

std::vector<uint32_t> GroupNumbers::in_order() const {
  const std::vector<SortKey> ascending(exprs_.size());
  std::vector<uint32_t> columns(exprs_.size());
  std::iota(columns.begin(), columns.end(), 0);
  return sorted_rows(SortView(ascending, keys_, columns), UINT64_MAX, evaluate_.cancel());
}

}  // namespace vorlane
