#include "sql/executor/window/group_first.h"

#include <algorithm>

#include "base/cancel.h"
#include "sql/executor/aggregate/aggregates.h"
#include "sql/executor/aggregate/groups.h"
#include "sql/planner/output_columns.h"
#include "sql/tree/expr_traits.h"
#include "sql/tree/walk.h"
#include "sql/value/compare.h"
#include "sql/value/refuse.h"

namespace vorlane {
namespace {

// Windows run over groups, so the groups become rows first:
//
//   before  SELECT a, rank() OVER (ORDER BY sum(b)) FROM t GROUP BY a HAVING count(*) > 1
//   after   SELECT a, rank() OVER (ORDER BY s)
//           FROM (SELECT t.*, count(*) AS c, sum(b) AS s FROM t GROUP BY a HAVING c > 1)
class GroupFirst {
 public:
  explicit GroupFirst(const SelectBlock& block)
      : block_(block), select_(block.select), evaluate_(block.evaluate) {}

  // The calls of HAVING come first: only a group that it lets pass needs the others.
  void take_calls(SelectStmt& rest) {
    if (select_.having) {
      having_ = *select_.having;
      expand_aliases(having_, select_.columns, evaluate_.scope);
      take_calls(having_);
      having_ = evaluate_.bind(std::move(having_));
    }
    having_calls_ = calls_.size();
    for (SelectColumn& column : rest.columns) take_calls(column.expr);
    for (OrderByItem& item : rest.order_by) take_calls(item.expr);
    for (Expr& call : calls_) call = evaluate_.bind(std::move(call));
  }

  bool has_groups() const { return !calls_.empty() || !select_.group_by.empty() || select_.having; }

  ColumnRows run(const BatchProducer& produce) {
    as_rows(produce)(append_to(rows_));
    for (const SelectColumn& column : select_.columns)
      if (column.kind != SelectColumn::Expression) refuse("SELECT * with GROUP BY");
    const std::vector<Expr> keys = group_by_keys(select_.group_by, select_.columns, evaluate_);
    if (std::ranges::any_of(keys, expr_contains_window_function)) refuse("window functions in GROUP BY");

    const Groups groups = group_rows(rows_, keys, evaluate_);
    ColumnRows result(block_.row_width + calls_.size());
    CancelTicker ticker(evaluate_.cancel());
    for (size_t i = 0; i < groups.size(); ++i) {
      ticker.tick();
      if (auto row = group_row(groups[i])) result.append_row(*row);
    }
    return result;
  }

 private:
  void take_calls(Expr& expr) {
    hoist_aggregate_calls(expr, calls_, static_cast<uint32_t>(block_.row_width), evaluate_.scope);
  }

  // Nothing when HAVING drops the group.
  std::optional<Row> group_row(std::span<const uint32_t> group) const {
    Row row = group.empty() ? Row() : rows_[group[0]];
    row.resize(block_.row_width);
    const auto compute = [&](const Expr& call) {
      row.push_back(compute_aggregate(call, rows_, group, evaluate_));
    };
    const auto others = calls_.begin() + static_cast<ptrdiff_t>(having_calls_);
    std::for_each(calls_.begin(), others, compute);
    if (select_.having && !is_true(evaluate_(having_, row))) return std::nullopt;
    std::for_each(others, calls_.end(), compute);
    return row;
  }

  std::vector<Row> rows_;
  const SelectBlock& block_;
  const SelectStmt& select_;
  const RowEvaluator& evaluate_;
  Expr having_;
  std::vector<Expr> calls_;
  size_t having_calls_ = 0;
};

}  // namespace

std::optional<ColumnRows> group_first(const BatchProducer& produce, const SelectBlock& block,
                                      SelectStmt& rest) {
  GroupFirst groups(block);
  groups.take_calls(rest);
  if (!groups.has_groups()) return std::nullopt;
  return groups.run(produce);
}

}  // namespace vorlane
