#pragma once

#include <variant>

#include "sql/executor/select/select_plan.h"
#include "sql/executor/write/delete.h"
#include "sql/executor/write/insert_plan.h"
#include "sql/executor/write/update.h"
#include "sql/planner/table_select.h"

namespace vorlane {

struct Statement;

// What can be worked out of a statement before it has its parameters: of a query that is one block over one
// table, and of a change of a table. Any other block leaves its plan here when it first runs. Any number
// of threads may run it. The statement and the objects of the catalog outlive it.
class StatementPlan {
 public:
  // Empty for any other statement, and for one that is wrong: it says so when it runs.
  StatementPlan(const Statement& statement, const Catalog& catalog);

  bool empty() const noexcept { return std::holds_alternative<std::monostate>(plan_); }

  // Null unless it is the plan of a query.
  const TableSelect* select() const noexcept { return std::get_if<TableSelect>(&plan_); }

  SelectPlans& blocks() const noexcept { return blocks_; }

  // Not for an empty one.
  Outcome run(const QueryContext& queries) const;

 private:
  void plan_query(const SelectQuery& query, const Catalog& catalog);
  void plan_change(const Catalog& catalog);

  const Statement& statement_;
  std::variant<std::monostate, TableSelect, InsertPlan, UpdatePlan, DeletePlan> plan_;
  mutable SelectPlans blocks_;
};

}  // namespace vorlane
