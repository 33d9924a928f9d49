#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "sql/executor/subquery/subquery_slots.h"
#include "sql/tree/query.h"

namespace vorlane {

// Whether an expression of the block holds a subquery. The tables of FROM are not looked into.
bool contains_subquery(const SelectStmt& select);

// Whether the block has neither joins nor such a subquery.
bool is_simple_block(const SelectStmt& select);

// Whether nothing behind the select list drops the first row of a block, or can fail.
bool keeps_first_row(const SelectStmt& block);

// Whether its select list only names columns, and so fails for no row.
bool computes_nothing(const SelectStmt& block);

// Whether a simple block has a row as soon as its WHERE lets one of its source pass.
bool only_filters(const SelectStmt& block);

// The table that the block reads. Null: it reads more, or something else.
TablePtr find_only_table(const QueryContext& queries, const SelectStmt& block);

// A block with constants and slots in the place of these subqueries. Its columns keep their names.
struct PreparedSelect {
  // The scope is that of the rows that FROM makes, and outlives this. `table` has these rows, if one table
  // does.
  PreparedSelect(const QueryContext& queries, SelectStmt block, const ColumnScope& scope,
                 const TableSchema* table = nullptr);

  // The same slots for what `narrow_block` has made of `select`.
  std::shared_ptr<const PreparedSelect> with_block(SelectStmt narrower) const;
  // With sets for `searched`, which serve any number of rows.
  std::shared_ptr<const PreparedSelect> with_sets(const QueryContext& queries) const;
  // The block with its plain condition.
  SelectStmt with_whole_where() const;

  // The slots that an expression reads; some may come twice.
  SlotQueries slots_of(const Expr& expr) const;

  SelectStmt select;
  SlotQueries slots;
  std::vector<SearchedIn> searched;  // in WHERE, to which more rows may come than is good for them
  // Where there are slots, what WHERE says without them: see take_plain_conditions.
  std::optional<Expr> plain_condition;
  Lasts lasts;

 private:
  void take_plain_condition();

  const ColumnScope& scope_;
  const std::vector<KnownColumn> known_;  // of a table
  const SuppliedRows supplied_;
};

}  // namespace vorlane
