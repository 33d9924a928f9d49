#pragma once

#include <optional>
#include <string>
#include <vector>

#include "sql/fts/tsquery.h"
#include "sql/planner/access_path.h"
#include "sql/schema/table_schema.h"
#include "sql/tree/expr.h"
#include "sql/value/statement_context.h"

namespace vorlane {

// How an inverted index finds the rows for which a condition is true: they have all of these terms.
struct InvertedLookup {
  const IndexDef* index;
  std::vector<std::string> terms;  // at least one
  bool is_exact;                   // and no other row has them,
  Value positional_query = {};     // at positions that satisfy this TSQUERY, unless it is NULL
};

// For `column @> document`, `column @@ query` and `to_tsvector(config, column) @@ query`. Nothing when no
// index of the table answers it.
std::optional<InvertedLookup> find_inverted_lookup(const Expr& condition, const TableSchema& table,
                                                   const StatementContext& context);

// For a search that such terms do not answer, as one for `cat | dog`, for `ca:*`, or in one column OR
// another: every row for which the condition is true has a posting in one of these ranges. None when no index
// tells.
std::vector<PostingRange> find_postings(const Expr& condition, const TableSchema& table,
                                        const StatementContext& context);

// Whether a condition fails for no row of the table, with the constants of this run. A search that an index
// answers does not: what cannot be searched was refused when it was stored.
bool never_fails(const Expr& condition, const TableSchema& table, const StatementContext& context);

// A search for the lexemes without which this one, that may fail for a phrase, is true for no row.
std::optional<Expr> find_lexeme_search(const Expr& condition, const TableSchema& table,
                                       const StatementContext& context);

// The query of `ts_rank(document, query)`, where the postings of these terms in a text index give its score.
std::optional<TsQuery> find_ranked_query(const Expr& rank, const TableSchema& table, const IndexDef& index,
                                         const std::vector<std::string>& terms,
                                         const StatementContext& context);

}  // namespace vorlane
