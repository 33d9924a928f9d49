#include "sql/executor/select/block.h"

#include <algorithm>

#include "base/cancel.h"
#include "sql/executor/aggregate/group_rows.h"
#include "sql/executor/sort/row_sorter.h"
#include "sql/executor/window/windows.h"
#include "sql/tree/expr_traits.h"
#include "sql/tree/walk.h"
#include "sql/value/key_table.h"
#include "sql/value/sql_error.h"

namespace vorlane {
namespace {

// The sink that passes batches through a step on their way to another. Both outlive it.
template <class Step>
BatchSink through(Step& step, const BatchSink& next) {
  return [&step, &next](Batch& batch) { return step.pass(batch, next); };
}

}  // namespace

SelectBlock::SelectBlock(const BlockPlan& plan, const RowEvaluator& evaluate)
    : plan_(plan), evaluate_(evaluate) {}

SelectBlock::SelectBlock(const SelectStmt& select, const std::vector<SourceColumn>& columns,
                         const RowEvaluator& evaluate, size_t row_width, std::span<const KnownColumn> known)
    : own_plan_(
          new BlockPlan(select, columns, evaluate.scope, SuppliedRows::of(evaluate.context), row_width)),
      plan_(*own_plan_),
      evaluate_(evaluate),
      known_(known) {}

SelectBlock::~SelectBlock() = default;

bool SelectBlock::has_grouped_rows() const noexcept { return groups_ != nullptr && groups_->has_rows(); }

void SelectBlock::run(const BatchProducer& produce, const BatchSink& sink) {
  if (!select_.where_clause) return run_after_where(produce, sink);
  run_after_where([&](const BatchSink& passed) { filter(produce, passed); }, sink);
}

void SelectBlock::filter(const BatchProducer& produce, const BatchSink& sink) {
  if (!where_) where_.emplace(*select_.where_clause, evaluate_, known_);
  if (where_->lets_none_pass()) return;
  produce([&](Batch& batch) { return rows_meet_where_ ? sink(batch) : where_->pass(batch, sink); });
}

void SelectBlock::run_after_where(const BatchProducer& produce, const BatchSink& sink) {
  poll_cancel(evaluate_.cancel());
  if (window().limit == 0) return check_names();
  if (!plan_.groups) return select_with_windows(produce, sink);
  if (groups_ == nullptr) groups_ = std::make_unique<GroupRows>(*plan_.groups, evaluate_);
  select_with_windows([&](const BatchSink& groups) { groups_->run(produce, groups); }, sink);
}

void SelectBlock::check_names() const {
  const Row no_values(plan_.width);
  const auto check = [&](const Expr& bound) {
    any_expr(bound, [&](const Expr& node) {
      if (is_name(node)) evaluate_(node, no_values);
      return false;
    });
  };
  if (select_.where_clause) check(evaluate_.bind(*select_.where_clause));
  if (plan_.groups) {
    std::ranges::for_each(plan_.groups->keys, check);
    std::ranges::for_each(plan_.groups->calls, check);
    if (plan_.groups->having) check(*plan_.groups->having);
  }
  std::ranges::for_each(plan_.compared, check);
}

void SelectBlock::run_after_order(const BatchProducer& produce, const BatchSink& sink) {
  RowWindow window = this->window();
  produce(through(window, through(items_, sink)));
}

// Of the rows of the source or of its groups.
void SelectBlock::select_with_windows(const BatchProducer& produce, const BatchSink& sink) {
  if (plan_.windows.empty()) return select_from(produce, sink);
  const ColumnRows rows = run_windows(plan_.windows, produce, plan_.width - plan_.windows.size(), evaluate_);
  select_from(batches_of(rows), sink);
}

// Of the rows that the select list reads.
void SelectBlock::select_from(const BatchProducer& produce, const BatchSink& sink) {
  plan_.compared.empty() ? run_after_order(produce, sink) : select_compared(produce, sink);
}

// With DISTINCT or ORDER BY.
void SelectBlock::select_compared(const BatchProducer& produce, const BatchSink& sink) {
  RowWindow window = this->window();
  if (plan_.sort_by.empty()) return read_compared(produce, through(window, sink));
  RowSorter sorter(plan_.compared.size(), plan_.sort_by, window.end(), Ties::Stable, evaluate_.cancel());
  sorter_ = &sorter;
  const BatchSink sort = sorter.sink();
  uint64_t missing = window.end();
  read_compared(produce, [&](Batch& batch) {
    missing -= std::min<uint64_t>(missing, batch.rows.size());
    const bool is_full = sorted_keys_ == plan_.sort_by.size()
                             ? missing == 0
                             : sorted_keys_ > 0 && sorter.is_full_before_last(batch, sorted_keys_);
    return sort(batch) && !is_full;
  });
  if (plan_.projects_first)
    sorter.hand_to(through(window, sink), output().size());
  else
    sorter.hand_to(through(window, through(items_, sink)), plan_.width);
}

std::vector<uint32_t> SelectBlock::sorted_columns() const {
  std::vector<uint32_t> columns;
  if (!select_.limit || plan_.groups || !plan_.windows.empty()) return columns;
  for (const SortBy& by : plan_.sort_by) {
    const bool varies = any_expr(plan_.compared[by.column], [&](const Expr& node) {
      if (const auto* column = node.as<InputRefExpr>()) columns.push_back(column->index);
      return varies_by_call(node);
    });
    if (varies) return {};
  }
  return columns;
}

void SelectBlock::expect_sorted_values(const BatchProducer& rows) {
  std::vector<Expr> keys;
  std::vector<SortBy> sort_by;
  for (const auto& [column, key] : plan_.sort_by) {
    sort_by.push_back({static_cast<uint32_t>(keys.size()), key});
    keys.push_back(plan_.compared[column]);
  }
  Projection values(keys, evaluate_);
  RowSorter first(keys.size(), sort_by, 1, Ties::Stable, evaluate_.cancel());
  const BatchSink sort = first.sink();
  ColumnRows least(keys.size());
  try {
    rows([&](Batch& batch) { return values.pass(batch, sort); });
  } catch (const SqlError&) {
    return;  // no joined row may have that
  }
  first.hand_to(append_to(least), keys.size());
  if (!least.empty()) sorter_->expect_least(std::move(least));
}

void SelectBlock::read_compared(const BatchProducer& produce, const BatchSink& sink) {
  if (!select_.distinct) return produce(through(compared_, sink));
  DistinctFilter distinct(collations_of(output()), evaluate_.cancel());
  produce(through(compared_, through(distinct, sink)));
}

}  // namespace vorlane
