#include "sql/executor/subquery/kept_source.h"

#include <algorithm>
#include <numeric>
#include <utility>

#include "base/ascii.h"
#include "sql/eval/bind_names.h"
#include "sql/eval/comparison.h"
#include "sql/executor/select/plain_filter.h"
#include "sql/executor/select/view.h"
#include "sql/executor/subquery/prepared_select.h"
#include "sql/planner/access_path.h"
#include "sql/planner/column_condition.h"
#include "sql/tree/expr_traits.h"
#include "sql/tree/walk.h"

namespace vorlane {
namespace {

// Whether leaving out rows of the first source is the same as leaving out what the joins make of them.
bool passes_first_rows(const JoinClause& join) {
  return join.join_type != JoinType::Right && join.join_type != JoinType::FullOuter;
}

bool varies(const DerivedTable& derived, const OuterReferences& references) {
  return any_expr(derived.query, [&](const Expr& expr) {
    const auto* function = expr.as<FunctionExpr>();
    return references.find(expr) ||
           (function != nullptr && is_volatile_call(function->call->name, function->call->args));
  });
}

// Whether each run begins by reading or making all rows of the first source, and always the same ones.
bool reads_whole_source(const QueryContext& queries, const SelectStmt& subquery,
                        const OuterReferences& references) {
  const FromItem& from = subquery.from;
  if (from.name.empty() || from.args || from.json_table ||
      !std::ranges::all_of(subquery.joins, passes_first_rows))
    return false;
  if (from.subquery) return !varies(*from.subquery, references);
  const TablePtr table = find_source_table(queries, from.name);
  return table == nullptr ||
         plan_table_access(*table, &*subquery.where_clause, queries.context).kind == AccessPath::FullScan;
}

// Whether a source is more than some rows of a table, which a run can read as fast and leave early.
bool is_computed(const QueryContext& queries, const FromItem& from) {
  if (from.subquery) return find_plain_filter(from.subquery->query.body) == nullptr;
  const NamedSource source = find_source(queries, from.name);
  if (const auto* view = std::get_if<ViewPtr>(&source)) return !as_filter(queries, **view);
  return !std::holds_alternative<TablePtr>(source);
}

// The parts of WHERE that want a column of the source to equal a value of the row.
std::vector<JoinKey> find_keys(const SelectStmt& subquery, const SourceRelation& source,
                               const OuterReferences& references, SuppliedRows supplied) {
  const ColumnScope scope = scope_of(source.relation.columns);
  const auto find_column = [&](const Expr& expr) {
    const auto* qualified = expr.as<QualifiedColumnExpr>();
    const bool is_of_other_source = qualified != nullptr && !subquery.joins.empty() &&
                                    !equals_ignore_case(qualified->table, source.qualifier);
    return is_of_other_source ? ColumnScope::kMissing : named_position(expr, scope, supplied);
  };
  std::vector<JoinKey> keys;
  for (const Expr* part : split_conjuncts(*subquery.where_clause)) {
    const auto* comparison = part->as<BinaryExpr>();
    if (comparison == nullptr || comparison->op != BinOp::Eq) continue;
    const Expr &left = *comparison->left, &right = *comparison->right;
    const bool is_value_first = references.find(left).has_value();
    const auto value = references.find(is_value_first ? left : right);
    const uint32_t column = find_column(is_value_first ? right : left);
    if (value && column < scope.size())
      keys.push_back({*value, column, resolve_comparison_collation(left, right, scope)});
  }
  return keys;
}

}  // namespace

std::unique_ptr<KeptSource> KeptSource::make(const QueryContext& queries, const SelectStmt& subquery,
                                             const OuterReferences& references) {
  if (!subquery.where_clause || !reads_whole_source(queries, subquery, references)) return nullptr;
  SourceRelation source = load_source(queries, subquery.from);
  std::vector<JoinKey> keys = find_keys(subquery, source, references, SuppliedRows::of(queries.context));
  if (keys.empty() && !(is_simple_block(subquery) && is_computed(queries, subquery.from))) return nullptr;
  return std::make_unique<KeptSource>(std::move(source), std::move(keys), queries.cancel());
}

KeptSource::KeptSource(SourceRelation source, std::vector<JoinKey> keys, const CancelFlag* cancel)
    : qualifier(std::move(source.qualifier)),
      columns(std::move(source.relation.columns)),
      scope(scope_of(columns)),
      rows_(columns.size()),
      keys_(std::move(keys)) {
  for (Row& row : source.relation.rows.to_rows()) rows_.add(row);
  if (!keys_.empty()) {
    index_.emplace(batches_of(source.relation.rows), keys_, cancel);
    return;
  }
  all_.resize(rows_.size());
  std::iota(all_.begin(), all_.end(), uint32_t{0});
}

}  // namespace vorlane
