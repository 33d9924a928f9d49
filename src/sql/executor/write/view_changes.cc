#include "sql/executor/write/view_changes.h"

#include <numeric>
#include <utility>

#include "base/ascii.h"
#include "base/cancel.h"
#include "sql/eval/row_evaluator.h"
#include "sql/executor/select/execute_select.h"
#include "sql/executor/select/view.h"
#include "sql/executor/subquery/subquery_slots.h"
#include "sql/executor/write/insert_source.h"
#include "sql/executor/write/triggers.h"
#include "sql/value/sql_error.h"

namespace vorlane {
namespace {

Relation read_view(const QueryContext& queries, const ViewDef& view, const std::optional<Expr>& where) {
  const SelectStmt select{.columns = {SelectColumn()}, .from = {.name = view.name}, .where_clause = where};
  QueryContext reading = queries;
  // WITH has no say in what a change means by its name.
  if (queries.ctes.find(view.name) != nullptr)
    reading.ctes.add(view.name, std::make_shared<const Relation>(read_all(open_view(queries, view, select))));
  return execute_select(reading, select);
}

std::vector<uint32_t> find_positions(const ColumnScope& scope, const std::vector<std::string>& names) {
  std::vector<uint32_t> positions;
  for (const std::string& name : names) {
    const std::string lower = ascii_lower(name);
    if (scope.find(lower) == ColumnScope::kMissing) throw SqlError(SqlError::ColumnNotFound, name);
    positions.push_back(scope.resolve(lower));
  }
  return positions;
}

std::vector<uint32_t> find_insert_targets(const std::vector<SourceColumn>& columns,
                                          const InsertStmt& insert) {
  if (!insert.columns.empty()) return find_positions(scope_of(columns), insert.columns);
  std::vector<uint32_t> all(columns.size());
  std::iota(all.begin(), all.end(), 0);
  return all;
}

// Hands each new row of a view to its INSTEAD OF triggers.
class ViewInsertion final : public InsertTarget {
 public:
  ViewInsertion(const QueryContext& queries, const ViewDef& view, const std::vector<SourceColumn>& columns,
                std::span<const uint32_t> targets)
      : context_(queries.context),
        targets_(targets),
        triggers_(queries, view, columns, {.kind = TriggerEvent::Insert}),
        row_(columns.size()) {}

  void insert(std::span<const Expr> values) override {
    for (size_t i = 0; i < targets_.size(); ++i) row_[targets_[i]] = eval_constant(values[i], context_);
    fire();
  }

  void insert(const Batch& rows) override {
    for (const uint16_t place : rows.rows) {
      for (size_t i = 0; i < targets_.size(); ++i) row_[targets_[i]] = rows.columns[i].at(place);
      fire();
    }
  }

  uint64_t count() const noexcept { return count_; }

 private:
  void fire() {
    poll_cancel(context_.cancel);
    triggers_.instead_of_row(nullptr, &row_);
    ++count_;
  }

  const StatementContext& context_;
  const std::span<const uint32_t> targets_;  // the column of each value
  Triggers triggers_;
  Row row_;
  uint64_t count_ = 0;
};

// What SET makes of each row. As for a table, that is known before the first change.
std::vector<Row> make_new_rows(const QueryContext& queries, const Relation& old_rows,
                               const UpdateStmt& update, const TriggerEvent& event) {
  const ColumnScope scope = scope_of(old_rows.columns);
  const std::vector<uint32_t> targets = find_positions(scope, event.columns);
  if (old_rows.rows.empty()) return {};

  const OuterRow outer_row(scope, update.table, update.table);
  SubquerySlots slots(queries, outer_row);
  const RowEvaluator evaluate{queries.context, scope, &slots};
  std::vector<Expr> values;
  for (Assignment assignment : update.assignments) {
    slots.prepare(assignment.value);
    values.push_back(evaluate.bind(std::move(assignment.value)));
  }

  std::vector<Row> new_rows;
  CancelTicker ticker(queries.cancel());
  Row old_row;
  for (size_t row = 0; row < old_rows.rows.size(); ++row) {
    ticker.tick();
    old_rows.rows.read_row(row, old_row);
    Row& new_row = new_rows.emplace_back(old_row);
    for (size_t i = 0; i < targets.size(); ++i) new_row[targets[i]] = evaluate(values[i], old_row);
  }
  return new_rows;
}

}  // namespace

std::vector<SourceColumn> find_view_columns(const QueryContext& queries, const ViewDef& view) {
  auto columns = find_column_names(ViewContext(queries).queries(), parsed_query(view));
  if (!columns) return open_view(queries, view, /*reader=*/{})->columns;
  rename_first(*columns, view.columns);
  return *std::move(columns);
}

Outcome insert_through_view(const QueryContext& queries, const ViewDef& view, const InsertStmt& insert) {
  check_writable(queries.catalog, view, TriggerEvent::Insert, insert.table);
  const std::vector<SourceColumn> columns = find_view_columns(queries, view);
  const std::vector<uint32_t> targets = find_insert_targets(columns, insert);
  ViewInsertion insertion(queries, view, columns, targets);
  InsertSource(insert, targets.size()).hand_to(queries, insertion);
  return {insertion.count()};
}

Outcome update_through_view(const QueryContext& queries, const ViewDef& view, const UpdateStmt& update) {
  check_writable(queries.catalog, view, TriggerEvent::Update, update.table);
  TriggerEvent event{.kind = TriggerEvent::Update};
  for (const Assignment& assignment : update.assignments) event.columns.push_back(assignment.column);
  const Relation found = read_view(queries, view, update.where_clause);
  const std::vector<Row> new_rows = make_new_rows(queries, found, update, event);
  Triggers triggers(queries, view, found.columns, event);
  Row old_row;
  for (size_t i = 0; i < new_rows.size(); ++i) {
    poll_cancel(queries.cancel());
    found.rows.read_row(i, old_row);
    triggers.instead_of_row(&old_row, &new_rows[i]);
  }
  return {.count = new_rows.size()};
}

Outcome delete_through_view(const QueryContext& queries, const ViewDef& view, const DeleteStmt& deletion) {
  check_writable(queries.catalog, view, TriggerEvent::Delete, deletion.table);
  const Relation found = read_view(queries, view, deletion.where_clause);
  Triggers triggers(queries, view, found.columns, {.kind = TriggerEvent::Delete});
  Row old_row;
  for (size_t i = 0; i < found.rows.size(); ++i) {
    poll_cancel(queries.cancel());
    found.rows.read_row(i, old_row);
    triggers.instead_of_row(&old_row, nullptr);
  }
  return {.count = found.rows.size()};
}

}  // namespace vorlane
