#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <vector>

#include "sql/executor/select/block.h"
#include "sql/schema/table_schema.h"
#include "sql/value/column_rows.h"

namespace vorlane {

// Many runs of a subquery that aggregates a few rows of a table, as one. Each row that a run reads gets the
// values of the row around it and the number of the run as further columns, and each run becomes a group:
//
//   before  SELECT max(id) FROM t WHERE cid = $1 AND id < $2
//   after   SELECT max(id), run FROM rows WHERE cid = outer1 AND id < outer2 GROUP BY run
//
// The table and the context outlive it.
class GroupedRuns {
 public:
  // Whether a block without joins and subqueries makes one value of all its rows.
  static bool suits(const SelectStmt& block);

  GroupedRuns(const TableSchema& table, const SelectStmt& block, const StatementContext& context);

  // Forgets all runs.
  void clear() noexcept;

  // One more, with the parameters that the context has now. Gives its number, from 0 on.
  uint32_t add_run();
  // Says that a run reads this row of the source, after those that it has got.
  void add_row(uint32_t run, uint32_t row) {
    its_runs_.push_back(run);
    source_rows_.push_back(row);
  }

  // Gives the value of each run in which some row satisfies the WHERE, unless any run fails.
  using Take = std::function<void(size_t run, Value value)>;
  void run(const ColumnRows& source, const Take& take);

 private:
  SelectStmt group_by_run(SelectStmt block);
  void replace_outer_values(Expr& expr);
  void hand_rows_to(const ColumnRows& source, const BatchSink& sink) const;

  const StatementContext& context_;
  const uint32_t run_column_;               // the first behind those of the table
  std::vector<uint32_t> outer_parameters_;  // the numbers of those in the columns behind it
  const SelectStmt select_;
  SelectBlock block_;

  ColumnRows runs_;  // these further columns, with a row for each run
  Row next_run_;     // scratch
  // For each row that is read.
  std::vector<uint32_t> source_rows_, its_runs_;
};

}  // namespace vorlane
