#pragma once

#include <span>
#include <vector>

#include "sql/planner/join_plan.h"
#include "sql/value/column_rows.h"

namespace vorlane {

// One more source joins the rows of those before it. On their way through the steps, rows are as wide as all
// sources, with NULL for what has not come yet or is read no more. Where their order is to be restored, the
// number of the row of each source that is there by then follows.
struct JoinStep {
  uint32_t source = 0;
  JoinType type = JoinType::Inner;
  bool drops_partners = false;  // of a LEFT JOIN, only the rows without one are wanted
  std::vector<const JoinCondition*> conditions = {};
  std::vector<uint32_t> columns = {};  // what is read later of the rows that it makes, ascending

  uint32_t first_column = 0, end_column = 0;  // where the source's columns stand
  uint32_t number_column = 0;                 // and the number of its row, if the rows are so wide
  uint32_t width = 0;
  bool restores_order = false;        // what it makes is sorted by these numbers
  const JoinCondition* id = nullptr;  // an equality with an id, which is looked up alone; may be null

  bool adds(uint32_t column) const noexcept { return column >= first_column && column < end_column; }
};

// What a run knows of a source before it joins that.
struct SourceRows {
  uint64_t count = 0;
  const ColumnRows* kept = nullptr;  // null: they are not there yet
  bool is_too_large = false;         // to be kept
};

// The steps of one run, which refer to the plan. The first one only names the source to begin with: mostly
// `first`, which is 0 where the plan's order is the written one. None: its rows have to be kept to tell.
std::vector<JoinStep> arrange_steps(const JoinPlan& plan, uint32_t first, std::span<const SourceRows> rows,
                                    const StatementContext& context);

// About how many rows all joins make. `first` is as above.
double expect_joined_rows(const JoinPlan& plan, uint32_t first, std::span<const SourceRows> rows,
                          const StatementContext& context);

// Whether the joins before the last one may make more rows than a source has, as all pupils and all courses
// of a school are. They do not where each row of some source comes once at most: each client, then each of
// his orders, and each line of these.
bool may_multiply(const JoinPlan& plan);

}  // namespace vorlane
