#include "sql/executor/with.h"

#include <algorithm>

#include "base/ascii.h"
#include "base/cancel.h"
#include "sql/executor/query.h"
#include "sql/executor/recursive_cte.h"
#include "sql/executor/select/plain_filter.h"
#include "sql/planner/table_select.h"
#include "sql/tree/expr_traits.h"
#include "sql/tree/statement_traits.h"
#include "sql/tree/walk.h"
#include "sql/value/sql_error.h"

namespace vorlane {
namespace {

// The block behind WITH, where the last entry is its only source and nobody else reads that.
const SelectStmt* find_only_reader(const SelectQuery& query) {
  const auto* block = query.body.as<SelectStmt>();
  const CteDefinition& cte = query.ctes.back();
  if (query.recursive || block == nullptr || !cte.column_aliases.empty()) return nullptr;
  // A subquery could read the entry once more.
  const bool reads_it_once = block->from.is_named() && equals_ignore_case(block->from.name, cte.name) &&
                             block->joins.empty() && !any_child(*block, expr_has_subquery);
  return reads_it_once ? block : nullptr;
}

}  // namespace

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
  const SelectStmt* block = query.ctes.size() == 1 ? find_only_reader(query) : nullptr;
  const SelectStmt* filter = block != nullptr ? find_plain_filter(query.ctes[0].body) : nullptr;
  if (filter == nullptr) return std::nullopt;
  return merge_filter(*filter, query.ctes[0].name, *block);
}

std::optional<SelectQuery> derive_last_cte(const SelectQuery& query) {
  const auto* entry = query.ctes.back().body.as<SelectStmt>();
  if (entry == nullptr || !can_run_in_pieces(*entry) || find_only_reader(query) == nullptr)
    return std::nullopt;
  SelectQuery derived = query;
  FromItem& from = derived.body.as<SelectStmt>()->from;
  from.name = std::string(from.qualifier());
  from.subquery = make_box<DerivedTable>(SelectQuery{.body = std::move(derived.ctes.back().body)});
  derived.ctes.pop_back();
  return derived;
}

}  // namespace vorlane
