#include "sql/executor/select/from.h"

#include <fmt/format.h>

#include <algorithm>
#include <iterator>

#include "base/ascii.h"
#include "base/cancel.h"
#include "sql/executor/join/join.h"
#include "sql/executor/query.h"
#include "sql/executor/scan/scan_table.h"
#include "sql/executor/select/block.h"
#include "sql/executor/select/json_table.h"
#include "sql/executor/select/table_functions.h"
#include "sql/executor/select/view.h"
#include "sql/executor/subquery/subquery_slots.h"
#include "sql/planner/join_plan.h"
#include "sql/planner/output_columns.h"
#include "sql/planner/table_columns.h"
#include "sql/schema/system_tables.h"
#include "sql/tree/expr_traits.h"
#include "sql/value/check_stack.h"
#include "sql/value/refuse.h"
#include "sql/value/sql_error.h"

namespace vorlane {
namespace {

Relation load_table(const QueryContext& queries, const TableSchema& table, const std::optional<Expr>& where) {
  Relation relation(source_columns(table));
  scan_table(queries.txn, table, {.where = where ? &*where : nullptr, .order = RowOrder::OfKey},
             queries.context, [&](std::string_view, Row& row) { relation.rows.append_row(row); });
  return relation;
}

// All rows of what a name means.
class NamedLoader {
 public:
  explicit NamedLoader(const QueryContext& queries) : queries_(queries) {}

  Relation operator()(const RelationPtr& entry) const { return *entry; }
  Relation operator()(const ViewPtr& view) const { return expand_view(queries_, *view); }

  Relation operator()(const TablePtr& table) const { return load_table(queries_, *table, std::nullopt); }

  Relation operator()(const SystemTable* table) const {
    Relation relation;
    for (const std::string_view column : table->columns)
      relation.columns.push_back({std::string(column), {}});
    return {std::move(relation.columns), table->make_rows(queries_.catalog, queries_.cancel())};
  }

 private:
  const QueryContext& queries_;
};

void refuse_joined_functions(const std::vector<JoinClause>& joins) {
  for (const JoinClause& join : joins)
    if (join.source.args)
      throw SqlError(SqlError::Unsupported,
                     fmt::format("table function on the right side of JOIN: {}", join.source.name));
}

Relation load_json_table(const QueryContext& queries, const JsonTableSpec& spec) {
  const Value document = evaluate_argument(queries, spec.source);
  return {json_table_columns(spec.columns), json_table_rows(spec, document, queries.cancel())};
}

Relation load_rows(const QueryContext& queries, const FromItem& item) {
  if (item.subquery) return run_query(queries, item.subquery->query);
  if (item.json_table) return load_json_table(queries, *item.json_table);
  if (is_table_function(item.name, item.args)) return call_table_function(queries, item.name, *item.args);
  return std::visit(NamedLoader(queries), find_source(queries, item.name));
}

SourceRelation load_item(const QueryContext& queries, const FromItem& item) {
  return {ascii_lower(item.qualifier()), load_rows(queries, item)};
}

// A subquery in the condition of a join runs before it, or when a pair of rows first asks for it.
Relation join_next(const QueryContext& queries, const SelectStmt& select, Relation left, Relation right,
                   const JoinClause& join) {
  if (!join.on_clause || !expr_has_subquery(*join.on_clause))
    return join_relations(std::move(left), std::move(right), join.join_type, join.on_clause, queries.context);
  std::vector<SourceColumn> columns = left.columns;
  columns.insert(columns.end(), right.columns.begin(), right.columns.end());
  const ColumnScope scope = scope_of(columns);
  const OuterRow row(scope, select);
  SubquerySlots slots(queries, row);
  std::optional<Expr> condition = join.on_clause;
  slots.prepare(*condition);
  if (slots.read_row()) refuse("a subquery in a JOIN condition that reads a joined row");
  return join_relations(std::move(left), std::move(right), join.join_type, condition, queries.context,
                        &slots);
}

// Columns of a LATERAL query go by their own names, without the source that they come from.
void drop_qualifiers(SelectBody& body) {
  check_stack();
  if (auto* compound = body.as<CompoundSelect>()) return drop_qualifiers(compound->left);
  auto* block = body.as<SelectStmt>();
  if (block == nullptr) return;
  for (SelectColumn& column : block->columns)
    if (const auto* name = column.expr.as<QualifiedColumnExpr>(); name != nullptr && !column.alias)
      column.alias = name->column.str();
}

// Stands for a LATERAL query that no row asks for. Nothing: only running it would tell its columns.
std::optional<Relation> without_rows(const QueryContext& queries, const FromItem& item) {
  const auto names = find_column_names(queries, item.subquery->query);
  if (!names) return std::nullopt;
  std::vector<SourceColumn> columns;
  for (const std::string& name : *names) columns.push_back({name, {}});
  return qualified({ascii_lower(item.qualifier()), Relation(std::move(columns))});
}

// Runs a LATERAL query for one row after the other: with one plan, where it is one block.
class LateralRuns {
 public:
  LateralRuns(const QueryContext& queries, SelectQuery& query, OuterReferences& references)
      : queries_(queries), query_(query), references_(references) {
    if (auto* block = query.body.as<SelectStmt>(); block != nullptr && query.ctes.empty())
      plan_.emplace(queries, *block, references);
  }

