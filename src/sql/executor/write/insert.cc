#include "sql/executor/write/insert.h"

#include <algorithm>
#include <iterator>
#include <numeric>
#include <utility>

#include "sql/eval/cast.h"
#include "sql/executor/write/targets.h"
#include "sql/executor/write/view_changes.h"
#include "sql/value/sql_error.h"

namespace vorlane {
namespace {

std::vector<ColumnPosition> find_targets(const TableSchema& table, const std::vector<std::string>& names) {
  std::vector<ColumnPosition> targets = table.resolve_columns(names);
  if (names.empty()) {
    targets.resize(table.columns.size());
    std::iota(targets.begin(), targets.end(), ColumnPosition{0});
  }
  for (const ColumnPosition target : targets)
    if (table.columns[target].generated_kind)
      throw SqlError(SqlError::CannotInsertIntoGeneratedColumn, table.columns[target].name);
  return targets;
}

std::vector<const TableColumn*> find_defaults(const TableSchema& table,
                                              const std::vector<ColumnPosition>& targets) {
  std::vector<const TableColumn*> defaults;
  for (const TableColumn& column : table.columns)
    if (column.default_value && std::ranges::find(targets, column.position) == targets.end())
      defaults.push_back(&column);
  return defaults;
}

// An INSERT into one table, which may run any number of times. All that it is given outlives it.
class Insertion final : private InsertTarget {
 public:
  Insertion(const QueryContext& queries, const InsertPlan& plan)
      : queries_(queries),
        plan_(plan),
        generated_(generated_columns(*plan.table)),
        table_(queries, *plan.table),
        triggers_(queries, *plan.table, TriggerEvent::Insert),
        row_(plan.table->columns.size()) {
    if (!plan.on_conflict) return;
    conflicts_.emplace(queries, table_, *plan.on_conflict);
    if (plan.returning) conflicts_->keep_rows();
  }

  Outcome run() {
    const Unseen unseen = conflicts_ || !triggers_.empty() ? Unseen::None : Unseen::Changes;
    table_.let_entries_wait(unseen, 0, [this] { plan_.source.hand_to(queries_, *this); });
    if (conflicts_) conflicts_->update_triggers().after_statement();
    triggers_.after_statement();
    if (conflicts_) conflicts_->finish();
    return make_outcome(std::exchange(result_, {}), plan_.returning, queries_.context);
  }

 private:
  void begin() override {
    triggers_.before_statement();
    if (conflicts_) conflicts_->update_triggers().before_statement();
  }

  void insert(std::span<const Expr> values) override {
    poll_cancel(queries_.cancel());
    for (size_t i = 0; i < values.size(); ++i) assign(i, eval_constant(values[i], queries_.context));
    insert_row();
  }

  void insert(const Batch& rows) override {
    for (const uint16_t place : rows.rows) {
      poll_cancel(queries_.cancel());
      for (size_t i = 0; i < plan_.targets.size(); ++i) assign(i, rows.columns[i].at(place));
      insert_row();
    }
  }

  void insert_row() {
    fill_in_other_columns();
    if (!conflicts_)
      table_.insert(row_, triggers_);
    else if (std::optional<MutationResult> instead = conflicts_->insert(row_, triggers_))
      return add_to_result(*std::move(instead));
    ++result_.count;
    if (plan_.returning) result_.rows.push_back({std::nullopt, row_});
  }

  void assign(size_t i, Value&& value) {
    const TableColumn& column = plan_.table->columns[plan_.targets[i]];
    if (value.tag() == column.data_type.tag && column.data_type.dimension == 0)
      row_[column.position] = std::move(value);
    else
      row_[column.position] = convert(std::move(value), column);
  }

  // The VIRTUAL columns are among them, since a row for which one fails could be neither read nor deleted.
  void fill_in_other_columns() {
    for (const TableColumn* column : plan_.defaults)
      row_[column->position] = convert(eval_constant(column->default_value->expr, queries_.context), *column);
    compute_all(generated_, row_, queries_.context);
  }

  Value convert(Value value, const TableColumn& column) const {
    return coerce_for_column(std::move(value), column.data_type, column.name, plan_.table->strict);
  }

  void add_to_result(MutationResult updated) {
    result_.count += updated.count;
    std::ranges::move(updated.rows, std::back_inserter(result_.rows));
  }

  const QueryContext& queries_;
  const InsertPlan& plan_;
  const std::vector<GeneratedColumn>& generated_;
  ChangedTable table_;
  Triggers triggers_;
  std::optional<ConflictHandler> conflicts_;

  Row row_;  // the new one, in place of the last: each gives the same columns their values
  MutationResult result_;
};

}  // namespace

InsertPlan::InsertPlan(TablePtr target, const InsertStmt& insert)
    : table(std::move(target)),
      targets(find_targets(*table, insert.columns)),
      source(insert, targets.size()),
      defaults(find_defaults(*table, targets)),
      on_conflict(plan_on_conflict(*table, insert.on_conflict)),
      returning(plan_returning(*table, insert.returning)) {}

Outcome execute_insert(const QueryContext& queries, const InsertStmt& insert) {
  return prepare_insert(queries, insert)();
}

Outcome run_insert(const QueryContext& queries, const InsertPlan& plan) {
  return Insertion(queries, plan).run();
}

PreparedChange prepare_insert(const QueryContext& queries, const InsertStmt& insert) {
  const ChangeTarget target = find_target(queries.catalog, insert.table);
  if (target.view != nullptr)
    return [&, view = target.view] { return insert_through_view(queries, *view, insert); };
  const auto plan = std::make_shared<const InsertPlan>(target.table, insert);
  return [plan, insertion = std::make_shared<Insertion>(queries, *plan)] { return insertion->run(); };
}

}  // namespace vorlane
