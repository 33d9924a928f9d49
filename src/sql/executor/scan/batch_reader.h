#pragma once

#include <exception>
#include <memory>
#include <optional>

#include "sql/encoding/row_excerpt.h"
#include "sql/eval/eval_batch.h"
#include "sql/planner/table_read.h"

namespace vorlane {

// What a thread needs for the rows of one run of a TableRead, on however many paths: the plans that decode
// them, and the filter for the WHERE. All that it is given outlives it.
class BatchReader {
 public:
  // What the paths have answered of the WHERE is not tested.
  BatchReader(const TableRead& read, const Answered& answered, const StatementContext& context);
  // For another thread, which need not work out the constants of the WHERE again.
  BatchReader(const BatchReader& other);

  const TableRead& read() const noexcept { return read_; }
  const StatementContext& context() const noexcept { return context_; }

  // What is decoded for the test; null without one.
  const SplitDecodePlan* split() const noexcept { return split_; }
  // What is decoded for the rows that pass.
  const DecodePlan& rest() const noexcept { return split_ != nullptr ? split_->rest : read_.decoded(); }

  // What is decoded for the parts of the WHERE that need no more of a long row than such an excerpt. Null
  // where these are none or all, or where few rows have come.
  const DecodePlan* plan_short_test(const RowExcerpt& excerpt);
  // Leaves out the rows that do not pass these.
  void keep_passing_short_test(Batch& batch);

  // Leaves out the rows that do not pass, and all from the first that fails. Returns that failure.
  std::exception_ptr keep_passing(Batch& batch);

  // Whether the test may tell the same row something else another time.
  bool has_volatile_condition();

 private:
  const Expr& own_condition();
  void prepare_filter(size_t rows);

  const TableRead& read_;
  const StatementContext& context_;
  const Answered& answered_;
  const SplitDecodePlan* split_;
  std::optional<SplitDecodePlan> own_split_;  // where only a part is answered: without that

  size_t rows_tested_ = 0;
  std::optional<Expr> own_condition_;
  std::optional<RowEvaluator> evaluate_;
  std::optional<BatchFilter> filter_;
  bool filters_with_own_ = false;

  struct ShortTest {
    Expr condition;
    DecodePlan columns;
    std::optional<BatchFilter> filter;
  };
  std::unique_ptr<ShortTest> short_test_;
  bool knows_excerpts_ = false;
};

}  // namespace vorlane
