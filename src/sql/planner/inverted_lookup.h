#pragma once

#include <optional>
#include <string>
#include <vector>

#include "sql/schema/table_schema.h"
#include "sql/tree/expr.h"
#include "sql/value/statement_context.h"

namespace vorlane {

// How an inverted index finds the rows for which a condition is true: they have all of these terms.
struct InvertedLookup {
  const IndexDef* index;
  std::vector<std::string> terms;  // at least one
  bool is_exact;                   // and no other row has them
};

// For `column @> document`, `column @@ query` and `to_tsvector(config, column) @@ query`. Nothing when no
// index of the table answers it.
std::optional<InvertedLookup> find_inverted_lookup(const Expr& condition, const TableSchema& table,
                                                   const StatementContext& context);

}  // namespace vorlane
