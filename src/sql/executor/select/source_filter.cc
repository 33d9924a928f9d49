#include "sql/executor/select/source_filter.h"

#include <algorithm>
#include <utility>

#include "sql/eval/bind_names.h"
#include "sql/executor/select/join_sources.h"
#include "sql/planner/block_plan.h"
#include "sql/planner/column_condition.h"
#include "sql/planner/costs.h"
#include "sql/tree/expr_traits.h"
#include "sql/tree/walk.h"
#include "sql/value/sql_error.h"
#include "txn/turn.h"

namespace vorlane {
namespace {

// Whether nobody notices that a join gets fewer rows on its left side, but for the rows that it makes.
bool passes_unnoticed(const JoinPlan::Source& source) {
  return passes_left_rows(source.type) && source.kind != JoinItem::Lateral && source.has_safe_conditions();
}

// What a part of WHERE with slots reads of the joined rows.
std::vector<uint32_t> find_columns(const PreparedSelect& prepared, const JoinPlan& plan,
                                   SuppliedRows supplied, const Expr& part) {
  std::vector<uint32_t> columns = slot_columns(prepared.slots_of(part));
  any_expr(part, [&](const Expr& expr) {
    const uint32_t column = named_position(expr, plan.scope, supplied);
    if (column < plan.output.size()) columns.push_back(column);
    return false;
  });
  for (uint32_t& column : columns) column = plan.output[column];
  return columns;
}

// A source that can tell all of these.
std::optional<uint32_t> find_source_with(const JoinPlan& plan, std::span<const uint32_t> columns) {
  for (uint32_t source = 0; source < plan.sources.size() && !columns.empty(); ++source)
    if (std::ranges::all_of(columns,
                            [&](uint32_t column) { return plan.find_column_in(source, column).has_value(); }))
      return source;
  return std::nullopt;
}

// The work that something takes.
template <class Do>
uint64_t measure(Txn& txn, const Do& something) {
  Turn turn(txn, UINT64_MAX);
  something();
  return turn.work();
}

}  // namespace

SourceFilter::SourceFilter(Txn& txn, const PreparedSelect& prepared, const JoinPlan& plan, OpenBlock& block)
    : txn_(txn),
      plan_(plan),
      block_(block),
      wants_all_rows_(!prepared.select.limit || !prepared.select.order_by.empty() ||
                      is_grouped(prepared.select)),
      parts_(plan.sources.size()) {
  const std::optional<Expr>& where = prepared.select.where_clause;
  if (!where || any_expr(*where, varies_by_call) || block.numbers_rows() ||
      !std::ranges::all_of(plan.sources, passes_unnoticed))
    return;
  for (const Expr* part : split_conjuncts(*where)) {
    ++all_parts_;
    if (!reads_slot(*part)) continue;
    const auto columns = find_columns(prepared, plan, SuppliedRows::of(block.context()), *part);
    const auto only = plan.find_only_source(columns);
    const auto source = only ? only : find_source_with(plan, columns);
    if (!source) continue;
    Parts& parts = parts_[*source];
    parts.read_references = !only && (parts.count() == 0 || parts.read_references);
    parts.all.as<AllOfExpr>()->conditions.push_back(*part);
    parts.attempt.as<AllOfExpr>()->conditions.push_back(*part);
  }
}

std::optional<ColumnRows> SourceFilter::test(uint32_t source, const ColumnRows& rows, double work_behind) {
  const uint64_t least_work = parts_[source].read_references ? kRowsPerQuery : kRowsPerLookup;
  if (work_behind < static_cast<double>(rows.size() * least_work)) return std::nullopt;
  const bool may_lack = plan_.may_lack(source);
  std::optional<ColumnRows> passing;
  const auto test_all = [&] {
    if (may_lack && !leaves_out_missing(source)) return;
    try {
      passing = find_passing(source, rows, parts_[source].all);
      if (!may_lack) sure_parts_ += parts_[source].count();
    } catch (const SqlError&) {
      passing = find_passing(source, rows, parts_[source].attempt);
    }
  };
  if (!Turn(txn_, static_cast<uint64_t>(std::min(2 * work_behind, 1e18))).take(test_all)) return std::nullopt;
  return passing;
}

void SourceFilter::test_between(uint32_t source, const BatchProducer& read, const BatchSink& join) {
  const uint64_t earlier = joined_rows_;
  uint64_t rows = 0, joins = 0, tests = 0, spared = 0;
  const auto join_rows = [&](Batch& batch) {
    bool wants_more = true;
    rows += batch.rows.size();
    joins += measure(txn_, [&] { wants_more = join(batch); });
    return wants_more;
  };
  const auto test_rows = [&](Batch& batch) {
    const uint64_t all = batch.rows.size(), most = joins + spared;
    if (tests >= most) return false;
    const auto test = [&] { leave_out_rows(source, parts_[source].attempt, batch); };
    const uint64_t work = measure(txn_, [&] { Turn(txn_, most - tests).take(test); });
    const uint64_t spared_now = (all - batch.rows.size()) * (joins / rows);
    tests += work;
    spared += spared_now;
    return spared_now > work;
  };
  read([&](Batch& batch) {
    const std::vector<uint16_t> all = std::exchange(batch.rows, {});
    const size_t few = 1 + all.size() / kRowsPerSearch;
    size_t begin = 0;
    bool pays = false;
    const auto hand_on = [&](size_t count, bool is_tested) {
      const size_t end = std::min(begin + count, all.size());
      batch.rows.assign(all.begin() + begin, all.begin() + end);
      begin = end;
      if (is_tested && !batch.rows.empty()) pays = test_rows(batch);
      return batch.rows.empty() || join_rows(batch);
    };
    // One may have a thousand partners.
    const uint64_t enough = joins <= tests ? joined_rows_ + kRowsPerQuery : 0;
    for (size_t count = 1; begin < few && joined_rows_ < enough; count *= 2)
      if (!hand_on(std::min(count, few - begin), false)) return false;
    // One test before the joins spares several behind them.
    const bool have_several_partners = joined_rows_ - earlier >= 2 * rows;
    if (have_several_partners && !hand_on(few, true)) return false;
    return hand_on(all.size(), pays);
  });
}

BatchSink SourceFilter::behind(const BatchSink& next) {
  block_.trust_rows(all_parts_ > 0 && sure_parts_ == all_parts_);
  return [this, &next](Batch& batch) {
    count_joined(batch.rows.size());
    return next(batch);
  };
}

ColumnRows SourceFilter::find_passing(uint32_t source, const ColumnRows& rows, const Expr& condition) const {
  return keep_rows(plan_.sources[source], [&](const BatchSink& sink) {
    rows.hand_to([&](Batch& batch) {
      leave_out_rows(source, condition, batch);
      return batch.rows.empty() || sink(batch);
    });
  });
}

// Whether no joined row without one of the source passes. Then an outer join may make some more of these.
bool SourceFilter::leaves_out_missing(uint32_t source) const {
  Batch missing = plan_.missing_output();
  try {
    block_.leave_out_early(parts_[source].all, missing);
  } catch (const SqlError&) {
    return false;
  }
  return missing.rows.empty();
}

// The block knows the columns only by their places behind the joins.
void SourceFilter::leave_out_rows(uint32_t source, const Expr& condition, Batch& batch) const {
  Batch joined = plan_.output_of(source, batch);
  block_.leave_out_early(condition, joined);
  batch.rows = std::move(joined.rows);
}

}  // namespace vorlane
