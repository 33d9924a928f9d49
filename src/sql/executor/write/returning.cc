#include "sql/executor/write/returning.h"

#include "base/cancel.h"
#include "sql/eval/bind_names.h"
#include "sql/eval/eval.h"
#include "sql/schema/table_scope.h"
#include "sql/tree/expr_text.h"

namespace vorlane {
namespace {

std::vector<std::string> output_names(const TableSchema& table, std::span<const SelectColumn> items) {
  std::vector<std::string> names;
  for (const SelectColumn& item : items) {
    if (item.kind == SelectColumn::Expression)
      names.push_back(item.alias ? *item.alias : expr_to_sql(item.expr));
    else
      for (const TableColumn& column : table.columns) names.push_back(column.name);
  }
  return names;
}

const Row* address_of(const std::optional<Row>& row) noexcept { return row ? &*row : nullptr; }

// The items of one list, with names as positions, applied to one row after the other.
class OutputRows {
 public:
  OutputRows(const TableSchema& table, std::span<const SelectColumn> items, const StatementContext& context)
      : scope_(table_scope(table)),
        shared_scope_(std::shared_ptr<void>(), &scope_),
        items_(items.begin(), items.end()),
        context_(context) {
    for (SelectColumn& item : items_) bind_names(item.expr, scope_);
  }

  Row make(const ChangedRow& changed) const {
    const TriggerRows sides{shared_scope_, address_of(changed.old_row), address_of(changed.new_row)};
    const Row& row = changed.new_row ? *changed.new_row : *changed.old_row;
    const EvalContext context{.statement = context_, .scope = scope_, .row = row, .trigger_rows = &sides};
    Row output;
    for (const SelectColumn& item : items_) {
      if (item.kind == SelectColumn::Expression)
        output.push_back(eval_expr(item.expr, context));
      else if (item.kind == SelectColumn::AllColumns)
        append(&row, output);
      else
        append(item.kind == SelectColumn::AllFromOld ? sides.old_row : sides.new_row, output);
    }
    return output;
  }

 private:
  void append(const Row* row, Row& output) const {
    if (row != nullptr)
      output.insert(output.end(), row->begin(), row->end());
    else
      output.resize(output.size() + scope_.size());
  }

  const ColumnScope& scope_;                               // of the table, which keeps it
  const std::shared_ptr<const ColumnScope> shared_scope_;  // the same
  std::vector<SelectColumn> items_;
  const StatementContext& context_;
};

}  // namespace

QueryResult build_returning_result(const TableSchema& table, std::span<const SelectColumn> items,
                                   std::span<const ChangedRow> rows, const StatementContext& context) {
  QueryResult result{.columns = output_names(table, items)};
  result.rows.reserve(rows.size());
  const OutputRows output(table, items, context);
  CancelTicker ticker(context.cancel);
  for (const ChangedRow& row : rows) {
    ticker.tick();
    result.rows.push_back(output.make(row));
  }
  return result;
}

}  // namespace vorlane
