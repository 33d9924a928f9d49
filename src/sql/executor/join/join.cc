#include "sql/executor/join/join.h"

#include <iterator>
#include <numeric>

#include "base/cancel.h"
#include "sql/eval/comparison.h"
#include "sql/executor/join/join_condition.h"
#include "sql/executor/join/join_index.h"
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
  Join(std::vector<Row> left, std::vector<Row> right, const JoinSpec& spec, const JoinCondition& condition,
       const RowEvaluator& evaluate)
      : left_(std::move(left)),
        right_(std::move(right)),
        spec_(spec),
        condition_(condition),
        evaluate_(evaluate),
        ticker_(evaluate.cancel()) {}

  std::vector<Row> run() {
    ticker_.poll();
    if (keeps_right(spec_.type)) has_partner_.resize(right_.size());
    if (condition_.keys.empty()) {
      std::vector<uint32_t> all(right_.size());
      std::iota(all.begin(), all.end(), 0);
      for (Row& row : left_) join_row(row, all);
    } else {
      JoinIndex index(right_, condition_.keys, evaluate_.cancel());
      for (Row& row : left_) join_row(row, index.find(row));
    }
    if (keeps_right(spec_.type)) add_lonely_right_rows();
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
      if (keeps_right(spec_.type)) has_partner_[candidate] = true;
      joined_.push_back(make_row(left, right_[candidate]));
    }
    if (!found && keeps_left(spec_.type)) joined_.push_back(make_row(left, {}));
  }

  bool matches(const Row& left, const Row& right) {
    for (const JoinKey& key : condition_.keys)
      if (!keys_equal(key, left[key.left], right[key.right])) return false;
    if (!condition_.rest) return true;
    pair_.assign(left.begin(), left.end());
    pair_.insert(pair_.end(), right.begin(), right.end());
    return is_true(evaluate_(*condition_.rest, pair_));
  }

  // A side without a row is empty, and its columns are NULL.
  Row make_row(const Row& left, const Row& right) const {
    Row row;
    row.reserve(spec_.columns.size());
    for (const uint32_t column : spec_.columns) {
      const bool is_left = column < spec_.left_width;
      const Row& side = is_left ? left : right;
      if (side.empty())
        row.emplace_back();
      else
        row.push_back(side[is_left ? column : column - spec_.left_width]);
    }
    return row;
  }

  void add_lonely_right_rows() {
    for (size_t i = 0; i < right_.size(); ++i) {
      ticker_.tick();
      if (!has_partner_[i]) joined_.push_back(make_row({}, right_[i]));
    }
  }

  std::vector<Row> left_, right_;
  const JoinSpec& spec_;
  const JoinCondition& condition_;
  const RowEvaluator& evaluate_;
  CancelTicker ticker_;
  std::vector<bool> has_partner_;  // of the right rows, where the type keeps those without
  std::vector<Row> joined_;
  Row pair_;  // scratch: what the condition is evaluated over
};

}  // namespace

std::vector<Row> join_rows(std::vector<Row> left, std::vector<Row> right, const JoinSpec& spec,
                           const std::optional<Expr>& on, const RowEvaluator& evaluate) {
  const JoinCondition condition(on ? std::optional(evaluate.bind(*on)) : std::nullopt, spec.left_width,
                                spec.right_width);
  return Join(std::move(left), std::move(right), spec, condition, evaluate).run();
}

Relation join_relations(Relation left, Relation right, JoinType type, const std::optional<Expr>& on,
                        const StatementContext& statement, InputSlotSource* slots) {
  Relation joined;
  joined.columns = left.columns;
  joined.columns.insert(joined.columns.end(), right.columns.begin(), right.columns.end());
  const ColumnScope scope = scope_of(joined.columns);
  JoinSpec spec{type, left.columns.size(), right.columns.size(),
                std::vector<uint32_t>(joined.columns.size())};
  std::iota(spec.columns.begin(), spec.columns.end(), 0);
  joined.rows =
      join_rows(std::move(left.rows), std::move(right.rows), spec, on, RowEvaluator{statement, scope, slots});
  return joined;
}

}  // namespace vorlane
