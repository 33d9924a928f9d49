#include "sql/executor/with.h"

#include <algorithm>

#include "base/ascii.h"
#include "base/cancel.h"
#include "sql/executor/query.h"
#include "sql/executor/recursive_cte.h"
#include "sql/executor/select/plain_filter.h"
#include "sql/tree/expr_traits.h"
#include "sql/tree/statement_traits.h"
#include "sql/tree/walk.h"
#include "sql/value/sql_error.h"

namespace vorlane {

QueryContext execute_ctes(const QueryContext& queries, const SelectQuery& query) {
  const auto modifies = [](const CteDefinition& cte) { return modifies_data(cte.body); };
  if (query.recursive && std::ranges::any_of(query.ctes, modifies))
    throw SqlError(SqlError::Unsupported,
                   "Recursive self-references in data-modifying statements are not allowed");
  QueryContext inner = queries;
  for (const CteDefinition& cte : query.ctes) {
    poll_cancel(queries.cancel());
    const bool is_recursive = query.recursive && cte_references_self(cte);
    Relation relation = is_recursive ? execute_recursive_cte(inner, cte) : run_body(inner, cte.body);
    if (!is_recursive) rename_columns(relation, cte);
    inner.ctes.add(ascii_lower(cte.name), std::make_shared<const Relation>(std::move(relation)));
  }
  return inner;
}

std::optional<SelectStmt> inline_single_cte(const SelectQuery& query) {
  const auto* block = query.body.as<SelectStmt>();
  if (query.ctes.size() != 1 || query.recursive || block == nullptr) return std::nullopt;
  const CteDefinition& cte = query.ctes[0];
  const SelectStmt* filter = find_plain_filter(cte.body);
  // A subquery could read the entry once more.
  if (filter == nullptr || !cte.column_aliases.empty() || !equals_ignore_case(block->from.name, cte.name) ||
      !block->joins.empty() || block->from.args || any_child(*block, expr_has_subquery))
    return std::nullopt;
  return merge_filter(*filter, cte.name, *block);
}

}  // namespace vorlane
