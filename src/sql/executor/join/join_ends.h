#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <unordered_map>
#include <vector>

#include "base/cancel.h"
#include "sql/planner/join_order.h"
#include "sql/value/column_rows.h"

namespace vorlane {

// Where WHERE wants only left rows without a partner, most right rows need not be tried:
//
//   FROM entry e LEFT JOIN entry n ON n.diary = e.diary AND n.day > e.day WHERE n.id IS NULL
//
// If any entry of a diary is later than `e`, the last one is; and whatever the comparison is, it is true for
// the one with the least or the greatest value if it is for any. So 30,000 entries of one diary make no 900
// million pairs, but 60,000.
class JoinEnds {
 public:
  // The column of the source that is compared, if no condition asks for more. The conditions are those that
  // are tested on pairs.
  static std::optional<uint32_t> find(std::span<const JoinCondition* const> conditions, const JoinStep& step);

  // It refers to the rows.
  JoinEnds(const ColumnRows& right, uint32_t column, const CancelFlag* cancel)
      : values_(right.column(column)), cancel_(cancel) {}

  // Those of `rows` that tell for all; few stay as they are. Where `rows` begins as in another call, it is
  // the same list.
  std::span<const uint32_t> narrow(std::span<const uint32_t> rows);

 private:
  // Ascending, or twice the same. None: there is a NaN, which has no place between other values.
  using Ends = std::optional<std::array<uint32_t, 2>>;

  struct Group {
    size_t uses = 0;
    Ends ends = {};  // from so many on that it is worth while
  };

  Ends find_ends(std::span<const uint32_t> rows) const;

  const Column values_;
  const CancelFlag* cancel_;
  std::unordered_map<uint32_t, Group> groups_;  // by the first row
};

}  // namespace vorlane
