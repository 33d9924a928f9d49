#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <utility>
#include <vector>

#include "sql/executor/query_context.h"
#include "sql/executor/subquery/outer_row.h"
#include "sql/planner/lasts.h"
#include "sql/tree/query.h"
#include "sql/value/value.h"

namespace vorlane {

// What a query reads of the rows around it: a parameter for each column. Those of the nearest row come behind
// the parameters of its context, among which are those of rows further out. The query may be moved while this
// is in use, but neither changed nor destroyed.
class OuterReferences {
 public:
  explicit OuterReferences(const StatementContext& around) : known_parameters_(around.parameters.size()) {}

  // Whether it reads nothing of the nearest row.
  bool empty() const noexcept { return positions_.empty(); }
  // How many values it reads of all rows.
  size_t size() const noexcept { return positions_.size() + inherited_.size(); }
  // What it reads of the nearest one.
  std::span<const uint32_t> positions() const noexcept { return positions_; }
  bool reads_further_out() const noexcept { return !inherited_.empty(); }
  // Whether it has a name that nobody knows.
  bool has_unknown_name() const noexcept { return has_unknown_name_; }

  // Gives the number of the column's parameter.
  uint32_t add_column(uint32_t position);
  void add_inherited(uint32_t number);
  void add_unknown_name() noexcept { has_unknown_name_ = true; }

  // All that the query reads of a row and of those around that.
  void read(std::span<const Value> row, const StatementContext& around, Row& values) const;
  // Makes of such values the parameters of a run; they began as those around, with room behind them.
  void assign(std::span<const Value> values, Row& parameters) const;

  // Some subqueries inside the query read nothing around themselves, so that one run is enough for all rows.
  // This runs them, if they have not, leaves their results in their place, and says how long these are good.
  void set_constants(std::vector<Expr*> constants) { constants_ = std::move(constants); }
  bool has_constants() const noexcept { return !constants_.empty(); }
  Lasts run_constants(const QueryContext& queries);

 private:
  size_t known_parameters_ = 0;
  std::vector<uint32_t> positions_;  // in the row
  std::vector<uint32_t> inherited_;  // among the parameters around
  bool has_unknown_name_ = false;
  std::vector<Expr*> constants_;
};

// Finds every name in a subquery, at any depth, that means a column of the row around it, and puts a
// parameter in its place. What the subquery's own sources have comes first. A name that nobody knows stays,
// and fails when it is evaluated.
OuterReferences bind_outer_references(const QueryContext& queries, const OuterRow& row, SelectStmt& subquery);

// The same for a LATERAL query.
OuterReferences bind_outer_references(const QueryContext& queries, const OuterRow& row, SelectQuery& query);

// A query's columns, of which only the names are known, without running it. Nothing: it calls a table
// function that does not tell.
std::optional<std::vector<SourceColumn>> find_column_names(const QueryContext& queries, SelectQuery query);

// Runs those subqueries of a block that read nothing around themselves, and leaves their results in their
// place, so that the plan for the block can use them. Those that CASE or COALESCE may not ask for stay. Says
// how long the results are good.
Lasts run_constant_subqueries(const QueryContext& queries, SelectStmt& block);

}  // namespace vorlane
