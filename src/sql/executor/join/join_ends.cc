#include "sql/executor/join/join_ends.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "base/eager.h"
#include "sql/planner/join_keys.h"
#include "sql/value/compare.h"

namespace vorlane {
namespace {

// To try so many takes no longer than to remember which two of them tell.
constexpr size_t kFewRows = unless_eager(8, 2);

// To find these takes as much time as to try all for so many left rows.
constexpr size_t kTriesPerSearch = unless_eager(8, 0);

}  // namespace

std::optional<uint32_t> JoinEnds::find(std::span<const JoinCondition* const> conditions,
                                       const JoinStep& step) {
  const auto compared = std::ranges::find_if(conditions, &JoinCondition::ends_tell);
  const auto asks_for_more = [&](const JoinCondition* other) {
    return other != *compared && side_of(other->expr, step) != Side::Left;
  };
  if (step.type != JoinType::Left || compared == conditions.end() ||
      std::ranges::any_of(conditions, asks_for_more))
    return std::nullopt;
  const auto is_of_source = [&](uint32_t column) { return step.adds(column); };
  return *std::ranges::find_if((*compared)->columns, is_of_source) - step.first_column;
}

std::span<const uint32_t> JoinEnds::narrow(std::span<const uint32_t> rows) {
  if (rows.size() <= kFewRows) return rows;
  Group& group = groups_[rows.front()];
  if (++group.uses <= kTriesPerSearch) return rows;
  if (group.uses == kTriesPerSearch + 1) group.ends = find_ends(rows);
  return group.ends ? *group.ends : rows;
}

JoinEnds::Ends JoinEnds::find_ends(std::span<const uint32_t> rows) const {
  CancelTicker ticker(cancel_);
  uint32_t least = rows.front(), greatest = rows.front();
  Value low, high;  // NULL, which compares with nothing, until there is another value
  for (const uint32_t row : rows) {
    ticker.tick();
    Value value = values_.at(row);
    if (value.tag() == ValueTag::Real && std::isnan(value.as_real())) return std::nullopt;
    if (low.is_null() || (!value.is_null() && compare_values(value, low) < 0)) {
      low = value;
      least = row;
    }
    if (compare_values(value, high) > 0) {
      high = std::move(value);
      greatest = row;
    }
  }
  return Ends({std::min(least, greatest), std::max(least, greatest)});
}

}  // namespace vorlane
