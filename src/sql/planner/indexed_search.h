#pragma once

#include <optional>
#include <span>

#include "sql/fts/tsquery.h"
#include "sql/planner/access_path.h"
#include "sql/planner/known_column.h"
#include "sql/schema/table_schema.h"
#include "sql/tree/expr.h"
#include "sql/value/statement_context.h"

namespace vorlane {

// What inverted indexes have to do with conditions. They answer `column @> document`, `column @@ query` and
// `to_tsvector(config, column) @@ query`, whose operators these are.
bool is_search(const Expr& condition) noexcept;

// Whether all rows to which such an index leads satisfy the search. Those of a GIN index only may.
bool answers_searches(const IndexDef& index) noexcept;

// Whether the query asks for words of which it has the beginning. Their postings must be sorted.
bool has_beginning(const TsQuery& query);

// The path of a search through an index of the table. Nothing when none answers it.
std::optional<AccessPath> plan_search(const Expr& condition, const TableSchema& table,
                                      const StatementContext& context);

// Whether a search fails for no row, since an index answers it: what that cannot search was refused when it
// was stored. Names and constants must have become positions and literals.
bool is_safe_search(const BinaryExpr& search, std::span<const KnownColumn> columns);

// The query of `ts_rank(document, query)`, where the postings on the path of a search give its score.
std::optional<TsQuery> find_ranked_query(const Expr& rank, const TableSchema& table, const AccessPath& path,
                                         const StatementContext& context);

}  // namespace vorlane
