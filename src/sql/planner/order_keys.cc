#include "sql/planner/order_keys.h"

#include "sql/eval/comparison.h"
#include "sql/planner/output_columns.h"

namespace vorlane {

OrderKeys::OrderKeys(std::span<const OrderByItem> items, const std::vector<SourceColumn>& output,
                     const ColumnScope& source) {
  if (items.empty()) return;
  const ColumnScope output_scope = scope_of(output);
  for (const OrderByItem& item : items) {
    const auto column = outputs.emplace_back(resolve_output_reference(item, output_scope));
    keys.emplace_back(item, column ? output[*column].collation
                                   : effective_collation(item.expr, source).value_or(Collation::Binary));
  }
}

}  // namespace vorlane
