#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "sql/eval/eval_batch.h"
#include "sql/planner/join_order.h"
#include "sql/value/column_rows.h"
#include "txn/work_limits.h"

namespace vorlane {

// Makes the rows of a step of a join out of left rows and the right rows that may be their partners: it tests
// the pairs, adds the rows without a partner where the type keeps them, and hands them on in batches. It
// refers to all that it is given. Each function says whether the sink wants more.
class RowPairs {
 public:
  // `limits` hears of the pairs.
  RowPairs(const JoinStep& step, const ColumnRows& right, const RowEvaluator& evaluate, WorkLimits& limits,
           const BatchSink& sink);
  RowPairs(const RowPairs&) = delete;
  RowPairs& operator=(const RowPairs&) = delete;

  // What pairs must meet from now on. None may be waiting.
  void test_by(std::span<const JoinCondition* const> conditions);

  // For each row of a left batch, in their order; `flush` follows the last one.
  bool add(const Batch& left, uint16_t place, std::span<const uint32_t> candidates) {
    if (candidates.empty()) return !keeps_unmatched_left_rows(step_.type) || add(left, place, kNoRow);
    if (candidates.size() > 1 || step_.drops_partners) return add_many(left, place, candidates);
    return add(left, place, candidates.front());
  }
  bool flush(const Batch& left);

  // When all left rows have come.
  bool add_unmatched_right_rows();

 private:
  class Pairs {
   public:
    size_t size() const noexcept { return size_; }
    std::span<const uint32_t> left() const { return std::span(left_).first(size_); }
    std::span<const uint32_t> right() const { return std::span(right_).first(size_); }

    void add(uint32_t place, uint32_t row) {
      if (size_ == left_.size()) [[unlikely]]
        make_room(1);
      left_[size_] = place;
      right_[size_++] = row;
    }
    void add_all(uint32_t place, std::span<const uint32_t> rows);
    void clear() noexcept { size_ = 0; }

   private:
    void make_room(size_t count);

    size_t size_ = 0;
    std::vector<uint32_t> left_;   // places in the left batch, ascending
    std::vector<uint32_t> right_;  // kNoRow: NULLs
  };

  bool add(const Batch& left, uint16_t place, uint32_t row) {
    waiting_.add(place, row);
    return waiting_.size() < kBatchSize || flush(left);
  }
  bool add_many(const Batch& left, uint16_t place, std::span<const uint32_t> candidates);
  bool test_and_hand_on(const Batch& left, size_t begin, size_t end);
  void test(const Batch& left, size_t begin, size_t end);
  bool hand_on(const Batch& left, const Pairs& pairs);
  void gather(const Batch& left, std::span<const uint32_t> places, std::span<const uint32_t> rows,
              std::span<const uint32_t> columns);

  const JoinStep& step_;
  const ColumnRows& right_;
  const RowEvaluator& evaluate_;
  WorkLimits& limits_;
  const BatchSink& sink_;

  Expr condition_;
  std::vector<uint32_t> tested_columns_;
  std::optional<BatchFilter> filter_;  // nothing: all pairs pass

  Pairs waiting_;
  bool has_each_once_ = true;      // none of them has the left row of another one
  bool row_goes_on_ = false;       // the left row of the last waiting pair has more candidates
  bool row_has_partner_ = false;   // the left row that is being tested
  std::vector<bool> has_partner_;  // of the right rows, where the type keeps those without

  // Scratch.
  Pairs passed_;
  std::vector<uint8_t> passes_;  // for each pair that was tested
  std::vector<ColumnBuffer> buffers_;
  Batch batch_;
};

}  // namespace vorlane
