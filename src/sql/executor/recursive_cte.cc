#include "sql/executor/recursive_cte.h"

#include <algorithm>
#include <iterator>
#include <optional>

#include "base/ascii.h"
#include "base/cancel.h"
#include "sql/executor/query.h"
#include "sql/executor/sort/row_set.h"
#include "sql/value/sql_error.h"

namespace vorlane {
namespace {

constexpr uint64_t kMaxSteps = 10'000;  // the last of them may add no rows

bool reads_source(const SelectBody& body, std::string_view name) {
  if (const auto* compound = body.as<CompoundSelect>())
    return reads_source(compound->left, name) || reads_source(compound->right, name);
  const auto* select = body.as<SelectStmt>();
  if (select == nullptr) return false;
  return equals_ignore_case(select->from.name, name) ||
         std::ranges::any_of(select->joins, [&](const JoinClause& join) {
           return equals_ignore_case(join.source.name, name);
         });
}

}  // namespace

bool cte_references_self(const CteDefinition& cte) { return reads_source(cte.body, cte.name); }

void rename_columns(Relation& relation, const CteDefinition& cte) {
  if (cte.column_aliases.empty()) return;
  if (cte.column_aliases.size() != relation.columns.size())
    throw SqlError(SqlError::CteColumnAliasMismatch, cte.name, cte.column_aliases.size(),
                   relation.columns.size());
  for (size_t i = 0; i < relation.columns.size(); ++i) relation.columns[i].name = cte.column_aliases[i];
}

Relation execute_recursive_cte(const QueryContext& queries, const CteDefinition& cte) {
  const auto* compound = cte.body.as<CompoundSelect>();
  if (compound == nullptr || compound->op != SetOp::Union)
    throw SqlError(SqlError::RecursiveCteNoUnion, cte.name);

  Relation result = run_body(queries, compound->left);
  rename_columns(result, cte);
  std::optional<RowSet> seen;
  if (!compound->all) {
    seen.emplace(collations_of(result.columns));
    for (const Row& row : result.rows) seen->insert(row);
  }

  std::vector<Row> last_rows = result.rows;
  for (uint64_t step = 1; !last_rows.empty(); ++step) {
    poll_cancel(queries.cancel());
    QueryContext inner = queries;
    inner.ctes.add(ascii_lower(cte.name),
                   std::make_shared<const Relation>(Relation{result.columns, std::move(last_rows)}));
    Relation added = run_body(inner, compound->right);
    if (added.columns.size() != result.columns.size())
      throw SqlError(SqlError::CompoundColumnCountMismatch, result.columns.size(), added.columns.size());
    if (seen) std::erase_if(added.rows, [&](const Row& row) { return !seen->insert(row); });
    if (step == kMaxSteps && !added.rows.empty())
      throw SqlError(SqlError::RecursiveCteMaxIterations, cte.name, kMaxSteps);
    result.rows.insert(result.rows.end(), added.rows.begin(), added.rows.end());
    last_rows = std::move(added.rows);
  }
  return result;
}

}  // namespace vorlane
