#pragma once

#include <algorithm>
#include <vector>

#include "sql/eval/eval.h"
#include "sql/planner/join_plan.h"

namespace vorlane {

// The WHERE behind a join, where that is an equality with a subquery. The join may leave out what it refuses:
//
//   FROM member m, vote v WHERE v.id = (SELECT MAX(id) FROM vote WHERE member = m.id)
//
// So the subquery runs for each member, whose vote is looked up, and not for each pair. If it fails, all
// pairs are joined, and the block meets the failure when it comes to that.
struct LaterEquality {
  Expr expr;                            // over the sources of the plan, with the subquery as a slot
  std::vector<uint32_t> slot_columns;   // what that reads, ascending
  const std::vector<uint32_t>* output;  // of the plan: the rows for which the block has its slots
  std::vector<uint32_t> columns = {};   // what all of it reads
  JoinPlan::EitherLink links = {};      // at most one
  InputSlotSource* slots = nullptr;
};

// The slots for rows of the join that begin with this column.
class EarlySlots final : public InputSlotSource {
 public:
  EarlySlots(const LaterEquality& later, uint32_t first_column)
      : later_(later), first_column_(first_column), row_(later.output->size()) {}

  Value input_slot(uint32_t slot, const EvalContext& context) override {
    for (const uint32_t column : later_.slot_columns)
      row_[std::ranges::lower_bound(*later_.output, column) - later_.output->begin()] =
          context.row[column - first_column_];
    EvalContext behind_joins = context;
    behind_joins.row = row_;
    return later_.slots->input_slot(slot, behind_joins);
  }

 private:
  const LaterEquality& later_;
  const uint32_t first_column_;
  Row row_;
};

}  // namespace vorlane
