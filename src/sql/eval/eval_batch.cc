#include "sql/eval/eval_batch.h"

#include <exception>

#include "base/cancel.h"
#include "sql/value/column_buffer.h"
#include "sql/value/compare.h"
#include "sql/value/sql_error.h"

namespace vorlane {
namespace {

// Calls `step(place)` for the rows of a batch up to the first that fails, and gives its failure.
template <class Step>
std::exception_ptr step_through(const Batch& batch, const CancelFlag* cancel, Step step) {
  poll_cancel(cancel);
  try {
    for (const uint16_t place : batch.rows) step(place);
  } catch (const SqlError&) {
    return std::current_exception();
  }
  return nullptr;
}

bool hand_on(Batch& batch, const BatchSink& sink, const std::exception_ptr& failure) {
  if (!batch.rows.empty() && !sink(batch)) return false;
  if (failure) std::rethrow_exception(failure);
  return true;
}

}  // namespace

struct BatchFilter::State {
  const Expr& condition;
  const RowEvaluator& evaluate;
  Row row = {};
};

BatchFilter::BatchFilter(const Expr& condition, const RowEvaluator& evaluate)
    : state_(new State{condition, evaluate}) {}
BatchFilter::BatchFilter(BatchFilter&&) noexcept = default;
BatchFilter::~BatchFilter() = default;

bool BatchFilter::pass(Batch& batch, const BatchSink& sink) {
  size_t kept = 0;
  const auto failure = step_through(batch, state_->evaluate.cancel(), [&](uint16_t place) {
    batch.read_row(place, state_->row);
    if (is_true(state_->evaluate(state_->condition, state_->row))) batch.rows[kept++] = place;
  });
  batch.rows.resize(kept);
  return hand_on(batch, sink, failure);
}

struct BatchProjection::State {
  std::span<const Expr> exprs;
  const RowEvaluator& evaluate;
  std::vector<ColumnBuffer> buffers = std::vector<ColumnBuffer>(exprs.size());
  Row row = {};
  Batch made = {};
};

BatchProjection::BatchProjection(std::span<const Expr> exprs, const RowEvaluator& evaluate)
    : state_(new State{exprs, evaluate}) {}
BatchProjection::BatchProjection(BatchProjection&&) noexcept = default;
BatchProjection::~BatchProjection() = default;

bool BatchProjection::pass(const Batch& batch, const BatchSink& sink) {
  auto& [exprs, evaluate, buffers, row, made] = *state_;
  for (ColumnBuffer& buffer : buffers) buffer.clear();
  made.size = batch.size;
  made.rows.clear();
  const auto failure = step_through(batch, evaluate.cancel(), [&, &state = *state_](uint16_t place) {
    batch.read_row(place, state.row);
    for (size_t i = 0; i < state.exprs.size(); ++i) {
      state.buffers[i].append_nulls(place - state.buffers[i].size());
      state.buffers[i].push_back(state.evaluate(state.exprs[i], state.row));
    }
    state.made.rows.push_back(place);
  });
  made.columns.clear();
  for (ColumnBuffer& buffer : buffers) {
    buffer.append_nulls(batch.size - buffer.size());
    made.columns.push_back(buffer.view());
  }
  return hand_on(made, sink, failure);
}

}  // namespace vorlane
