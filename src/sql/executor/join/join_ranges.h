#pragma once

#include <optional>
#include <span>
#include <unordered_map>
#include <vector>

#include "base/eager.h"
#include "sql/eval/eval_batch.h"
#include "sql/executor/join/extent_index.h"
#include "sql/planner/join_order.h"
#include "sql/value/column_rows.h"

namespace vorlane {

// What conditions say of the order of both sides: each row reaches from one value to another, and those of
// partners meet.
//
//   ON photo.taken BETWEEN event.starts AND event.ends     a photo from `taken` to `taken`
//   ON a.starts < b.ends AND a.ends > b.starts
struct JoinRange {
  static std::optional<JoinRange> find(std::span<const JoinCondition* const> conditions,
                                       const JoinStep& step);

  // Both ends: over a left row, and over a row of the source alone.
  std::vector<Expr> left, right;
};

// Leaves out most right rows of which the range does not meet that of a left row. Values are compared as
// numbers. One that has another order than these, as a text beside dates or a NaN, counts as an end that is
// infinitely far away. So what is left out is no partner, and what is left may be.
class JoinRanges {
 public:
  // To test so many takes no longer than to look for the right ones.
  static constexpr size_t kFewRows = unless_eager(64, 1);

  // It refers to the rows, and to what evaluates the values.
  JoinRanges(const ColumnRows& right, JoinRange range, const RowEvaluator& evaluate)
      : right_(right), range_(std::move(range)), evaluate_(evaluate), left_ends_(range_.left, evaluate) {}
  JoinRanges(const JoinRanges&) = delete;
  JoinRanges& operator=(const JoinRanges&) = delete;

  // Whether values of both types are ordered as numbers are, among each other, too.
  static bool share_order(ValueTag a, ValueTag b) noexcept {
    return kind_of(a) != Kind::None && kind_of(a) == kind_of(b);
  }

  // The next left rows, which stay as they are while `narrow` is asked about their places.
  void begin(const Batch& left) noexcept;

  // Those of `rows` that may be partners of the left row. Both ascend. Where `rows` begins as in another
  // call, it is the same list. The answer is good until the next call.
  std::span<const uint32_t> narrow(uint16_t place, std::span<const uint32_t> rows);

 private:
  // Types whose order is that of the numbers that `measure` makes of them. Values of two kinds have another.
  enum class Kind : uint8_t { None, Number, Time, Moment };
  struct Group {
    size_t uses = 0;
    std::optional<ExtentIndex> index = {};  // from so many on that it is worth while
  };

  static Kind kind_of(ValueTag type) noexcept;
  static double measure(const Value& value, Kind kind, double endless) noexcept;
  void measure_left();
  void measure_right();

  const ColumnRows& right_;
  const JoinRange range_;
  const RowEvaluator& evaluate_;
  BatchProjection left_ends_;

  // Of the right rows, from when they are first wanted.
  LargeVector<Extent> extents_;
  Kind low_ = Kind::None, high_ = Kind::None;   // of the first value with a kind at each end
  std::unordered_map<uint32_t, Group> groups_;  // by the first row

  const Batch* left_ = nullptr;
  std::vector<Extent> wanted_;  // by place; empty until somebody asks
  std::vector<uint32_t> found_;
};

}  // namespace vorlane
