#pragma once

#include <optional>
#include <span>
#include <vector>

#include "sql/eval/bind_names.h"
#include "sql/planner/known_column.h"
#include "sql/planner/source_column.h"
#include "sql/tree/query.h"
#include "sql/value/statement_context.h"

namespace vorlane {

// What a reader wants of a query, so that this does not make a million rows of which three are used. The
// reader knows the columns by position. It still tests, sorts and cuts the rows itself, so the query may take
// over as much of that as it can, or nothing:
//
//   SELECT * FROM (SELECT o.id, c.name FROM o JOIN c ON c.id = o.cid) q WHERE id > 5 ORDER BY id LIMIT 3
//
//   column 0 > 5, by column 0, 3 rows          what the outer block wants;
//   WHERE o.id > 5 ORDER BY o.id LIMIT 3       what that makes of the inner one
struct WantedOutput {
  // The reader drops every row for which one of these is not true. Searches among them may fail: who takes
  // conditions over takes their safe parts.
  std::vector<Expr> conditions = {};
  std::vector<OrderByItem> order_by = {};  // where there is a limit: the rest is wanted in this order,
  std::optional<uint64_t> limit = {};      // and only so many of it
  // Who does not find enough among these asks for more. So they may be the first rows that meet only some of
  // the conditions.
  bool asks_for_more = false;
  // Say yes only if keys or indexes lead to the wanted rows, past no more entries than these. Who runs a
  // query again and again for other values asks this first: if each run read a whole table, it would be less
  // work to make all rows once and to keep them. After a no he asks again without this, or drops the query,
  // of which a part may have become narrower.
  std::optional<uint64_t> most_entries = {};

  bool is_all() const noexcept { return conditions.empty() && !limit; }
};

// The safe parts of conditions on the rows of these columns.
std::vector<Expr> find_safe_parts(const std::vector<Expr>& conditions, std::span<const KnownColumn> columns);

// What a block wants of the rows that FROM makes, which the scope names.
WantedOutput find_wanted_output(const SelectStmt& block, const ColumnScope& scope,
                                const StatementContext& context, std::span<const KnownColumn> known = {});

// What a block knows of its columns, if it knows those of its source.
std::vector<KnownColumn> find_known_output(const SelectStmt& block, const ColumnScope& scope,
                                           const std::vector<KnownColumn>& known, SuppliedRows supplied);

// The order of a block, as a WantedOutput has it. Nothing when it sorts by more than columns.
std::optional<std::vector<OrderByItem>> find_wanted_order(const SelectStmt& block, const ColumnScope& scope,
                                                          SuppliedRows supplied);

// A condition with positions in the place of names. Nothing when a name means no column of the scope, or the
// value that it has is good for the present reader only.
std::optional<Expr> with_positions(Expr condition, const ColumnScope& scope, const StatementContext& context);

// A block that makes no more rows than its reader wants, as far as they can be told before they are made.
// Nothing: it makes the same. `known` is the source where the block is to run like that. Null: it only tells
// what it wants of its source in turn.
std::optional<SelectStmt> narrow_block(const SelectStmt& block, const WantedOutput& wanted,
                                       const std::vector<SourceColumn>& source, const ColumnScope& scope,
                                       const std::vector<KnownColumn>* known,
                                       const StatementContext& context);

}  // namespace vorlane