  Relation run_for(std::span<const Value> row) {
    if (plan_) {
      plan_->set_row(row);
      return plan_->run();
    }
    references_.run_constants(queries_);
    references_.assign(row);
    return run_query(queries_, query_);
  }

 private:
  const QueryContext& queries_;
  const SelectQuery& query_;
  OuterReferences& references_;
  std::optional<SubqueryPlan> plan_;
};

// A LATERAL query that reads the rows before it runs anew for each of them.
Relation join_lateral(const QueryContext& queries, const SelectStmt& select, Relation left,
                      const JoinClause& join) {
  FromItem item = join.source;
  DerivedTable& derived = *item.subquery;
  drop_qualifiers(derived.query.body);
  const ColumnScope scope = scope_of(left.columns);
  const OuterRow row(scope, select);
  OuterReferences references = bind_outer_references(queries, row, derived.query);
  const bool keeps_right_rows = join.join_type == JoinType::Right || join.join_type == JoinType::FullOuter;
  if (left.rows.empty() && !(references.empty() && keeps_right_rows))
    if (auto right = without_rows(queries, item))
      return join_next(queries, select, std::move(left), *std::move(right), join);
  if (references.empty() || left.rows.empty())
    return join_next(queries, select, std::move(left), qualified(load_item(queries, item)), join);

  Relation joined;
  LateralRuns runs(queries, derived.query, references);
  for (Row& left_row : left.rows.to_rows()) {
    poll_cancel(queries.cancel());
    Relation right = qualified({ascii_lower(item.qualifier()), runs.run_for(left_row)});
    Relation single(left.columns);
    single.rows.append_row(left_row);
    Relation pairs = join_next(queries, select, std::move(single), std::move(right), join);
    if (joined.columns.empty()) joined.rows = ColumnRows(pairs.columns.size());
    joined.columns = std::move(pairs.columns);
    joined.rows.append(pairs.rows);
  }
  return joined;
}

// Before a LATERAL query, keys and indexes serve what WHERE says about the first table.
Relation load_first_source(const QueryContext& queries, const SelectStmt& select) {
  const auto is_lateral = [](const JoinClause& join) { return join.source.is_lateral(); };
  const bool is_narrowed = select.from.is_named() && std::ranges::any_of(select.joins, is_lateral);
  const TablePtr table = is_narrowed ? find_source_table(queries, select.from.name) : nullptr;
  if (table == nullptr) return qualified(load_source(queries, select.from));
  const std::string qualifier = ascii_lower(select.from.qualifier());
  const ColumnScope scope = scope_of(qualified({qualifier, Relation(source_columns(*table))}).columns);
  return qualified(
      {qualifier, load_table(queries, *table, find_early_conditions(select, 0, scope, queries.context))});
}

// Spares a LATERAL query the rows that WHERE will not let pass.
void filter_early(const QueryContext& queries, const SelectStmt& select, size_t joins_done,
                  Relation& joined) {
  const ColumnScope scope = scope_of(joined.columns);
  if (const auto condition = find_early_conditions(select, joins_done, scope, queries.context))
    filter_rows(joined.rows, *condition, {queries.context, scope});
}

}  // namespace

Relation qualified(SourceRelation source) {
  for (SourceColumn& column : source.relation.columns)
    column.name = source.qualifier + "." + ascii_lower(column.name);
  return std::move(source.relation);
}

SourceRelation load_source(const QueryContext& queries, const FromItem& item) {
  if (item.is_lateral()) refuse("LATERAL is not allowed as the first FROM item");
  return load_item(queries, item);
}

Relation join_sources(const QueryContext& queries, const SelectStmt& select) {
  refuse_joined_functions(select.joins);
  Relation joined = load_first_source(queries, select);
  for (size_t done = 0; done < select.joins.size(); ++done) {
    const JoinClause& join = select.joins[done];
    if (join.source.is_lateral()) {
      filter_early(queries, select, done, joined);
      joined = join_lateral(queries, select, std::move(joined), join);
    } else {
      joined =
          join_next(queries, select, std::move(joined), qualified(load_item(queries, join.source)), join);
    }
  }
  return joined;
}

}  // namespace vorlane
