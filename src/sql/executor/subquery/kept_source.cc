#include "sql/executor/subquery/kept_source.h"

#include <algorithm>
#include <utility>

#include "base/ascii.h"
#include "sql/eval/bind_names.h"
#include "sql/eval/comparison.h"
#include "sql/executor/scan/scan_table.h"
#include "sql/executor/select/execute_select.h"
#include "sql/executor/select/from.h"
#include "sql/executor/select/plain_filter.h"
#include "sql/executor/select/view.h"
#include "sql/executor/subquery/prepared_select.h"
#include "sql/planner/access_path.h"
#include "sql/planner/column_condition.h"
#include "sql/planner/output_columns.h"
#include "sql/planner/safe_condition.h"
#include "sql/planner/table_columns.h"
#include "sql/schema/table_scope.h"
#include "sql/tree/expr_traits.h"
#include "sql/tree/walk.h"

namespace vorlane {
namespace {

constexpr const char* kKeptName = "__vorlane_kept";  // no name in a statement is like it

// One search of an index costs about as much as reading and hashing so many rows, or testing them.
constexpr uint64_t kRowsPerSearch = 64;
constexpr uint64_t kMostSparingValues = 1 << 20;  // that are kept where an index would do

// Whether leaving out rows of the first source is the same as leaving out what the joins make of them.
bool passes_first_rows(const JoinClause& join) {
  return join.join_type != JoinType::Right && join.join_type != JoinType::FullOuter;
}

bool varies(const DerivedTable& derived) {
  return any_expr(derived.query, [](const Expr& expr) { return is_outer_value(expr) || is_volatile(expr); });
}

// Whether the first source is the same in each run, and WHERE may leave out its rows before all joins.
bool has_steady_source(const SelectStmt& subquery) {
  const FromItem& from = subquery.from;
  return subquery.where_clause && !from.name.empty() && !from.args && !from.json_table &&
         std::ranges::all_of(subquery.joins, passes_first_rows) && !(from.subquery && varies(*from.subquery));
}

TablePtr find_table(const QueryContext& queries, const FromItem& from) {
  return from.subquery ? nullptr : find_source_table(queries, from.name);
}

// Whether a source is more than some rows of a table, which a run can read as fast and leave early.
bool is_computed(const QueryContext& queries, const FromItem& from) {
  if (from.subquery) return find_plain_filter(from.subquery->query.body) == nullptr;
  const NamedSource source = find_source(queries, from.name);
  if (const auto* view = std::get_if<ViewPtr>(&source)) return !as_filter(queries, **view);
  return !std::holds_alternative<TablePtr>(source);
}

// The parts of WHERE that want a column of the source to equal a value of a row around it.
std::vector<JoinKey> find_keys(const SelectStmt& subquery, const ColumnScope& scope, SuppliedRows supplied) {
  const auto find_column = [&](const Expr& expr) {
    const auto* qualified = expr.as<QualifiedColumnExpr>();
    const bool is_of_other_source = qualified != nullptr && !subquery.joins.empty() &&
                                    !equals_ignore_case(qualified->table, subquery.from.qualifier());
    return is_of_other_source ? ColumnScope::kMissing : named_position(expr, scope, supplied);
  };
  std::vector<JoinKey> keys;
  for (const Expr* part : split_conjuncts(*subquery.where_clause)) {
    const auto* comparison = part->as<BinaryExpr>();
    if (comparison == nullptr || comparison->op != BinOp::Eq) continue;
    const Expr &left = *comparison->left, &right = *comparison->right;
    const bool is_value_first = is_outer_value(left);
    const Expr& value = is_value_first ? left : right;
    const uint32_t column = find_column(is_value_first ? right : left);
    if (is_outer_value(value) && column < scope.size())
      keys.push_back(
          {value.as<ParameterExpr>()->number - 1, column, resolve_comparison_collation(left, right, scope)});
  }
  return keys;
}

// Whether nobody can tell the rows that hashing finds from those on the path, and all of them are not many.
bool can_spare_search(const QueryContext& queries, const SelectStmt& subquery, const TableSchema& table,
                      const AccessPath& path) {
  if (path.kind == AccessPath::PkLookup || !follows_key_order(path, table) || !is_simple_block(subquery) ||
      !subquery.order_by.empty() || !is_safe_condition(*subquery.where_clause) ||
      std::ranges::any_of(table.columns, &TableColumn::is_virtual) || queries.txn.limits.budget != nullptr)
    return false;
  const auto columns = find_named_columns(subquery, table);
  const size_t width = columns ? columns->size() : table.columns.size();
  return queries.txn.open_tree(table.name).entries * width <= kMostSparingValues;
}

}  // namespace

std::optional<std::vector<ColumnPosition>> find_named_columns(const SelectStmt& subquery,
                                                              const TableSchema& table) {
  if (has_wildcard(subquery)) return std::nullopt;
  std::vector<ColumnPosition> columns;
  any_expr(subquery, [&](const Expr& expr) {
    const uint32_t position = named_position(expr, table_scope(table), {});
    if (position < table.columns.size() && std::ranges::count(columns, position) == 0)
      columns.push_back(static_cast<ColumnPosition>(position));
    return false;
  });
  std::ranges::sort(columns);
  return columns;
}

std::unique_ptr<KeptSource> KeptSource::plan(const QueryContext& queries, const SelectStmt& subquery) {
  if (!has_steady_source(subquery)) return nullptr;
  const TablePtr table = find_table(queries, subquery.from);
  if (table == nullptr) return std::make_unique<KeptSource>(queries, subquery, Spares::WholeSource);
  if (find_keys(subquery, table_scope(*table), SuppliedRows::of(queries.context)).empty()) return nullptr;
  const AccessPath path = plan_table_access(*table, &*subquery.where_clause, queries.context);
  if (path.kind == AccessPath::FullScan)
    return std::make_unique<KeptSource>(queries, subquery, Spares::WholeSource);
  if (!can_spare_search(queries, subquery, *table, path)) return nullptr;
  return std::make_unique<KeptSource>(queries, subquery, Spares::Search);
}

KeptSource::KeptSource(const QueryContext& queries, const SelectStmt& subquery, Spares spares)
    : around_(queries),
      subquery_(subquery),
      spares_(spares),
      table_(find_table(queries, subquery.from)),
      queries_(queries),
      over_matching_(subquery),
      query_([this] { return open_select(queries_, over_matching_); }) {
  over_matching_.from = {.name = kKeptName, .alias = ascii_lower(subquery.from.qualifier())};
}

uint64_t KeptSource::runs_to_pay() const {
  return spares_ == Spares::Search ? around_.txn.open_tree(table_->name).entries / kRowsPerSearch : 0;
}

Relation KeptSource::read_source() const {
  if (table_ == nullptr) return read_all(open_source(around_, subquery_.from));
  Relation source(source_columns(*table_));
  const TableRead read(*table_, {.columns = find_named_columns(subquery_, *table_)}, {});
  TableScan(around_.txn, read, around_.context).hand_to(append_to(source.rows));
  return source;
}

void KeptSource::read() {
  Relation source = read_source();
  std::vector<JoinKey> keys =
      find_keys(subquery_, scope_of(source.columns), SuppliedRows::of(around_.context));
  if (!keys.empty()) {
    rows_ = std::exchange(source.rows, ColumnRows(source.columns.size()));
    index_.emplace(batches_of(rows_), std::move(keys), around_.cancel());
  } else if (!is_simple_block(subquery_) || !is_computed(around_, subquery_.from)) {
    return;
  }
  matching_ = std::make_shared<Relation>(std::move(source));
  queries_.ctes.add(kKeptName, matching_);
}

std::span<const uint32_t> KeptSource::find_few_rows() {
  if (!index_) return {};
  const std::span<const uint32_t> found = index_->find(around_.context.parameters);
  return found.first(found.size() > kRowsPerSearch ? 0 : found.size());
}

bool KeptSource::find_rows() {
  if (!index_) return matching_ != nullptr;
  const std::span<const uint32_t> found = index_->find(around_.context.parameters);
  if (spares_ == Spares::Search && found.size() > kRowsPerSearch) return false;
  matching_->rows.clear();
  matching_->rows.append(rows_, found);
  return true;
}

}  // namespace vorlane
