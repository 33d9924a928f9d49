#pragma once

#include <cstdint>
#include <memory>
#include <span>

#include "sql/eval/row_evaluator.h"
#include "sql/value/collation.h"
#include "sql/value/column_buffer.h"

namespace vorlane {

// The first of the smallest or of the largest values that it is given, NULLs aside.
class ExtremeAccumulator {
 public:
  enum Side : uint8_t { Smallest, Largest };

  ExtremeAccumulator(Side side, Collation collation) : side_(side), collation_(collation) {}

  void add(const Value& value);
  const Value& result() const noexcept { return best_; }

 private:
  Side side_;
  Collation collation_;
  Value best_;
};

// The running results of one aggregate function, for each group of a query. The rows of a group are added in
// their order, as columns of the function's arguments.
class Accumulators {
 public:
  virtual ~Accumulators() = default;

  // Groups are numbered from 0. Their count only grows, or falls to 0.
  virtual void resize(size_t groups) = 0;

  // All rows of a batch in one loop that cannot fail; `group_at` has the group of each place. False, and none
  // has been added, where the arguments do not come in a form that has such a loop.
  virtual bool add_all(const Batch&, const uint32_t* /*group_at*/) { return false; }
  // Fails with `TypeMismatch`, or when a sum of intervals leaves their range.
  virtual void add(std::span<const Column> arguments, size_t row, uint32_t group) = 0;

  // Fails with `IntegerOverflow`, or for what cannot become JSON.
  virtual Value result(uint32_t group) const = 0;
  // Those of many groups, in one loop that cannot fail. False where they must be asked for one by one.
  virtual bool gather_results(std::span<const uint32_t> /*groups*/, ColumnBuffer&) const { return false; }
};

// For COUNT(*).
std::unique_ptr<Accumulators> make_counters();
// For a call that is bound to the evaluator's scope. Fails with `Unsupported` when its arguments do not suit.
std::unique_ptr<Accumulators> make_accumulators(const FunctionCall& call, const RowEvaluator& evaluate);

}  // namespace vorlane
