#include "sql/executor/write/insert_plan.h"

#include <algorithm>
#include <numeric>
#include <ranges>

#include "base/ascii.h"
#include "sql/encoding/index_entry.h"
#include "sql/tree/walk.h"
#include "sql/value/sql_error.h"

namespace vorlane {
namespace {

std::vector<ColumnPosition> find_targets(const TableSchema& table, const std::vector<std::string>& names) {
  std::vector<ColumnPosition> targets;
  if (names.empty()) {
    targets.resize(table.columns.size());
    std::iota(targets.begin(), targets.end(), ColumnPosition{0});
  } else {
    targets.reserve(names.size());
  }
  for (const std::string& name : names) {
    const auto position = table.find_column(name);
    if (!position) throw SqlError(SqlError::ColumnNotFound, name);
    targets.push_back(*position);
  }
  for (const ColumnPosition target : targets)
    if (table.columns[target].generated_kind)
      throw SqlError(SqlError::CannotInsertIntoGeneratedColumn, table.columns[target].name);
  return targets;
}

// Some columns of a table.
class ColumnMarks {
 public:
  explicit ColumnMarks(const TableSchema& table) : table_(table), marks_(table.columns.size()) {}

  bool has(ColumnPosition column) const { return marks_[column]; }
  void add(ColumnPosition column) { marks_[column] = true; }
  void add(const std::vector<ColumnPosition>& columns) {
    for (const ColumnPosition column : columns) add(column);
  }
  void add_all() { marks_.assign(marks_.size(), true); }

  // Every column whose name occurs in the expression, be it inside a subquery that means another table's: a
  // column too many is harmless, one too few would be NULL. What is read of `other_row` does not count.
  void add_named_in(const Expr& expr, std::string_view other_row = "") {
    any_expr(expr, [&](const Expr& node) {
      if (const auto* column = node.as<ColumnExpr>()) add_named(column->name);
      const auto* column = node.as<QualifiedColumnExpr>();
      if (column != nullptr && !equals_ignore_case(column->table, other_row)) add_named(column->column);
      return false;
    });
  }

 private:
  void add_named(std::string_view name) {
    if (const auto position = table_.find_column(name)) add(*position);
  }

  const TableSchema& table_;
  std::vector<bool> marks_;
};

// What is wanted of a new row before it is stored.
ColumnMarks columns_stored_or_tested(const TableSchema& table, const InsertStmt& insert) {
  ColumnMarks marks(table);
  for (const TableColumn& column : table.columns) {
    if (!column.nullable || column.generated_kind == GeneratedKind::Stored) marks.add(column.position);
    if (column.check) marks.add_named_in(column.check->expr);
  }
  for (const TableCheckConstraint& check : table.check_constraints) marks.add_named_in(check.condition.expr);
  for (const TableForeignKey& key : table.foreign_keys) marks.add(key.columns);
  for (const IndexEncoder& index : index_encoders(table)) {
    marks.add(index.key_columns());
    marks.add(index.predicate_columns());
  }
  if (insert.on_conflict && insert.on_conflict->update) {
    const DoUpdate& update = *insert.on_conflict->update;
    for (const Assignment& assignment : update.assignments) marks.add_named_in(assignment.value);
    if (update.where_clause) marks.add_named_in(*update.where_clause);
  }
  return marks;
}

ColumnMarks columns_returned(const TableSchema& table, const InsertStmt& insert) {
  ColumnMarks marks(table);
  if (!insert.returning) return marks;
  for (const SelectColumn& item : *insert.returning) {
    if (item.kind == SelectColumn::Expression)
      marks.add_named_in(item.expr, "old");
    else if (item.kind != SelectColumn::AllFromOld)
      marks.add_all();
  }
  return marks;
}

// The generated columns among those that are marked, with what they read themselves.
std::vector<const GeneratedColumn*> find_marked(const std::vector<GeneratedColumn>& generated,
                                                ColumnMarks& marks) {
  std::vector<const GeneratedColumn*> found;
  for (const GeneratedColumn& column : std::views::reverse(generated)) {
    if (!marks.has(column.column().position)) continue;
    marks.add(column.reads());
    found.push_back(&column);
  }
  std::ranges::reverse(found);
  return found;
}

}  // namespace

InsertPlan plan_insert(const TableSchema& table, const InsertStmt& insert) {
  InsertPlan plan{.targets = find_targets(table, insert.columns)};
  for (const TableColumn& column : table.columns)
    if (column.default_value && std::ranges::find(plan.targets, column.position) == plan.targets.end())
      plan.defaults.push_back(&column);

  const std::vector<GeneratedColumn>& generated = generated_columns(table);
  if (generated.empty()) return plan;
  ColumnMarks before = columns_stored_or_tested(table, insert);
  ColumnMarks after = columns_returned(table, insert);
  plan.generated = find_marked(generated, before);
  plan.returned = find_marked(generated, after);
  std::erase_if(plan.returned,
                [&](const GeneratedColumn* column) { return before.has(column->column().position); });
  return plan;
}

}  // namespace vorlane
