#include "sql/schema/generation_order.h"

#include <algorithm>

#include "sql/schema/table_scope.h"

namespace vorlane {
namespace {

struct WaitingColumn {
  const TableColumn* column;
  std::vector<ColumnPosition> inputs;  // but for itself
};

}  // namespace

std::vector<ColumnPosition> generation_order(const TableSchema& table) {
  std::vector<ColumnPosition> order;
  std::vector<WaitingColumn> waiting;
  std::vector<bool> is_missing(table.columns.size());
  for (const TableColumn& column : table.columns) {
    if (!column.generated_kind) continue;
    WaitingColumn& added =
        waiting.emplace_back(&column, expr_column_positions(column.generated->expr, table));
    std::erase(added.inputs, column.position);
    is_missing[column.position] = true;
  }

  const auto take = [&](const WaitingColumn& next) {
    if (std::ranges::any_of(next.inputs, [&](ColumnPosition input) { return is_missing[input]; }))
      return false;
    order.push_back(next.column->position);
    is_missing[next.column->position] = false;
    return true;
  };
  while (!waiting.empty()) {
    if (std::erase_if(waiting, take) > 0) continue;
    // They read one another. Whoever reads a row finds the STORED ones in it, so these come first here, too.
    auto next = std::ranges::find_if(waiting, [](const auto& one) { return !one.column->is_virtual(); });
    (next != waiting.end() ? next : waiting.begin())->inputs.clear();
  }
  return order;
}

}  // namespace vorlane
