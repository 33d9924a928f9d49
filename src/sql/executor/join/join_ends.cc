#include "sql/executor/join/join_ends.h"

#include <algorithm>
#include <cmath>

#include "base/eager.h"
#include "sql/planner/join_keys.h"
#include "sql/value/compare.h"

namespace vorlane {
namespace {

// To try so many takes no longer than to remember which two of them tell.
constexpr size_t kFewRows = unless_eager(8, 2);

}  // namespace

std::optional<uint32_t> JoinEnds::find(std::span<const JoinCondition* const> conditions,
                                       const JoinStep& step) {
  std::optional<uint32_t> column;
  for (const JoinCondition* condition : conditions) {
    if (side_of(condition->expr, step) == Side::Left) continue;
    if (!condition->ends_tell) return std::nullopt;
    const auto is_of_source = [&](uint32_t read) { return step.adds(read); };
    column = *std::ranges::find_if(condition->columns, is_of_source) - step.first_column;
  }
  return column;
}

std::span<const uint32_t> JoinEnds::narrow(std::span<const uint32_t> rows) {
  if (rows.size() <= kFewRows) return rows;
  const auto [entry, is_new] = ends_.try_emplace(rows.front());
  if (is_new) entry->second = find_ends(rows);
  return entry->second ? *entry->second : rows;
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
