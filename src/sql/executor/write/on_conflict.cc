#include "sql/executor/write/on_conflict.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

#include "sql/eval/bind_names.h"
#include "sql/executor/write/narrow_change.h"
#include "sql/planner/safe_condition.h"
#include "sql/schema/foreign_key.h"
#include "sql/value/compare.h"

namespace vorlane {
namespace {

[[noreturn]] void fail(std::string message) { throw SqlError(SqlError::Plan, std::move(message)); }

// What an index computes does not count here.
std::vector<ColumnPosition> plain_columns(const IndexDef& index) {
  std::vector<ColumnPosition> columns;
  for (const IndexKey& key : index.keys)
    if (const auto* column = std::get_if<KeyColumn>(&key)) columns.push_back(column->position);
  return columns;
}

bool keeps_rows_out(const IndexDef& index) { return index.unique && index.is_in_force(); }

void set_target(const TableSchema& table, const ConflictColumns& target, OnConflictPlan& plan) {
  const std::vector<ColumnPosition> columns = table.resolve_columns(target.names);
  plan.primary_key = std::ranges::is_permutation(columns, table.primary_key);
  const auto is_target = [&](const IndexDef& index) {
    if (plan.primary_key) return index_backs_primary_key(table, index);
    return keeps_rows_out(index) && std::ranges::is_permutation(columns, plain_columns(index));
  };
  const auto index = std::ranges::find_if(table.indexes, is_target);
  if (index != table.indexes.end())
    plan.index = &*index;
  else if (!plan.primary_key)
    fail("ON CONFLICT target does not match any unique constraint");
}

void set_target(const TableSchema& table, const ConflictConstraint& target, OnConflictPlan& plan) {
  plan.index = table.find_index(target.name);
  if (plan.index == nullptr)
    fail(fmt::format(
        "unknown constraint '{}'; primary keys cannot be referenced by name, use ON CONFLICT (col_list)",
        target.name));
  if (!keeps_rows_out(*plan.index))
    fail(fmt::format("ON CONFLICT ON CONSTRAINT '{}' requires a unique index", target.name));
}

std::optional<DecodePlan> plan_narrow_row(const TableSchema& table, const DoUpdate& update,
                                          const SetClause& set) {
  std::optional<std::vector<ColumnPosition>> columns = columns_read_by_update(table, update.assignments, set);
  if (!columns) return std::nullopt;
  if (update.where_clause)
    for (const ColumnPosition column : expr_column_positions(*update.where_clause, table))
      columns->push_back(column);
  return DecodePlan(table, *std::move(columns));
}

}  // namespace

std::optional<OnConflictPlan> plan_on_conflict(const TableSchema& table,
                                               const std::optional<OnConflictClause>& clause) {
  if (!clause) return std::nullopt;
  OnConflictPlan plan;
  plan.any = !clause->target;
  if (clause->target)
    std::visit([&](const auto& target) { set_target(table, target, plan); }, *clause->target);
  if (!clause->update) return plan;
  if (plan.any) fail("ON CONFLICT without target requires DO NOTHING");
  plan.set.emplace(table, clause->update->assignments);
  if (std::optional<Expr> where = clause->update->where_clause) {
    bind_names(*where, table_scope(table));
    plan.where = with_safe_parts_first(*std::move(where), {});
  }
  plan.narrow_row = plan_narrow_row(table, *clause->update, *plan.set);
  return plan;
}

std::optional<MutationResult> ConflictHandler::insert(const Row& row, Triggers& insert_triggers) {
  std::optional<Collision> collision = table_.try_insert(row, plan_.index, insert_triggers);
  if (!collision) return std::nullopt;
  if (!plan_.handles(*collision))
    throw collision->index != nullptr ? unique_conflict(table_.schema(), *collision->index)
                                      : SqlError(SqlError::DuplicateKey);
  if (!plan_.set) return MutationResult();
  return update(std::move(collision->key), row);
}

MutationResult ConflictHandler::update(std::string key, std::span<const Value> excluded) {
  std::optional<Row> old_row = updates_unseen_ ? table_.read(key, *plan_.narrow_row) : table_.read(key);
  if (!old_row) throw invalid_value("primary row missing for DO UPDATE target");
  const ColumnScope& scope = plan_.set->scope();
  const EvalContext context{.statement = context_,
                            .scope = scope,
                            .row = *old_row,
                            .excluded_scope = &scope,
                            .excluded_row = excluded};
  if (plan_.where && !is_true(eval_expr(*plan_.where, context))) return {};
  if (updates_unseen_) {
    update_narrow_row(table_, key, *plan_.set, context);
    return {.count = 1};
  }
  Row new_row = plan_.set->apply(context);
  return mutation_.replace(*plan_.set, {std::move(key), *std::move(old_row), std::move(new_row)},
                           update_triggers_);
}

}  // namespace vorlane
