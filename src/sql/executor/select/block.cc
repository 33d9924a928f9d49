#include "sql/executor/select/block.h"

#include "base/cancel.h"
#include "sql/executor/aggregate/group_rows.h"
#include "sql/executor/keys/key_table.h"
#include "sql/executor/sort/row_sorter.h"
#include "sql/executor/window/select_windows.h"
#include "sql/tree/expr_traits.h"

namespace vorlane {
namespace {

// The sink that passes batches through a step on their way to another. Both outlive it.
template <class Step>
BatchSink through(Step& step, const BatchSink& next) {
  return [&step, &next](Batch& batch) { return step.pass(batch, next); };
}

}  // namespace

struct SelectBlock::Where {
  Where(const Expr& where, const RowEvaluator& evaluate)
      : condition(evaluate.bind(where)), filter(condition, evaluate) {}

  const Expr condition;
  BatchFilter filter;
};

SelectBlock::SelectBlock(const BlockPlan& plan, const RowEvaluator& evaluate)
    : plan(plan), evaluate(evaluate) {}

SelectBlock::SelectBlock(const SelectStmt& select, const std::vector<SourceColumn>& columns,
                         const RowEvaluator& evaluate, size_t row_width)
    : own_plan_(
          new BlockPlan(select, columns, evaluate.scope, SuppliedRows::of(evaluate.context), row_width)),
      plan(*own_plan_),
      evaluate(evaluate) {}

SelectBlock::~SelectBlock() = default;

void SelectBlock::run(const BatchProducer& produce, const BatchSink& sink) const {
  if (!select.where_clause) return run_after_where(produce, sink);
  if (where_ == nullptr) where_ = std::make_unique<Where>(*select.where_clause, evaluate);
  run_after_where([&](const BatchSink& passed) { produce(through(where_->filter, passed)); }, sink);
}

void SelectBlock::run_after_where(const BatchProducer& produce, const BatchSink& sink) const {
  poll_cancel(evaluate.cancel());
  switch (plan.kind) {
    case BlockPlan::Rows:
      return select_from(produce, sink);
    case BlockPlan::Groups:
      if (groups_ == nullptr) groups_ = std::make_unique<GroupRows>(*plan.groups, evaluate);
      return select_from([&](const BatchSink& groups) { groups_->run(produce, groups); }, sink);
    case BlockPlan::Windows:
      return select_windows(produce, *this, sink);
  }
}

void SelectBlock::run_after_order(const BatchProducer& produce, const BatchSink& sink) const {
  RowWindow window(select.offset, select.limit, evaluate.context);
  produce(through(window, through(items_, sink)));
}

Relation SelectBlock::run(const BatchProducer& produce) const {
  Relation result(output);
  run(produce, append_to(result.rows));
  return result;
}

Relation SelectBlock::run_after_where(const BatchProducer& produce) const {
  Relation result(output);
  run_after_where(produce, append_to(result.rows));
  return result;
}

// Of the rows that the select list reads.
void SelectBlock::select_from(const BatchProducer& produce, const BatchSink& sink) const {
  plan.compared.empty() ? run_after_order(produce, sink) : select_rows(produce, sink);
}

// With DISTINCT or ORDER BY.
void SelectBlock::select_rows(const BatchProducer& produce, const BatchSink& sink) const {
  RowWindow window(select.offset, select.limit, evaluate.context);
  if (plan.sort_by.empty()) return read_compared(produce, through(window, sink));
  RowSorter sorter(plan.compared.size(), plan.sort_by, window.end(), Ties::Stable, evaluate.cancel());
  read_compared(produce, sorter.sink());
  if (plan.projects_first)
    sorter.hand_to(through(window, sink), output.size());
  else
    sorter.hand_to(through(window, through(items_, sink)), row_width);
}

void SelectBlock::read_compared(const BatchProducer& produce, const BatchSink& sink) const {
  if (!select.distinct) return produce(through(compared_, sink));
  DistinctFilter distinct(collations_of(output));
  produce(through(compared_, through(distinct, sink)));
}

}  // namespace vorlane
