#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "sql/executor/aggregate/running_call.h"
#include "sql/planner/group_plan.h"

namespace vorlane {

// The groups of rows that come some at a time and are not kept: for each its key, what is read of its first
// row, and the running results of the calls. It refers to the plan and to the evaluator.
class Groups {
 public:
  Groups(const GroupPlan& plan, const RowEvaluator& evaluate);

  // Fails as its first row does that fails in a key, or in a call that counts for all groups.
  void add(const Batch& batch);

  // Ends the adding. The numbers of the groups, ascending by their keys.
  std::span<const uint32_t> finish();

  // Of the first rows, by number; `index` counts the plan's `read_columns`.
  Column first_values(size_t index) const noexcept;
  const RunningCall& call(size_t index) const noexcept { return calls_[index]; }

  // For other rows. Keeps memory.
  void clear();

 private:
  // A column of the first rows. Where it is a key, the table of keys has it already.
  struct FirstValues {
    uint32_t column;
    std::optional<uint32_t> key;
    ColumnBuffer values = {};
  };

  void add_keyed(const Batch& batch, const Batch& keys);
  void open_groups(const Batch& batch, std::span<const uint16_t> first_rows);
  void add_to_calls(const Batch& batch, const uint32_t* group_at);

  const GroupPlan& plan_;
  const RowEvaluator& evaluate_;
  Projection keys_;
  KeyTable numbers_;
  std::vector<FirstValues> first_values_;
  std::vector<RunningCall> calls_;
  size_t size_ = 0;
  std::vector<uint32_t> group_at_;  // scratch: by place
  ColumnRows finished_keys_;
  LargeVector<uint32_t> order_;
};

}  // namespace vorlane
