#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "sql/executor/query_context.h"
#include "sql/executor/subquery/outer_row.h"
#include "sql/tree/query.h"
#include "sql/value/value.h"

namespace vorlane {

// The places in a query that read the row around it. The query may be moved while this is in use, but neither
// changed nor destroyed.
class OuterReferences {
 public:
  bool empty() const noexcept { return places_.empty(); }

  size_t size() const noexcept { return places_.size(); }
  void add(Value& place, uint32_t position) { places_.push_back({&place, position}); }

  // Which of the values that `read` gives this node stands for, if any.
  std::optional<uint32_t> find(const Expr& node) const;

  // What the query reads of a row, in the order in which it does.
  void read(std::span<const Value> row, Row& values) const;

  // Makes the query one for this row.
  void assign(std::span<const Value> row) const;

  // Some subqueries inside the query read nothing around themselves, so that one run is enough for all rows.
  // This runs them, if they have not, and leaves their results in their place.
  void set_constants(std::vector<Expr*> constants) { constants_ = std::move(constants); }
  void run_constants(const QueryContext& queries);

 private:
  struct Place {
    Value* value;
    uint32_t position;  // in the row
  };
  std::vector<Place> places_;
  std::vector<Expr*> constants_;
};

// Finds every name in a subquery, at any depth, that means a column of the row around it, and puts a value in
// its place: NULL until `assign`. What the subquery's own sources have comes first. A name that nobody knows
// stays, and fails when it is evaluated.
OuterReferences bind_outer_references(const QueryContext& queries, const OuterRow& row, SelectStmt& subquery);

// The same for a LATERAL query.
OuterReferences bind_outer_references(const QueryContext& queries, const OuterRow& row, SelectQuery& query);

// The names of a query's columns, without running it. Nothing: it calls a table function that does not tell.
std::optional<std::vector<std::string>> find_column_names(const QueryContext& queries, SelectQuery query);

// Runs those subqueries of a block that read nothing around themselves, and leaves their results in their
// place, so that the plan for the block can use them. Those that CASE or COALESCE may not ask for stay.
void run_constant_subqueries(const QueryContext& queries, SelectStmt& block);

}  // namespace vorlane
