#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "sql/eval/bind_names.h"
#include "sql/planner/source_column.h"
#include "sql/tree/query.h"

namespace vorlane {

// How the rows of a SELECT block become groups, and these rows again, which the rest of the block reads as
// any others. Such a row has three parts:
//
//   the first row of the group | the results of `calls` | the values of `items`
//
// All expressions are bound. Keys and calls read the rows of the source, the others those of the groups.
struct GroupPlan {
  size_t source_width = 0;
  std::vector<Expr> keys;  // none: there is one group, even without rows
  std::vector<Collation> collations;
  std::vector<uint32_t> read_columns;  // of the first row; the others are NULL

  std::vector<Expr> calls;
  size_t calls_for_all = 0;  // those behind so many count only for the groups that HAVING lets pass
  std::vector<Expr> items;   // the same, unless HAVING reads them

  std::optional<Expr> having;
  // Where HAVING names what only the select list knows, it reads the items in this scope, and nothing else.
  std::optional<ColumnScope> having_scope;
  bool has_wildcard = false;  // in the select list, which is refused as soon as there is a group

  size_t width() const noexcept { return source_width + calls.size() + items.size(); }
};

// What an item of GROUP BY stands for: itself, or an item of the select list that it names by alias or by
// position. Fails when there is none at that position.
const Expr& resolve_group_key(const Expr& item, std::span<const SelectColumn> columns,
                              const ColumnScope& scope);

// The source of a block as its expressions see it.
struct GroupSource {
  const ColumnScope& scope;
  SuppliedRows supplied;
  size_t width;

  Expr bind(Expr expr) const {
    bind_names(expr, scope, supplied);
    return expr;
  }
};

// A block without window functions: its groups, and what is left to read from their rows.
struct GroupedBlock {
  GroupPlan groups;
  std::vector<Expr> items;     // a column for each item of the select list
  std::vector<Expr> order_by;  // for each item of ORDER BY; NULL where it names a column of the output
};
GroupedBlock plan_grouped_block(const SelectStmt& select, const std::vector<SourceColumn>& output,
                                const GroupSource& source);

// Window functions run over the groups. `rest` is what is left of the block for them, and its aggregate calls
// become columns of the groups' rows. Nothing when the block has no groups.
//
//   before  SELECT a, rank() OVER (ORDER BY sum(b)) FROM t GROUP BY a HAVING count(*) > 1
//   after   SELECT a, rank() OVER (ORDER BY s)
//           FROM (SELECT t.*, count(*) AS c, sum(b) AS s FROM t GROUP BY a HAVING c > 1)
std::optional<GroupPlan> plan_groups_before_windows(const SelectStmt& select, SelectStmt& rest,
                                                    const GroupSource& source);

}  // namespace vorlane
