#include "sql/executor/join/join.h"

#include <algorithm>
#include <numeric>

#include "base/cancel.h"
#include "sql/eval/comparison.h"
#include "sql/executor/join/computed_keys.h"
#include "sql/executor/join/integer_index.h"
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
  Join(const PackedRows& left, const PackedRows& right, const JoinSpec& spec, const JoinCondition& condition,
       const RowEvaluator& evaluate, const RowSink& sink)
      : left_(left),
        right_(right),
        spec_(spec),
        condition_(condition),
        evaluate_(evaluate),
        ticker_(evaluate.cancel()),
        joined_(sink) {}

  void run() {
    ticker_.poll();
    if (keeps_right(spec_.type)) has_partner_.resize(right_.size());
    if (!condition_.keys.empty())
      join_by_keys();
    else if (!join_by_computed_keys())
      join_with_all();
    if (keeps_right(spec_.type)) add_lonely_right_rows();
    joined_.flush();
  }

 private:
  void join_with_all() {
    std::vector<uint32_t> all(right_.size());
    std::iota(all.begin(), all.end(), 0);
    for (size_t i = 0; i < left_.size() && !joined_.is_closed(); ++i) join_row(left_[i], all, false);
  }

  // False when the condition has none.
  bool join_by_computed_keys() {
    auto keys =
        condition_.rest ? ComputedKeys::make(*condition_.rest, left_, right_, evaluate_) : std::nullopt;
    if (!keys) return false;
    for (size_t i = 0; i < left_.size() && !joined_.is_closed(); ++i)
      join_row(left_[i], keys->find(i), false);
    return true;
  }

  void join_by_keys() {
    if (condition_.keys.size() == 1) {
      if (const auto index = IntegerIndex::make(left_, right_, condition_.keys[0], evaluate_.cancel())) {
        for (size_t i = 0; i < left_.size() && !joined_.is_closed(); ++i)
          join_row(left_[i], index->find(left_[i]), false);
        return;
      }
    }
    JoinIndex index(right_, condition_.keys, evaluate_.cancel());
    for (size_t i = 0; i < left_.size() && !joined_.is_closed(); ++i)
      join_row(left_[i], index.find(left_[i]), true);
  }

  // The candidates' keys are equal, unless they are to be compared.
  void join_row(std::span<const Value> left, std::span<const uint32_t> candidates, bool compare_keys) {
    ticker_.tick();
    bool found = false;
    for (const uint32_t candidate : candidates) {
      if (joined_.is_closed()) return;
      ticker_.tick();
      std::span<const Value> right = right_[candidate];
      if ((compare_keys && !has_equal_keys(left, right)) || !meets_rest(left, right)) continue;
      found = true;
      if (keeps_right(spec_.type)) has_partner_[candidate] = true;
      add_row(left, right);
    }
    if (!found && keeps_left(spec_.type)) add_row(left, {});
  }

  bool has_equal_keys(std::span<const Value> left, std::span<const Value> right) const {
    return std::ranges::all_of(condition_.keys, [&](const JoinKey& key) {
      return keys_equal(key, left[key.left], right[key.right]);
    });
  }

  bool meets_rest(std::span<const Value> left, std::span<const Value> right) {
    if (!condition_.rest) return true;
    pair_.assign(left.begin(), left.end());
    pair_.insert(pair_.end(), right.begin(), right.end());
    return is_true(evaluate_(*condition_.rest, pair_));
  }

  // A side without a row is empty, and its columns are NULL.
  void add_row(std::span<const Value> left, std::span<const Value> right) {
    Row& row = joined_.next();
    row.reserve(spec_.columns.size());
    for (const uint32_t column : spec_.columns) {
      const bool is_left = column < left_.width();
      const std::span<const Value> side = is_left ? left : right;
      if (side.empty())
        row.emplace_back();
      else
        row.push_back(side[is_left ? column : column - left_.width()]);
    }
  }

  void add_lonely_right_rows() {
    for (size_t i = 0; i < right_.size(); ++i) {
      ticker_.tick();
      if (!has_partner_[i]) add_row({}, right_[i]);
    }
  }

  const PackedRows &left_, &right_;
  const JoinSpec& spec_;
  const JoinCondition& condition_;
  const RowEvaluator& evaluate_;
  CancelTicker ticker_;
  std::vector<bool> has_partner_;  // of the right rows, where the type keeps those without
  RowBatch joined_;
  Row pair_;  // scratch: what the condition is evaluated over
};

PackedRows pack(Relation relation) {
  PackedRows rows(relation.columns.size());
  as_rows(batches_of(relation.rows))(append_to(rows));
  return rows;
}

}  // namespace

void join_rows(const PackedRows& left, const PackedRows& right, const JoinSpec& spec,
               const std::optional<Expr>& on, const RowEvaluator& evaluate, const RowSink& sink) {
  const JoinCondition condition(on ? std::optional(evaluate.bind(*on)) : std::nullopt, left.width(),
                                right.width());
  Join(left, right, spec, condition, evaluate, sink).run();
}

Relation join_relations(Relation left, Relation right, JoinType type, const std::optional<Expr>& on,
                        const StatementContext& context, InputSlotSource* slots) {
  Relation joined;
  joined.columns = left.columns;
  joined.columns.insert(joined.columns.end(), right.columns.begin(), right.columns.end());
  const ColumnScope scope = scope_of(joined.columns);
  JoinSpec spec{type, std::vector<uint32_t>(joined.columns.size())};
  std::iota(spec.columns.begin(), spec.columns.end(), 0);
  std::vector<Row> rows;
  join_rows(pack(std::move(left)), pack(std::move(right)), spec, on, RowEvaluator{context, scope, slots},
            append_to(rows));
  return {std::move(joined.columns), std::move(rows)};
}

}  // namespace vorlane
