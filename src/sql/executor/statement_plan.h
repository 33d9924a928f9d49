#pragma once

#include <variant>

#include "sql/executor/select/select_plan.h"
#include "sql/executor/write/delete.h"
#include "sql/executor/write/insert.h"
#include "sql/executor/write/update.h"
#include "sql/planner/table_select.h"

namespace vorlane {

struct Statement;

// What can be worked out of a statement before it has its parameters. Any other block than the one over one
// table leaves its plan here when it first runs. Which plan holds which:
//
//   StatementPlan        of one statement; a Program keeps it from run to run
//     TableSelect          a query that is one block over one table
//       TableRead            how its rows are found: each run makes an AccessPath of that
//       BlockPlan            what follows WHERE
//         GroupPlan            GROUP BY, aggregates and HAVING
//     InsertPlan, UpdatePlan, DeletePlan
//     SelectPlans          the other blocks in the text
//       TableSelect          as above, also for blocks with subqueries
//       JoinSelect           a JoinPlan, which has a TableRead for each table, and a BlockPlan
//
// Any number of threads may run it. The statement and the objects of the catalog outlive it.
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
  void plan_change(const Statement& statement, const Catalog& catalog);

  std::variant<std::monostate, TableSelect, InsertPlan, UpdatePlan, DeletePlan> plan_;
  mutable SelectPlans blocks_;
};

}  // namespace vorlane
