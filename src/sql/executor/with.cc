#include "sql/executor/with.h"

#include <algorithm>

#include "base/ascii.h"
#include "base/cancel.h"
#include "sql/executor/query.h"
#include "sql/executor/recursive_cte.h"
#include "sql/value/sql_error.h"

namespace vorlane {

QueryContext execute_ctes(const QueryContext& context, const SelectQuery& query) {
  if (query.recursive && std::ranges::any_of(query.ctes, &SelectBody::is_dml, &CteDefinition::body))
    throw SqlError(SqlError::Unsupported,
                   "Recursive self-references in data-modifying statements are not allowed");
  QueryContext inner = context;
  for (const CteDefinition& cte : query.ctes) {
    poll_cancel(context.cancel());
    const bool is_recursive = query.recursive && cte_references_self(cte);
    Relation relation = is_recursive ? execute_recursive_cte(inner, cte) : run_body(inner, cte.body);
    if (!is_recursive) rename_columns(relation, cte);
    inner.ctes.add(ascii_lower(cte.name), std::make_shared<const Relation>(std::move(relation)));
  }
  return inner;
}

}  // namespace vorlane
