#include "sql/executor/join/join.h"

#include <iterator>
#include <numeric>

#include "base/cancel.h"
#include "sql/eval/comparison.h"
#include "sql/executor/join/join_condition.h"
#include "sql/executor/join/join_index.h"
#include "sql/executor/row_evaluator.h"
#include "sql/value/compare.h"

namespace vorlane {
namespace {

bool keeps_left(JoinType type) noexcept { return type == JoinType::Left || type == JoinType::FullOuter; }
bool keeps_right(JoinType type) noexcept { return type == JoinType::Right || type == JoinType::FullOuter; }

bool keys_equal(const JoinKey& key, const Value& left, const Value& right) {
  if (left.tag() == ValueTag::Integer && right.tag() == ValueTag::Integer)
    return left.as_integer() == right.as_integer();
  return key.left_first ? eval_equals_collated(left, right, key.collation)
                        : eval_equals_collated(right, left, key.collation);
}

class Join {
 public:
  Join(std::vector<Row> left, std::vector<Row> right, size_t left_width, size_t right_width, JoinType type,
       const JoinCondition& condition, const RowEvaluator& evaluate)
      : left_(std::move(left)),
        right_(std::move(right)),
        left_width_(left_width),
        right_width_(right_width),
        type_(type),
        condition_(condition),
        evaluate_(evaluate),
        ticker_(evaluate.cancel()) {}

  std::vector<Row> run() {
    ticker_.poll();
    if (keeps_right(type_)) has_partner_.resize(right_.size());
    if (condition_.keys.empty()) {
      std::vector<uint32_t> all(right_.size());
      std::iota(all.begin(), all.end(), 0);
      for (Row& row : left_) join_row(row, all);
    } else {
      JoinIndex index(right_, condition_.keys, evaluate_.cancel());
      for (Row& row : left_) join_row(row, index.find(row));
    }
    if (keeps_right(type_)) add_lonely_right_rows();
    return std::move(joined_);
  }

 private:
  void join_row(Row& left, std::span<const uint32_t> candidates) {
    ticker_.tick();
    bool found = false;
    for (const uint32_t candidate : candidates) {
      ticker_.tick();
      if (!matches(left, right_[candidate])) continue;
      found = true;
      if (keeps_right(type_)) has_partner_[candidate] = true;
      joined_.push_back(concat(left, right_[candidate]));
    }
    if (found || !keeps_left(type_)) return;
    left.resize(left_width_ + right_width_);
    joined_.push_back(std::move(left));
  }

  bool matches(const Row& left, const Row& right) {
    if (condition_.only_keys) {
      for (const JoinKey& key : condition_.keys)
        if (!keys_equal(key, left[key.left], right[key.right])) return false;
      return true;
    }
    pair_.assign(left.begin(), left.end());
    pair_.insert(pair_.end(), right.begin(), right.end());
    return is_true(evaluate_(*condition_.expr, pair_));
  }

  Row concat(const Row& left, const Row& right) const {
    Row row;
    row.reserve(left_width_ + right_width_);
    row.insert(row.end(), left.begin(), left.end());
    row.insert(row.end(), right.begin(), right.end());
    return row;
  }

  void add_lonely_right_rows() {
    for (size_t i = 0; i < right_.size(); ++i) {
      ticker_.tick();
      if (has_partner_[i]) continue;
      Row row(left_width_);
      row.insert(row.end(), std::make_move_iterator(right_[i].begin()),
                 std::make_move_iterator(right_[i].end()));
      joined_.push_back(std::move(row));
    }
  }

  std::vector<Row> left_, right_;
  const size_t left_width_, right_width_;
  const JoinType type_;
  const JoinCondition& condition_;
  const RowEvaluator& evaluate_;
  CancelTicker ticker_;
  std::vector<bool> has_partner_;  // of the right rows, where the type keeps those without
  std::vector<Row> joined_;
  Row pair_;  // scratch: what the condition is evaluated over
};

}  // namespace

Relation join_relations(Relation left, Relation right, JoinType type, const std::optional<Expr>& on,
                        const StatementContext& statement, InputSlotSource* slots) {
  Relation joined;
  joined.columns = left.columns;
  joined.columns.insert(joined.columns.end(), right.columns.begin(), right.columns.end());
  const ColumnScope scope = scope_of(joined.columns);
  const JoinCondition condition(on, scope, static_cast<uint32_t>(left.columns.size()));
  const RowEvaluator evaluate{statement, scope, slots};
  joined.rows = Join(std::move(left.rows), std::move(right.rows), left.columns.size(), right.columns.size(),
                     type, condition, evaluate)
                    .run();
  return joined;
}

}  // namespace vorlane
