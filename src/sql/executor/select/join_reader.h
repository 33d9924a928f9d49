#pragma once

#include <optional>
#include <vector>

#include "sql/executor/packed_rows.h"
#include "sql/executor/query_context.h"
#include "sql/planner/join_plan.h"

namespace vorlane {

// An item of FROM: a table that is still to be read, or rows that were made.
struct JoinSource {
  TablePtr table;             // null: `made_rows` are there
  std::optional<Expr> where;  // of the view that stands for the table
  ColumnRows made_rows;
  std::vector<SourceColumn> columns;
  uint32_t first_column = 0;  // its position in a row of all sources
  PackedRows rows = {};       // what the join gets
};

// About how many rows of the source meet conditions of a JoinPlan.
uint64_t expect_source_rows(const QueryContext& queries, const JoinSource& source,
                            const std::vector<Expr>& conditions);

// Gives each source the `rows` that the plan wants of it, in the order in which they lie in the table, and
// with the columns that the plan reads. What is small is read first: where a large table is joined with it on
// a key, only the rows with these keys are looked up.
void read_join_sources(const QueryContext& queries, const JoinPlan& plan, std::vector<JoinSource>& sources);

}  // namespace vorlane
