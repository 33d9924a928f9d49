#include "sql/executor/select/open_block.h"

#include <algorithm>
#include <utility>

namespace vorlane {

OpenBlock::OpenBlock(const BlockPlan& plan, const RowEvaluator& evaluate)
    : evaluate_(evaluate), block_(plan, evaluate_) {}

OpenBlock::OpenBlock(const SelectStmt& select, const std::vector<SourceColumn>& columns,
                     const RowEvaluator& evaluate, std::span<const KnownColumn> known)
    : evaluate_(evaluate), block_(select, columns, evaluate_, columns.size(), known) {}

OpenBlock::OpenBlock(const QueryContext& queries, std::shared_ptr<const PreparedSelect> prepared,
                     const std::vector<SourceColumn>& columns, const ColumnScope& scope,
                     std::span<const KnownColumn> known)
    : prepared_(std::move(prepared)),
      slots_(std::in_place, queries, prepared_->slots),
      evaluate_{queries.context, scope, slots_->empty() ? nullptr : &*slots_},
      width_(columns.size()),
      known_(known),
      block_(prepared_->select, columns, evaluate_, width_ + slots_->vary(), known) {}

void OpenBlock::leave_out_early(const Expr& condition, Batch& batch) {
  slots_->work_ahead(batch, &condition);
  WhereFilter& filter = early_conditions_.try_emplace(&condition, condition, evaluate_).first->second;
  filter.pass(batch, [](Batch&) { return true; });
}

void OpenBlock::filter(const BatchProducer& produce, const BatchSink& sink) {
  if (!has_subqueries() || !prepared_->select.where_clause) return produce(sink);
  if (!early_filter_) early_filter_.emplace(*prepared_->select.where_clause, evaluate_);
  if (early_filter_->lets_none_pass()) return;
  produce([&](Batch& batch) {
    slots_->work_ahead(batch);
    return early_filter_->pass(batch, sink);
  });
}

void OpenBlock::run(const BatchProducer& produce, const BatchSink& sink) {
  if (!has_subqueries()) return block_.run(produce, sink);
  if (!prepared_->plain_condition) return run_after_plain_condition(produce, sink);
  if (!plain_filter_) plain_filter_.emplace(*prepared_->plain_condition, evaluate_, known_);
  const BatchProducer passing = [this, &produce](const BatchSink& next) {
    if (!plain_filter_->lets_none_pass())
      produce([this, &next](Batch& batch) { return plain_filter_->pass(batch, next); });
  };
  run_after_plain_condition(passing, sink);
}

// So many rows may be enough for LIMIT, before subqueries run for the others.
bool OpenBlock::hand_on(Batch& batch, uint64_t& few, const BatchSink& sink) {
  const auto hand_on_rows = [&] {
    slots_->work_ahead(batch);
    return sink(batch);
  };
  if (batch.rows.size() <= few) return hand_on_rows();
  const std::vector<uint16_t> rows = std::exchange(batch.rows, {});
  for (auto first = rows.begin(); first != rows.end(); few *= 2) {
    const auto last = first + std::min<uint64_t>(few, rows.end() - first);
    batch.rows.assign(first, last);
    if (!hand_on_rows()) return false;
    first = last;
  }
  return true;
}

void OpenBlock::run_after_plain_condition(const BatchProducer& produce, const BatchSink& sink) {
  if (!has_subqueries()) return block_.run_after_where(produce, sink);
  const BatchProducer announced = [this, &produce](const BatchSink& next) {
    uint64_t few = block_.keeps_no_rows() ? std::max<uint64_t>(window().end(), 1) : UINT64_MAX;
    produce([&](Batch& batch) { return hand_on(batch, few, next); });
  };
  if (!slots_->vary()) return block_.run(announced, sink);
  block_.run(slots_->number_rows(announced, width_), sink);
}

}  // namespace vorlane
