#include "sql/executor/aggregate/running_call.h"

#include <functional>
#include <utility>

#include "sql/eval/comparison.h"
#include "sql/value/compare.h"
#include "sql/value/sql_error.h"

namespace vorlane {

RunningCall::RunningCall(const Expr& expr, GroupCount count, const RowEvaluator& evaluate)
    : cancel_(evaluate.cancel()) {
  if (expr.as<CountStarExpr>()) {
    accumulators_ = make_counters();
    return;
  }
  const FunctionCall& call = *expr.as<FunctionExpr>()->call;
  try {
    accumulators_ = make_accumulators(call, evaluate);
  } catch (const SqlError&) {
    refusal_ = std::current_exception();
    return;
  }
  if (call.filter) filter_.emplace(std::span<const Expr>(&*call.filter, 1), evaluate);
  if (call.args.empty()) return;
  arguments_.emplace(call.args, evaluate);
  if (!call.distinct) return;
  std::vector collations = {effective_collation(call.args[0], evaluate.scope).value_or(Collation::Binary)};
  if (count == GroupCount::Any) collations.push_back(Collation::Binary);
  seen_.emplace(std::move(collations), KeyTable::Nan::EqualsNothing);
}

void RunningCall::resize(size_t groups) {
  if (accumulators_) accumulators_->resize(groups);
}

void RunningCall::clear() {
  resize(0);
  if (seen_) seen_->clear();
  if (!errors_.empty()) errors_.clear();
}

std::optional<RunningCall::Failure> RunningCall::add(const Batch& batch, const uint32_t* group_at) {
  if (!accumulators_) return std::nullopt;
  group_at_ = group_at;
  if (filter_)
    project(*filter_, batch, [&](const Batch& condition) { add_filtered(batch, condition); });
  else
    add_rows(batch);
  return std::exchange(first_failure_, std::nullopt);
}

Value RunningCall::result(uint32_t group) const {
  if (refusal_) std::rethrow_exception(refusal_);
  if (has_failed(group)) std::rethrow_exception(errors_.at(group));
  return accumulators_->result(group);
}

// Calls use(batch) with what the projection makes of the rows, and goes on behind one that fails.
template <class Use>
void RunningCall::project(Projection& projection, const Batch& batch, Use use) {
  Batch rest;
  for (const Batch* next = &batch; !next->rows.empty(); next = &rest) {
    size_t done = 0;
    const auto take = [&](Batch& made) {
      done += made.rows.size();
      use(made);
      return true;
    };
    try {
      projection.pass(*next, std::cref(take));
      return;
    } catch (const SqlError&) {
      note_failure(next->rows[done]);
    }
    if (next == &batch) rest = batch;
    rest.rows.erase(rest.rows.begin(), rest.rows.begin() + static_cast<ptrdiff_t>(done));
    std::erase_if(rest.rows, [&](uint16_t place) { return has_failed(group_at_[place]); });
  }
}

void RunningCall::add_filtered(const Batch& batch, const Batch& condition) {
  const Column& truth = condition.columns[0];
  filtered_.size = batch.size;
  filtered_.columns = batch.columns;
  filtered_.rows.resize(condition.rows.size());
  size_t count = 0;
  for (const uint16_t place : condition.rows) {
    filtered_.rows[count] = place;
    count += truth.type == ValueTag::Boolean ? truth.numbers()[place] != 0 : is_true(truth.at(place));
  }
  filtered_.rows.resize(count);
  add_rows(filtered_);
}

void RunningCall::add_rows(const Batch& batch) {
  if (!arguments_) return accumulate(batch);
  project(*arguments_, batch, [&](Batch& arguments) {
    if (seen_) drop_repeats(arguments);
    accumulate(arguments);
  });
}

void RunningCall::drop_repeats(Batch& arguments) {
  pairs_.size = arguments.size;
  pairs_.rows.swap(arguments.rows);
  pairs_.columns.assign(1, arguments.columns[0]);
  if (seen_->keys().width() > 1) {
    group_column_.resize(arguments.size);
    for (const uint16_t place : pairs_.rows) group_column_[place] = group_at_[place];
    pairs_.columns.push_back({Column::Numbers, ValueTag::Integer, group_column_.data()});
  }
  seen_->add(pairs_, cancel_);
  arguments.rows.assign(seen_->new_rows().begin(), seen_->new_rows().end());
}

void RunningCall::accumulate(const Batch& arguments) {
  if (accumulators_->add_all(arguments, group_at_)) return;
  for (const uint16_t place : arguments.rows) {
    if (has_failed(group_at_[place])) continue;
    try {
      accumulators_->add(arguments.columns, place, group_at_[place]);
    } catch (const SqlError&) {
      note_failure(place);
    }
  }
}

// Of the exception that is being handled. Rows fail in their order.
void RunningCall::note_failure(uint16_t place) {
  errors_.try_emplace(group_at_[place], std::current_exception());
  if (!first_failure_) first_failure_ = Failure{place, std::current_exception()};
}

}  // namespace vorlane
