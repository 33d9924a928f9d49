#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "sql/executor/query_context.h"
#include "sql/planner/join_plan.h"
#include "sql/schema/table_schema.h"
#include "sql/tree/query.h"

namespace vorlane {

// The rows for which a WHERE is tested: those of one table that meet its parts without subqueries.
struct AskingRows {
  const TableSchema& table;
  const Expr& where;
  std::optional<uint64_t> wanted;  // the block may end when it has so many; nothing: it comes to all
};

// An IN that few rows ask, over a table that has many. Making a set of these would take longer than to look
// up the few values, where keys lead to them:
//
//   before  id NOT IN (SELECT account FROM line)
//   after   CASE WHEN EXISTS (SELECT 1 FROM line WHERE account = <id>) THEN FALSE
//                WHEN EXISTS (SELECT 1 FROM line WHERE account IS NULL) THEN NULL ELSE TRUE END
//
// The search refers to the node and to the tables.
struct MemberSearch {
  const Expr& operand;
  uint32_t position;  // of the operand in the asking rows
  bool may_ask_for_null;
  const SelectStmt& subquery;
  bool may_have_null;  // and so not tell whether it has a value
  bool negated;
  uint64_t most_rows = UINT64_MAX;  // for which it saves work, if more may ask

  // Whether the subquery has a row at all, one with NULL, and one with the value of that parameter.
  Expr has_row() const { return has_row_with(std::nullopt); }
  Expr has_null() const;
  Expr has(Expr value) const;

 private:
  const Expr& column() const noexcept { return subquery.columns.front().expr; }
  Expr has_row_with(std::optional<Expr> condition) const;
};

// The search for an IN. Nothing unless this is one, the set would take longer, and no row that is left out
// can fail.
std::optional<MemberSearch> find_member_search(const QueryContext& queries, const Expr& expr,
                                               const AskingRows& asking);

// An IN of a WHERE and what looks for its members in its place. A block with LIMIT wants few rows, but may
// come to many before it has them. Then a set for all is less work.
struct SearchedIn {
  Expr written;
  Expr search;
  uint64_t most_rows;  // for which it saves work; UINT64_MAX: no more will ask
};

// The same for a part of the WHERE of a join: an EXISTS in its place, which is true for the same rows. It
// runs once for each value, and so for no more rows than the source of that has: `all` of them, and those
// that are `wanted`, by source.
std::optional<SearchedIn> find_member_search(const QueryContext& queries, const Expr& expr,
                                             const JoinPlan& join, std::span<const uint64_t> all,
                                             std::span<const uint64_t> wanted);

// For how many rows all of them save work.
uint64_t count_cheap_rows(const std::vector<SearchedIn>& searched);

// Whether searches may stay in the WHERE: it fails for the same rows as with sets in their place. Those stay
// in `searched` in whose place sets may still be wanted.
bool may_search(const QueryContext& queries, std::vector<SearchedIn>& searched, const AskingRows& asking);

// Makes the sets, and puts them back in the place of the searches.
void replace_by_sets(const QueryContext& queries, std::vector<SearchedIn> searched, Expr& where);

}  // namespace vorlane
