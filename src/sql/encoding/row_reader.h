#pragma once

#include <memory>
#include <optional>
#include <string_view>
#include <vector>

#include "sql/encoding/decode_plan.h"
#include "sql/eval/bind_names.h"

namespace vorlane {

// What is decoded for a condition, and what is left for the rows that meet it. The table outlives it.
struct SplitDecodePlan {
  SplitDecodePlan(const TableSchema& table, const Expr& condition, const DecodePlan& wanted);

  DecodePlan tested;
  DecodePlan rest;
  std::vector<ColumnPosition> tested_and_wanted, only_tested;
};

// Reads the rows of a table that meet a condition, and decodes of the others only the columns that it reads.
// Made once, before a loop over rows; any number of threads may read it. The plans outlive it.
class RowReader {
 public:
  explicit RowReader(const DecodePlan& wanted) noexcept : rest_(&wanted) {}
  // The condition is bound to the table, and has no subqueries.
  RowReader(const SplitDecodePlan& plans, Expr condition) noexcept
      : rest_(&plans.rest), split_(&plans), condition_(std::move(condition)) {}
  // The same with plans of its own.
  RowReader(std::shared_ptr<const SplitDecodePlan> plans, Expr condition) noexcept
      : RowReader(*plans, std::move(condition)) {
    own_plans_ = std::move(plans);
  }

  // False: the row does not meet the condition. Else `values`, a row as wide as the table, has the columns
  // that were asked for; what else it holds is left over.
  bool read(std::string_view key, std::string_view row, Row& values, const StatementContext& context) const {
    if (!passes(key, row, values, context)) return false;
    decode(key, row, values, context);
    return true;
  }

  // The same in two steps, over the same `values`.
  bool passes(std::string_view key, std::string_view row, Row& values,
              const StatementContext& context) const {
    return !condition_ || meets_condition(key, row, values, context);
  }
  void decode(std::string_view key, std::string_view row, Row& values,
              const StatementContext& context) const {
    values.resize(rest_->table().columns.size());
    rest_->decode_row(key, row, values, context);
  }

  // Whether the first step looks at more than the key, and at how much of a long row.
  bool tests_row() const noexcept { return split_ != nullptr && split_->tested.reads_row(); }
  IsEnough is_enough_to_test() const { return split_->tested.is_enough(); }

  // The same for both steps.
  IsEnough is_enough() const {
    return [this](std::string_view beginning) {
      return rest_->stored().is_enough(beginning) &&
             (split_ == nullptr || split_->tested.stored().is_enough(beginning));
    };
  }

 private:
  bool meets_condition(std::string_view key, std::string_view row, Row& values,
                       const StatementContext& context) const;

  const DecodePlan* rest_;
  const SplitDecodePlan* split_ = nullptr;
  std::optional<Expr> condition_;
  std::shared_ptr<const SplitDecodePlan> own_plans_;
};

}  // namespace vorlane
