#include "sql/executor/aggregate/groups.h"

#include <fmt/format.h>
#include <tsl/robin_map.h>

#include <algorithm>
#include <cmath>
#include <limits>

#include "base/ascii.h"
#include "base/sort.h"
#include "sql/eval/comparison.h"
#include "sql/executor/sort/row_set.h"
#include "sql/value/compare.h"
#include "sql/value/sql_error.h"

namespace vorlane {
namespace {

// Equal keys by the order in which groups come out; there a NaN equals another one of its sign.
struct SameKey {
  bool operator()(const Row& a, const Row& b) const noexcept {
    return std::equal(a.begin(), a.end(), b.begin(), b.end(),
                      [](const Value& x, const Value& y) { return compare_values(x, y) == 0; });
  }
};

// The value that stands for all that belong to one group.
Value group_key_value(Collation collation, const Value& value) {
  if (value.tag() == ValueTag::Real && std::isnan(value.as_real()))
    return Value::real(std::copysign(std::numeric_limits<double>::quiet_NaN(), value.as_real()));
  return collation_key_value(collation, value);
}

// Deals out the numbers of groups as their keys are met first.
class GroupNumbers {
 public:
  explicit GroupNumbers(std::vector<Collation> collations) : collations_(std::move(collations)) {}

  // Changes the key to the one that stands for its group.
  uint32_t of(Row& key) {
    if (key.size() == 1 && key[0].tag() == ValueTag::Integer) return of_integer(key[0].as_integer());
    for (size_t i = 0; i < key.size(); ++i) key[i] = group_key_value(collations_[i], key[i]);
    return of_any(key);
  }

  std::vector<Row>& keys() noexcept { return keys_; }

 private:
  // A whole number as REAL belongs to the same group, so both tables know a key when the slower one may be
  // asked.
  uint32_t of_integer(int64_t key) {
    const auto [found, is_new] = by_integer_.try_emplace(key, 0);
    if (is_new) found.value() = of_any({Value::integer(key)});
    return found->second;
  }

  uint32_t of_any(const Row& key) {
    if (const auto found = by_key_.find(key); found != by_key_.end()) return found->second;
    by_key_.emplace(key, keys_.size());
    keys_.push_back(key);
    return static_cast<uint32_t>(keys_.size() - 1);
  }

  std::vector<Collation> collations_;
  tsl::robin_map<Row, uint32_t, RowHash, SameKey> by_key_;
  tsl::robin_map<int64_t, uint32_t, NumberHash> by_integer_;
  std::vector<Row> keys_;  // by number
};

std::vector<Collation> key_collations(std::span<const Expr> keys, const ColumnScope& scope) {
  std::vector<Collation> collations;
  for (const Expr& key : keys)
    collations.push_back(effective_collation(key, scope).value_or(Collation::Binary));
  return collations;
}

bool key_less(const Row& a, const Row& b) noexcept {
  for (size_t i = 0; i < a.size(); ++i)
    if (const auto order = compare_values(a[i], b[i]); order != 0) return order < 0;
  return false;
}

// Renumbers the groups so that their keys ascend.
void order_groups(std::vector<uint32_t>& group_of, const std::vector<Row>& keys, const CancelFlag* cancel) {
  const std::vector<uint32_t> order = sorted_order(
      keys.size(), [&](uint32_t a, uint32_t b) { return key_less(keys[a], keys[b]); }, cancel);
  std::vector<uint32_t> place(order.size());
  for (uint32_t i = 0; i < order.size(); ++i) place[order[i]] = i;
  for (uint32_t& group : group_of) group = place[group];
}

const Expr& select_item(std::span<const SelectColumn> columns, int64_t position) {
  if (position < 1 || position > static_cast<int64_t>(columns.size()))
    throw SqlError(SqlError::InvalidValue, fmt::format("GROUP BY position {} out of range", position));
  const SelectColumn& column = columns[position - 1];
  if (column.kind != SelectColumn::Expression)
    throw SqlError(SqlError::Unsupported, "GROUP BY position references SELECT *");
  return column.expr;
}

const Expr& resolve_key(const Expr& item, std::span<const SelectColumn> columns, const ColumnScope& scope) {
  const auto* literal = item.as<LiteralExpr>();
  if (literal != nullptr && literal->value.tag() == ValueTag::Integer)
    return select_item(columns, literal->value.as_integer());
  const auto* name = item.as<ColumnExpr>();
  if (name == nullptr || scope.find(name->name) < ColumnScope::kAmbiguous) return item;
  for (const SelectColumn& column : columns)
    if (column.alias && equals_ignore_case(*column.alias, name->name)) return column.expr;
  return item;
}

}  // namespace

Groups::Groups(std::span<const uint32_t> group_of, size_t count)
    : rows_(group_of.size()), begins_(count + 1) {
  for (const uint32_t group : group_of) ++begins_[group + 1];
  for (size_t group = 0; group < count; ++group) begins_[group + 1] += begins_[group];
  std::vector<uint32_t> next(begins_.begin(), begins_.end() - 1);
  for (uint32_t row = 0; row < group_of.size(); ++row) rows_[next[group_of[row]]++] = row;
}

std::vector<Expr> group_by_keys(std::span<const Expr> items, std::span<const SelectColumn> columns,
                                const RowEvaluator& evaluate) {
  std::vector<Expr> keys;
  for (const Expr& item : items) keys.push_back(evaluate.bind(resolve_key(item, columns, evaluate.scope)));
  return keys;
}

Groups group_rows(const std::vector<Row>& rows, std::span<const Expr> keys, const RowEvaluator& evaluate) {
  std::vector<uint32_t> group_of(rows.size());
  if (keys.empty()) return Groups(group_of, 1);

  CancelTicker ticker(evaluate.cancel());
  ticker.poll();
  GroupNumbers numbers(key_collations(keys, evaluate.scope));
  Row key;
  for (size_t row = 0; row < rows.size(); ++row) {
    ticker.tick();
    key.clear();
    for (const Expr& expr : keys) key.push_back(evaluate(expr, rows[row]));
    group_of[row] = numbers.of(key);
  }
  order_groups(group_of, numbers.keys(), evaluate.cancel());
  return Groups(group_of, numbers.keys().size());
}

}  // namespace vorlane
