#include "sql/executor/aggregate/groups.h"

#include <algorithm>
#include <array>

#include "base/cancel.h"
#include "sql/executor/sort/sort_columns.h"

namespace vorlane {
namespace {

constexpr std::array<uint32_t, kBatchSize> kOnlyGroup = {};

}  // namespace

Groups::Groups(const GroupPlan& plan, const RowEvaluator& evaluate)
    : plan_(plan),
      evaluate_(evaluate),
      keys_(plan.keys, evaluate),
      numbers_(plan.collations, KeyTable::Nan::EqualsItsSign) {
  for (const uint32_t column : plan.read_columns) {
    const auto key = std::ranges::find(plan.keys, column, plain_column);
    first_values_.push_back({column, {}});
    if (key != plan.keys.end()) first_values_.back().key = key - plan.keys.begin();
  }
  const auto count = plan.keys.empty() ? RunningCall::GroupCount::One : RunningCall::GroupCount::Any;
  calls_.reserve(plan.calls.size());
  for (const Expr& call : plan.calls) calls_.emplace_back(call, count, evaluate);
}

void Groups::add(const Batch& batch) {
  poll_cancel(evaluate_.cancel());
  if (plan_.keys.empty()) {
    if (size_ == 0) open_groups(batch, std::span(batch.rows).first(1));
    return add_to_calls(batch, kOnlyGroup.data());
  }
  keys_.pass(batch, [this, &batch](Batch& keys) {
    if (keys.rows.size() == batch.rows.size())
      add_keyed(batch, keys);
    else
      add_keyed({batch.size, batch.columns, keys.rows}, keys);  // the key of the next row has failed
    return true;
  });
}

std::span<const uint32_t> Groups::finish() {
  if (plan_.keys.empty()) {
    if (size_ > 0) return std::span(kOnlyGroup).first(1);
    for (FirstValues& first : first_values_) first.values.append_nulls(1);
    for (RunningCall& call : calls_) call.resize(1);
    return std::span(kOnlyGroup).first(1);
  }
  finished_keys_ = numbers_.take_keys();
  std::vector<SortColumn> keys(plan_.keys.size());
  for (size_t i = 0; i < keys.size(); ++i) {
    keys[i].values = finished_keys_.column(i);
    keys[i].key.collation = plan_.collations[i];
  }
  order_ = sorted_rows(keys, size_, UINT64_MAX, evaluate_.cancel());
  return order_;
}

Column Groups::first_values(size_t index) const noexcept {
  const FirstValues& first = first_values_[index];
  return first.key ? finished_keys_.column(*first.key) : first.values.view();
}

void Groups::clear() {
  size_ = 0;
  numbers_.clear();
  finished_keys_.clear();
  for (FirstValues& first : first_values_) first.values.clear();
  for (RunningCall& call : calls_) call.clear();
}

void Groups::add_keyed(const Batch& batch, const Batch& keys) {
  const std::span<const uint32_t> numbers = numbers_.add(keys, evaluate_.cancel());
  if (!numbers_.new_rows().empty()) open_groups(batch, numbers_.new_rows());
  if (batch.rows.size() == batch.size) return add_to_calls(batch, numbers.data());
  group_at_.resize(batch.size);
  for (size_t i = 0; i < numbers.size(); ++i) group_at_[batch.rows[i]] = numbers[i];
  add_to_calls(batch, group_at_.data());
}

void Groups::open_groups(const Batch& batch, std::span<const uint16_t> first_rows) {
  size_ += first_rows.size();
  for (FirstValues& first : first_values_)
    if (!first.key) first.values.append(batch.columns[first.column], first_rows);
  for (RunningCall& call : calls_) call.resize(size_);
}

void Groups::add_to_calls(const Batch& batch, const uint32_t* group_at) {
  std::optional<RunningCall::Failure> first;
  for (size_t i = 0; i < calls_.size(); ++i) {
    auto failure = calls_[i].add(batch, group_at);
    if (failure && i < plan_.calls_for_all && (!first || failure->place < first->place))
      first = std::move(failure);
  }
  if (first) std::rethrow_exception(first->error);
}

}  // namespace vorlane
