#pragma once

#include <memory>
#include <mutex>
#include <vector>

#include "sql/executor/query_context.h"
#include "sql/planner/block_plan.h"
#include "sql/planner/join_plan.h"

namespace vorlane {

class KeyedReads;
struct PreparedSelect;
struct Statement;
struct TableSelect;

// The plan of a block with joins and without subqueries.
struct JoinSelect {
  JoinSelect(const SelectStmt& select, std::shared_ptr<const JoinPlan> join, SuppliedRows supplied);

  const std::shared_ptr<const JoinPlan> join;
  const std::shared_ptr<KeyedReads> reads;
  const SelectStmt rest;
  const BlockPlan block;  // of that
};

// The block with what the join leaves of its WHERE, and without an ORDER BY that sorts nothing.
SelectStmt behind_join(const SelectStmt& select, const JoinPlan& join);

// What a run of a block leaves to later ones. None holds a parameter or a row, and none ever changes.
struct SelectPlan {
  std::shared_ptr<const TableSelect> table = nullptr;
  std::shared_ptr<const PreparedSelect> prepared = nullptr;  // what `table` plans, where that has slots
  std::shared_ptr<const JoinSelect> join = nullptr;
};

// The plans of the blocks of one statement, under one set of definitions: of those in set operations, WITH
// entries and derived tables, too. Statement and definitions outlive it. Any thread may call it.
class SelectPlans {
 public:
  explicit SelectPlans(const Statement& statement);

  // A block is known by its address: a copy, which may have been rewritten, has no plan and gets none.
  SelectPlan find(const SelectStmt& block) const;
  void keep(const SelectStmt& block, SelectPlan plan);

 private:
  struct Entry {
    const SelectStmt* block;
    SelectPlan plan = {};
  };

  template <class Node>
  void add_blocks(const Node& node);

  mutable std::mutex mutex_;  // held to copy a plan's pointers
  std::vector<Entry> entries_;
};

// The same where the query may have none.
SelectPlan find_plan(const QueryContext& queries, const SelectStmt& block);
void keep_plan(const QueryContext& queries, const SelectStmt& block, SelectPlan plan);

}  // namespace vorlane
