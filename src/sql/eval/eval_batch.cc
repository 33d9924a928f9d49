#include "sql/eval/eval_batch.h"

#include <algorithm>

#include "base/cancel.h"
#include "base/eager.h"
#include "base/error.h"
#include "sql/eval/loops/batch_expr.h"
#include "sql/eval/shortcuts.h"
#include "sql/value/compare.h"
#include "sql/value/sql_error.h"

namespace vorlane {
namespace {

// Fewer are evaluated one by one in the time that it takes to set loops up.
constexpr size_t kFewestRowsForLoops = unless_eager(8, 1);

bool is_worth_loops(const Batch& batch) {
  return batch.rows.size() >= kFewestRowsForLoops && Shortcuts::column_loops.load(std::memory_order_relaxed);
}

// Null when the work succeeds.
template <class Work>
std::exception_ptr failure_of(Work work) {
  try {
    work();
  } catch (const SqlError&) {
    return std::current_exception();
  }
  return nullptr;
}

// Calls `step(place, row)` for the rows of a batch up to the first that fails, and gives its failure.
template <class Step>
std::exception_ptr step_through(const Batch& batch, ColumnsRead read, const CancelFlag* cancel, Step step) {
  BatchRow row(batch, read);
  return failure_of([&] {
    for (const uint16_t place : batch.rows) {
      poll_cancel(cancel);
      step(place, row.at(place));
    }
  });
}

bool hand_on(Batch& batch, const BatchSink& sink, const std::exception_ptr& failure) {
  if (!batch.rows.empty() && !sink(batch)) return false;
  if (failure) std::rethrow_exception(failure);
  return true;
}

}  // namespace

struct BatchFilter::Loops {
  std::unique_ptr<BatchExpr> condition;
  std::vector<uint16_t> places = {};  // a copy, since the batch must stay as it is when they fail
};

BatchFilter::BatchFilter(const Expr& condition, const RowEvaluator& evaluate)
    : condition_(condition), evaluate_(evaluate), read_(condition, evaluate.context) {}
BatchFilter::BatchFilter(BatchFilter&&) noexcept = default;
BatchFilter::~BatchFilter() = default;

bool BatchFilter::pass(Batch& batch, const BatchSink& sink) {
  poll_cancel(evaluate_.cancel());
  if (is_worth_loops(batch) && !read_.has_slot() && try_loops(batch)) return hand_on(batch, sink, nullptr);

  size_t kept = 0;
  const auto failure = step_through(batch, read_, evaluate_.cancel(), [&](uint16_t place, auto row) {
    if (is_true(evaluate_(condition_, row))) batch.rows[kept++] = place;
  });
  batch.rows.resize(kept);
  return hand_on(batch, sink, failure);
}

bool BatchFilter::try_loops(Batch& batch) {
  return !failure_of([&] {
    if (loops_ == nullptr) loops_.reset(new Loops{make_batch_expr(condition_, evaluate_)});
    std::vector<uint16_t>& places = loops_->places = batch.rows;
    places.resize(loops_->condition->keep_true(batch, places));
    batch.rows.assign(places.begin(), places.end());
  });
}

struct BatchProjection::Computed {
  size_t position;
  ColumnsRead read;
  bool is_done = false;                   // for this batch, by its loops
  std::unique_ptr<BatchExpr> loops = {};  // from the first batch on that is worth them
  OperandBuffer repeated = {};            // where they give one value for all rows
  ColumnBuffer values = {};               // where it is evaluated row by row
};

BatchProjection::BatchProjection(std::span<const Expr> exprs, const RowEvaluator& evaluate)
    : exprs_(exprs), evaluate_(evaluate) {
  computed_.reserve(std::ranges::count_if(exprs, [](const Expr& expr) { return !plain_column(expr); }));
  for (size_t i = 0; i < exprs.size(); ++i)
    if (!plain_column(exprs[i])) computed_.push_back({i, ColumnsRead(exprs[i], evaluate.context)});
}
BatchProjection::BatchProjection(BatchProjection&&) noexcept = default;
BatchProjection::~BatchProjection() = default;

bool BatchProjection::pass(const Batch& batch, const BatchSink& sink) {
  poll_cancel(evaluate_.cancel());
  made_.size = batch.size;
  made_.rows = batch.rows;
  made_.columns.resize(exprs_.size());
  for (size_t i = 0; i < exprs_.size(); ++i) {
    if (const auto column = plain_column(exprs_[i])) {
      VORLANE_CHECK(*column < batch.columns.size(), "a batch lacks a column that is read");
      made_.columns[i] = batch.columns[*column];
    }
  }
  if (!is_worth_loops(batch) || !try_loops(batch))
    for (Computed& computed : computed_) computed.is_done = false;
  const bool is_whole = std::ranges::all_of(computed_, &Computed::is_done);
  return hand_on(made_, sink, is_whole ? nullptr : evaluate_rows(batch));
}

bool BatchProjection::try_loops(const Batch& batch) {
  const Places places{batch, batch.rows};
  return !failure_of([&] {
    for (Computed& computed : computed_) {
      if (computed.read.has_slot()) continue;
      if (computed.loops == nullptr) computed.loops = make_batch_expr(exprs_[computed.position], evaluate_);
      const OperandPiece all{computed.loops->evaluate(places), places.list};
      made_.columns[computed.position] =
          all.operand.is_scalar() ? computed.repeated.join({&all, 1}, places).column : all.operand.column;
      computed.is_done = true;
    }
  });
}

// For the expressions that are not done. The others fail for no row, so the first failure of these is the
// first of all.
std::exception_ptr BatchProjection::evaluate_rows(const Batch& batch) {
  ColumnsRead read;
  for (Computed& computed : computed_) {
    computed.values.clear();
    if (!computed.is_done) read.add(computed.read);
  }
  size_t evaluated = 0;
  const auto failure = step_through(batch, read, evaluate_.cancel(), [&](uint16_t place, auto row) {
    for (Computed& computed : computed_) {
      if (computed.is_done) continue;
      computed.values.append_nulls(place - computed.values.size());
      computed.values.push_back(evaluate_(exprs_[computed.position], row));
    }
    ++evaluated;
  });
  made_.rows.resize(evaluated);
  for (Computed& computed : computed_) {
    if (computed.is_done) continue;
    computed.values.append_nulls(batch.size - computed.values.size());
    made_.columns[computed.position] = computed.values.view();
  }
  return failure;
}

}  // namespace vorlane
