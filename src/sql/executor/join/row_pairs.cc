#include "sql/executor/join/row_pairs.h"

#include <algorithm>
#include <utility>

#include "base/cancel.h"
#include "base/eager.h"
#include "sql/planner/safe_condition.h"
#include "sql/value/check_stack.h"
#include "sql/value/sql_error.h"

namespace vorlane {
namespace {

constexpr size_t kManyCandidates = unless_eager(512, 4), kFirstTries = unless_eager(32, 2);

}  // namespace

RowPairs::RowPairs(const JoinStep& step, const ColumnRows& right, const RowEvaluator& evaluate,
                   WorkLimits& limits, const BatchSink& sink)
    : step_(step), right_(right), evaluate_(evaluate), limits_(limits), sink_(sink) {
  if (keeps_unmatched_right_rows(step.type)) has_partner_.resize(right.size());
}

void RowPairs::Pairs::make_room(size_t count) {
  left_.resize(std::max({size_ + count, 2 * size_, size_t{32}}));
  right_.resize(left_.size());
}

void RowPairs::Pairs::add_all(uint32_t place, std::span<const uint32_t> rows) {
  if (size_ + rows.size() > left_.size()) make_room(rows.size());
  std::fill_n(left_.begin() + size_, rows.size(), place);
  std::copy_n(rows.data(), rows.size(), right_.data() + size_);  // pointers are copied at a stroke
  size_ += rows.size();
}

void RowPairs::test_by(std::span<const JoinCondition* const> conditions) {
  filter_.reset();
  if (conditions.empty()) return;
  std::vector<Expr> conjuncts;
  tested_columns_.clear();
  for (const JoinCondition* condition : conditions) {
    conjuncts.push_back(condition->as_tested());
    for (const uint32_t column : condition->columns)
      if (std::ranges::count(tested_columns_, column) == 0) tested_columns_.push_back(column);
  }
  condition_ = all_of(std::move(conjuncts));
  filter_.emplace(condition_, evaluate_);
}

// Where only rows without a partner are wanted, one partner is enough to know. So few are tried before the
// others, and the last ones first: who looks for the newest of each mostly finds a newer one there.
bool RowPairs::add_many(const Batch& left, uint16_t place, std::span<const uint32_t> candidates) {
  if (step_.drops_partners && !filter_) return true;  // each is a partner
  size_t most = kBatchSize;
  if (step_.drops_partners && candidates.size() > kManyCandidates) {
    if (!flush(left)) return false;
    most = kFirstTries;
  }
  while (!candidates.empty()) {
    const size_t count = std::min(candidates.size(), most - waiting_.size());
    const auto next = step_.drops_partners ? candidates.last(count) : candidates.first(count);
    has_each_once_ = false;
    waiting_.add_all(place, next);
    candidates = candidates.subspan(step_.drops_partners ? 0 : count, candidates.size() - count);
    row_goes_on_ = !candidates.empty();
    if (waiting_.size() < most) continue;
    if (!flush(left)) return false;
    if (step_.drops_partners && std::exchange(row_has_partner_, false)) break;
    most = kBatchSize;
  }
  row_goes_on_ = false;
  return true;
}

bool RowPairs::flush(const Batch& left) {
  poll_cancel(evaluate_.cancel());
  if (waiting_.size() == 0) return true;
  limits_.add_pairs(waiting_.size());
  const bool wants_more = filter_ ? test_and_hand_on(left, 0, waiting_.size()) : hand_on(left, waiting_);
  waiting_.clear();
  has_each_once_ = true;
  return wants_more;
}

bool RowPairs::test_and_hand_on(const Batch& left, size_t begin, size_t end) {
  try {
    test(left, begin, end);
  } catch (const SqlError&) {
    // What comes before the pair that fails is handed on first, rows without a partner too.
    if (end - begin == 1) throw;
    const size_t middle = (begin + end) / 2;
    return test_and_hand_on(left, begin, middle) && test_and_hand_on(left, middle, end);
  }
  passed_.clear();
  const bool keeps_unmatched_rows = keeps_unmatched_left_rows(step_.type);
  for (size_t pair = begin; pair < end; ++pair) {
    const uint32_t place = waiting_.left()[pair];
    if (passes_[pair - begin] != 0 && !step_.drops_partners) passed_.add(place, waiting_.right()[pair]);
    if (!keeps_unmatched_rows) continue;
    row_has_partner_ |= passes_[pair - begin] != 0;
    const bool ends_row = pair + 1 < waiting_.size() ? waiting_.left()[pair + 1] != place : !row_goes_on_;
    if (ends_row && !std::exchange(row_has_partner_, false)) passed_.add(place, kNoRow);
  }
  return passed_.size() == 0 || hand_on(left, passed_);
}

void RowPairs::test(const Batch& left, size_t begin, size_t end) {
  const auto places = waiting_.left().subspan(begin, end - begin);
  const auto rows = waiting_.right().subspan(begin, end - begin);
  gather(left, places, rows, tested_columns_);
  std::erase_if(batch_.rows, [&](uint16_t pair) { return rows[pair] == kNoRow; });
  passes_.assign(rows.size(), 0);
  if (batch_.rows.empty()) return;
  filter_->pass(batch_, [this](Batch& passed) {
    for (const uint16_t pair : passed.rows) passes_[pair] = 1;
    return true;
  });
}

bool RowPairs::hand_on(const Batch& left, const Pairs& pairs) {
  check_stack();
  if (!has_partner_.empty())
    for (const uint32_t row : pairs.right())
      if (row != kNoRow) has_partner_[row] = true;
  gather(left, pairs.left(), pairs.right(), step_.columns);
  return sink_(batch_);
}

// Makes a batch of these columns of the pairs, each at its own place. Where each left row has one partner, as
// an order has its client, its values stay where they are.
void RowPairs::gather(const Batch& left, std::span<const uint32_t> places, std::span<const uint32_t> rows,
                      std::span<const uint32_t> columns) {
  const bool stay_in_place = has_each_once_ && places.size() == left.size;
  batch_.select_all(places.size());
  batch_.columns.assign(step_.width, {});
  if (buffers_.size() < columns.size()) buffers_.resize(columns.size());
  for (size_t i = 0; i < columns.size(); ++i) {
    const uint32_t column = columns[i];
    if (stay_in_place && !step_.adds(column) && column != step_.number_column) {
      batch_.columns[column] = left.columns[column];
      continue;
    }
    if (step_.adds(column))
      buffers_[i].gather(right_.column(column - step_.first_column), rows);
    else if (column == step_.number_column)
      std::ranges::copy(rows, buffers_[i].make_numbers(ValueTag::Integer, rows.size()));
    else
      buffers_[i].gather(left.columns[column], places);
    batch_.columns[column] = buffers_[i].view();
  }
}

bool RowPairs::add_unmatched_right_rows() {
  if (has_partner_.empty()) return true;
  filter_.reset();
  const Batch no_left{.columns = std::vector<Column>(step_.width)};
  for (uint32_t row = 0; row < has_partner_.size(); ++row)
    if (!has_partner_[row] && !add(no_left, 0, {&row, 1})) return false;
  return flush(no_left);
}

}  // namespace vorlane
