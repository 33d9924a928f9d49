#include "sql/executor/join/join_ranges.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "sql/planner/column_condition.h"
#include "sql/planner/join_keys.h"
#include "sql/planner/replace_columns.h"
#include "sql/value/interval.h"
#include "sql/value/sql_error.h"

namespace vorlane {
namespace {

constexpr double kEndless = std::numeric_limits<double>::infinity();

// To sort some rows takes as much time as to test them for so many left rows.
constexpr size_t kTestsPerSort = unless_eager(8, 0);

}  // namespace

std::optional<JoinRange> JoinRange::find(std::span<const JoinCondition* const> conditions,
                                         const JoinStep& step) {
  std::vector<ExprOrder> from_left, from_right;  // by the side that has the lower value
  for (const JoinCondition* condition : conditions)
    for (const ExprOrder& order : find_orders(condition->expr)) {
      const Side low = side_of(order.low, step), high = side_of(order.high, step);
      if (low == Side::Left && high == Side::Right) from_left.push_back(order);
      if (low == Side::Right && high == Side::Left) from_right.push_back(order);
    }
  if (from_left.empty() || from_right.empty()) return std::nullopt;
  // Best is a value between two others.
  const auto suit = [](const ExprOrder& a, const ExprOrder& b) { return a.high == b.low || a.low == b.high; };
  const auto found = std::ranges::find_first_of(from_left, from_right, suit);
  const ExprOrder& first = found != from_left.end() ? *found : from_left.front();
  const auto suiting =
      std::ranges::find_if(from_right, [&](const ExprOrder& order) { return suit(first, order); });
  const ExprOrder& second = suiting != from_right.end() ? *suiting : from_right.front();

  return JoinRange{
      {first.low, second.high},
      {counted_from(step.first_column, second.low), counted_from(step.first_column, first.high)}};
}

JoinRanges::Kind JoinRanges::kind_of(ValueTag type) noexcept {
  if (type == ValueTag::Integer || type == ValueTag::Real) return Kind::Number;
  if (type == ValueTag::Date || type == ValueTag::Timestamp) return Kind::Moment;
  return type == ValueTag::Time ? Kind::Time : Kind::None;
}

// A lower value has no higher number. `endless` is for what has another order. NULL, which has no partner, is
// at the opposite end. Some dates lie beyond all timestamps: with these they share the last number.
double JoinRanges::measure(const Value& value, Kind kind, double endless) noexcept {
  if (value.is_null()) return -endless;
  if (kind == Kind::None || kind_of(value.tag()) != kind) return endless;
  if (value.tag() == ValueTag::Real) return std::isnan(value.as_real()) ? endless : value.as_real();
  const auto number = static_cast<double>(value.as_integer());
  return value.tag() == ValueTag::Date ? std::clamp(number * kMicrosPerDay, -0x1p63, 0x1p63) : number;
}

void JoinRanges::measure_right() {
  const auto measure_end = [](const Value& value, Kind& kind, double endless) {
    if (kind == Kind::None) kind = kind_of(value.tag());
    return measure(value, kind, endless);
  };
  extents_.reserve(right_.size());
  BatchProjection ends(range_.right, evaluate_);
  const BatchSink append = [&](Batch& batch) {
    poll_cancel(evaluate_.cancel());
    for (const uint16_t place : batch.rows)
      extents_.push_back({measure_end(batch.columns[0].at(place), low_, -kEndless),
                          measure_end(batch.columns[1].at(place), high_, kEndless)});
    return true;
  };
  try {
    right_.hand_to([&](Batch& batch) { return ends.pass(batch, append); });
  } catch (const SqlError&) {
    low_ = high_ = Kind::None;
    extents_.resize(right_.size());
  }
}

void JoinRanges::begin(const Batch& left) noexcept {
  left_ = &left;
  wanted_.clear();
}

void JoinRanges::measure_left() {
  wanted_.resize(left_->size);
  try {
    left_ends_.pass(*left_, [&](Batch& ends) {
      for (const uint16_t place : ends.rows)
        wanted_[place] = {measure(ends.columns[0].at(place), high_, -kEndless),
                          measure(ends.columns[1].at(place), low_, kEndless)};
      return true;
    });
  } catch (const SqlError&) {
    wanted_.assign(left_->size, {});
  }
}

// Where a value fails, all pairs are tested: that reports the failure, if it comes so far.
std::span<const uint32_t> JoinRanges::narrow(uint16_t place, std::span<const uint32_t> rows) {
  if (rows.size() <= kFewRows) return rows;
  Group& group = groups_[rows.front()];
  if (!group.index && ++group.uses <= kTestsPerSort) return rows;
  if (extents_.empty()) measure_right();
  if (low_ == Kind::None && high_ == Kind::None) return rows;
  if (wanted_.empty()) measure_left();
  if (wanted_[place].is_endless()) return rows;
  if (!group.index) group.index.emplace(rows, extents_, evaluate_.cancel());
  return group.index->find(wanted_[place], found_) ? found_ : rows;
}

}  // namespace vorlane
