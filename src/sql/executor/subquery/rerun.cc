#include "sql/executor/subquery/rerun.h"

#include <algorithm>
#include <utility>

#include "base/ascii.h"
#include "sql/eval/bind_names.h"
#include "sql/eval/comparison.h"
#include "sql/executor/select/from.h"
#include "sql/executor/select/source_name.h"
#include "sql/planner/access_path.h"
#include "sql/planner/column_condition.h"
#include "sql/tree/expr_traits.h"
#include "sql/tree/walk.h"

namespace vorlane {
namespace {

constexpr int kFewRuns = 8;  // for these, reading and keeping all rows does not pay

constexpr const char* kKeptName = "__vorlane_kept";  // no name in a statement is like it

// Whether leaving out rows of the first source is the same as leaving out what the joins make of them.
bool passes_first_rows(const JoinClause& join) {
  return join.join_type != JoinType::Right && join.join_type != JoinType::FullOuter;
}

}  // namespace

QueryContext Rerun::prepare(std::span<const Value> row) {
  references_.run_constants(queries_);
  references_.assign(row);
  const Row values = references_.read(row);
  // A NULL says nothing about how the others would be found.
  if (runs_ < kFewRuns && std::ranges::none_of(values, &Value::is_null) && ++runs_ == kFewRuns) keep_rows();
  if (kept_ == nullptr) return queries_;

  Relation matching{kept_->columns, {}};
  for (const uint32_t number : kept_->index->find(values)) {
    const auto found = kept_->rows[number];
    matching.rows.emplace_back(found.begin(), found.end());
  }
  QueryContext queries = queries_;
  queries.ctes.add(kKeptName, std::make_shared<const Relation>(std::move(matching)));
  return queries;
}

void Rerun::keep_rows() {
  if (subquery_ == nullptr || !subquery_->where_clause || !reads_whole_source()) return;
  SourceRelation source = load_source(queries_, subquery_->from);
  std::vector<JoinKey> keys = find_keys(source);
  if (keys.empty()) return;

  kept_ = std::make_unique<KeyedRows>();
  kept_->rows = PackedRows(source.relation.columns.size());
  kept_->columns = std::move(source.relation.columns);
  kept_->keys = std::move(keys);
  for (Row& row : source.relation.rows) kept_->rows.add(row);
  kept_->index.emplace(kept_->rows, kept_->keys, queries_.cancel());

  subquery_->from = {.name = kKeptName, .alias = std::move(source.qualifier)};
}

// Whether each run begins by reading or making all rows of the first source, and always the same ones.
bool Rerun::reads_whole_source() const {
  if (subquery_->from.name.empty() || subquery_->from.args || subquery_->from.json_table ||
      !std::ranges::all_of(subquery_->joins, passes_first_rows))
    return false;
  if (subquery_->from.subquery) return !depends_on_row(*subquery_->from.subquery);
  const TablePtr table = find_source_table(queries_, subquery_->from.name);
  return table == nullptr ||
         plan_table_access(*table, &*subquery_->where_clause, queries_.context).kind == AccessPath::FullScan;
}

bool Rerun::depends_on_row(const DerivedTable& derived) const {
  return any_expr(derived.query, [&](const Expr& expr) {
    const auto* bound = expr.as<BoundColumnExpr>();
    const auto* function = expr.as<FunctionExpr>();
    return (bound != nullptr && references_.find(bound->value)) ||
           (function != nullptr && is_volatile_call(function->call->name, function->call->args));
  });
}

// The parts of WHERE that want a column of the source to equal a value of the row.
std::vector<JoinKey> Rerun::find_keys(const SourceRelation& source) const {
  const ColumnScope scope = scope_of(source.relation.columns);
  std::vector<JoinKey> keys;
  for (const Expr* part : split_conjuncts(*subquery_->where_clause)) {
    const auto* comparison = part->as<BinaryExpr>();
    if (comparison == nullptr || comparison->op != BinOp::Eq) continue;
    const auto* left = comparison->left->as<BoundColumnExpr>();
    const auto* right = comparison->right->as<BoundColumnExpr>();
    if ((left == nullptr) == (right == nullptr)) continue;
    const auto value = references_.find(left != nullptr ? left->value : right->value);
    const uint32_t column =
        find_column(left != nullptr ? *comparison->right : *comparison->left, source, scope);
    if (value && column < scope.size())
      keys.push_back({*value, column, left != nullptr,
                      resolve_comparison_collation(*comparison->left, *comparison->right, scope)});
  }
  return keys;
}

uint32_t Rerun::find_column(const Expr& expr, const SourceRelation& source, const ColumnScope& scope) const {
  const auto* qualified = expr.as<QualifiedColumnExpr>();
  const bool is_of_other_source = qualified != nullptr && !subquery_->joins.empty() &&
                                  !equals_ignore_case(qualified->table, source.qualifier);
  return is_of_other_source ? ColumnScope::kMissing
                            : named_position(expr, scope, SuppliedRows::of(queries_.context));
}

}  // namespace vorlane
