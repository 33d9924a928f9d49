#pragma once

#include <functional>
#include <optional>
#include <span>
#include <vector>

#include "sql/planner/source_column.h"
#include "sql/tree/query.h"
#include "sql/value/statement_context.h"

namespace vorlane {

// How the items of FROM are read and joined, so that no more is read and joined than the block needs. A
// column is known by its position in a row of all sources as FROM has them. Where the plan joins them in
// another order, and that could be seen, the position behind the last column and source k's number is the
// number of the row of source k: by these the joined rows return to the order of the text.
struct JoinPlan {
  struct Source {
    std::vector<Expr> conditions;   // its rows must meet all of them; they never fail
    std::vector<uint32_t> columns;  // what is read of it later, ascending
  };
  // One more source joins the rows of those before it.
  struct Step {
    uint32_t source = 0;
    JoinType type = JoinType::Inner;
    std::optional<Expr> condition;
    std::vector<uint32_t> columns;  // what is read later of the rows that it makes, ascending
  };

  // A row of `column`'s source is of no use unless the value there equals that of `key` for some row of
  // another source.
  struct Link {
    uint32_t column;
    uint32_t key_source;
    Expr key;
  };

  std::vector<Source> sources;
  std::vector<Step> steps;  // the first one only names the source to begin with
  bool has_row_numbers = false;
  std::vector<Link> links;

  // For the rest of the block: what is left of WHERE, and the names of the columns that the last step keeps.
  std::optional<Expr> where;
  ColumnScope scope;
};

// About how many rows of a source meet these conditions.
using ExpectRows = std::function<uint64_t(uint32_t source, const std::vector<Expr>& conditions)>;

// `sources` has the columns of each item of FROM, with its qualifier in front. A condition that may fail is
// evaluated for no row that would not meet it if each join were made as it is written. Nothing: an ON has a
// subquery, or a name that it does not know.
std::optional<JoinPlan> plan_join(const SelectStmt& select,
                                  std::span<const std::vector<SourceColumn>> sources,
                                  const ExpectRows& expect_rows, const StatementContext& context);

// For joins that are made as they are written: the parts of WHERE that can be tested when so many of them are
// done, over rows with these names. They never fail, and WHERE still has them. Nothing: there are none.
std::optional<Expr> find_early_conditions(const SelectStmt& select, size_t joins_done,
                                          const ColumnScope& scope, const StatementContext& context);

}  // namespace vorlane
