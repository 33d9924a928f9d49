#include "sql/executor/recursive_cte.h"

#include <algorithm>
#include <iterator>
#include <optional>

#include "base/ascii.h"
#include "base/cancel.h"
#include "sql/executor/query.h"
#include "sql/executor/select/block.h"
#include "sql/executor/sort/row_set.h"
#include "sql/executor/subquery/outer_references.h"
#include "sql/executor/subquery/prepared_select.h"
#include "sql/value/check_stack.h"
#include "sql/value/sql_error.h"

namespace vorlane {
namespace {

constexpr uint64_t kMaxSteps = 10'000;  // the last of them may add no rows

bool reads_source(const SelectBody& body, std::string_view name) {
  check_stack();
  if (const auto* compound = body.as<CompoundSelect>())
    return reads_source(compound->left, name) || reads_source(compound->right, name);
  const auto* select = body.as<SelectStmt>();
  if (select == nullptr) return false;
  return equals_ignore_case(select->from.name, name) ||
         std::ranges::any_of(select->joins, [&](const JoinClause& join) {
           return equals_ignore_case(join.source.name, name);
         });
}

// Where a step runs: the entry's name means the rows that the step before has added.
QueryContext step_context(const QueryContext& queries, const CteDefinition& cte, Relation added) {
  QueryContext inner = queries;
  inner.ctes.add(ascii_lower(cte.name), std::make_shared<const Relation>(std::move(added)));
  return inner;
}

// The second half of a recursive entry, for the rows that the step before has added. A block that reads
// nothing but these is bound once for all steps. All that it is given outlives it.
class RecursiveStep {
 public:
  RecursiveStep(const QueryContext& queries, const CteDefinition& cte, const SelectBody& body,
                const std::vector<SourceColumn>& columns)
      : queries_(queries), cte_(cte), body_(body), columns_(columns), scope_(scope_of(columns)) {
    const auto* select = body.as<SelectStmt>();
    if (select == nullptr || !select->from.is_named() || !equals_ignore_case(select->from.name, cte.name) ||
        !is_simple_block(*select) || !has_fixed_window(*select))
      return;
    block_.emplace(*select, columns, scope_, queries.context);
  }

  Relation run(std::vector<Row> rows) const {
    if (!block_) return run_body(step_context(queries_, cte_, {columns_, std::move(rows)}), body_);
    return block_->run(batches_of(ColumnRows(columns_.size(), std::move(rows))));
  }

 private:
  const QueryContext& queries_;
  const CteDefinition& cte_;
  const SelectBody& body_;
  const std::vector<SourceColumn>& columns_;
  const ColumnScope scope_;
  std::optional<SelectBlock> block_;
};

void check_column_count(const Relation& result, size_t of_step) {
  if (of_step != result.columns.size())
    throw SqlError(SqlError::CompoundColumnCountMismatch, result.columns.size(), of_step);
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
  if (result.rows.empty()) {
    // No step runs, but it must fit all the same.
    if (const auto names = find_column_names(step_context(queries, cte, result), {.body = compound->right}))
      check_column_count(result, names->size());
    return result;
  }
  std::optional<RowSet> seen;
  if (!compound->all) {
    seen.emplace(collations_of(result.columns));
    for (const Row& row : result.rows.to_rows()) seen->insert(row);
  }

  const RecursiveStep next(queries, cte, compound->right, result.columns);
  std::vector<Row> last_rows = result.rows.to_rows();
  for (uint64_t step = 1; !last_rows.empty(); ++step) {
    poll_cancel(queries.cancel());
    Relation added = next.run(std::move(last_rows));
    check_column_count(result, added.columns.size());
    last_rows = added.rows.to_rows();
    if (seen) std::erase_if(last_rows, [&](const Row& row) { return !seen->insert(row); });
    if (step == kMaxSteps && !last_rows.empty())
      throw SqlError(SqlError::RecursiveCteMaxIterations, cte.name, kMaxSteps);
    for (Row row : last_rows) result.rows.append_row(row);
  }
  return result;
}

}  // namespace vorlane
