#include "sql/planner/select_label.h"

#include <algorithm>

#include "sql/eval/bind_names.h"
#include "sql/planner/access_path.h"
#include "sql/planner/constant_values.h"
#include "sql/planner/nearest_rows.h"
#include "sql/planner/output_columns.h"
#include "sql/planner/simple_condition.h"
#include "sql/planner/table_columns.h"
#include "sql/planner/table_select.h"
#include "sql/schema/table_scope.h"
#include "sql/tree/expr_traits.h"
#include "sql/tree/walk.h"

namespace vorlane {
namespace {

constexpr std::string_view kStreamedAggregates[] = {"COUNT", "SUM", "AVG", "MIN", "MAX"};

bool is_count_star(const SelectColumn& item) {
  return item.kind == SelectColumn::Expression && item.expr.as<CountStarExpr>() != nullptr;
}

class Labeller {
 public:
  Labeller(const SelectStmt& select, const TableSchema& table, const StatementContext& context)
      : select_(select), table_(table), context_(context) {}

  std::optional<std::string_view> find() const {
    check_order_references();
    if (select_.having) return std::nullopt;
    if (counts_all_rows(select_)) return "COUNT(*) FROM CATALOG";
    if (streams_aggregates()) return "STREAM AGGREGATE (fused scan+aggregate)";
    if (streams_groups()) return "STREAM GROUP BY (fused scan+group)";
    if (const auto label = find_vector_label()) return label;
    if (keeps_first_rows()) return "TOPK SCAN (fused scan+filter+sort+limit)";
    return std::nullopt;
  }

  const TableColumn* top_column() const {
    if (select_.order_by.size() != 1 || !select_.limit || !keeps_rows_apart(select_)) return nullptr;
    if (select_.where_clause && !filters_all_rows(*select_.where_clause)) return nullptr;
    const TableColumn* const column =
        collated_column(find_sorted_expr(select_.order_by.front(), select_, table_));
    if (column != nullptr && column->default_value && any_expr(column->default_value->expr, is_volatile))
      return nullptr;
    return column;
  }

 private:
  void check_order_references() const {
    if (select_.order_by.empty()) return;
    const ColumnScope output =
        scope_of(output_columns(select_.columns, source_columns(table_), table_scope(table_)));
    for (const OrderByItem& item : select_.order_by) resolve_output_reference(item, output);
  }

  // Columns.

  // Null for any other expression, and for a VIRTUAL column.
  const TableColumn* stored_column(const Expr& expr) const {
    const uint32_t position = named_position(expr, table_scope(table_), SuppliedRows::of(context_));
    if (position >= table_.columns.size() || table_.columns[position].is_virtual()) return nullptr;
    return &table_.columns[position];
  }

  // Aggregates.

  // Null when the item is more than a plain aggregate of a stored column.
  const TableColumn* aggregated_column(const SelectColumn& item) const {
    const auto* function = item.expr.as<FunctionExpr>();
    if (item.kind != SelectColumn::Expression || function == nullptr) return nullptr;
    const FunctionCall& call = *function->call;
    if (call.args.size() != 1 || call.distinct || call.filter ||
        std::ranges::count(kStreamedAggregates, call.name.view()) == 0)
      return nullptr;
    const TableColumn* const column = stored_column(call.args.front());
    return column != nullptr && has_one_default(*column, table_, context_) ? column : nullptr;
  }

  bool streams_aggregates() const {
    return select_.group_by.empty() && !select_.columns.empty() &&
           std::ranges::all_of(select_.columns, [&](const SelectColumn& item) {
             return is_count_star(item) || aggregated_column(item) != nullptr;
           });
  }

  // Groups.

  const TableColumn* integer_group_key() const {
    if (select_.group_by.size() != 1 || select_.group_by.front().as<ColumnExpr>() == nullptr) return nullptr;
    const TableColumn* const key = stored_column(select_.group_by.front());
    if (key == nullptr || key->data_type.tag != ValueTag::Integer) return nullptr;
    return has_one_default(*key, table_, context_) ? key : nullptr;
  }

  bool is_group_aggregate(const SelectColumn& item) const {
    if (is_count_star(item)) return true;
    const TableColumn* const column = aggregated_column(item);
    return column != nullptr &&
           (column->data_type.tag == ValueTag::Integer || !table_.is_key_column(column->position));
  }

  bool streams_groups() const {
    const TableColumn* const key = integer_group_key();
    if (key == nullptr || select_.limit || select_.offset || select_.distinct) return false;
    if (select_.where_clause && !is_simple_comparison(*select_.where_clause, table_, context_)) return false;
    bool gives_key = false;
    for (const SelectColumn& item : select_.columns) {
      const bool is_key = item.kind == SelectColumn::Expression && stored_column(item.expr) == key;
      if (!is_key && !is_group_aggregate(item)) return false;
      gives_key |= is_key;
    }
    return std::ranges::all_of(select_.order_by, [&](const OrderByItem& item) {
      return item.output_name || item.output_ordinal || (gives_key && stored_column(item.expr) == key);
    });
  }

  // The first rows in some order.

  const TableColumn* collated_column(const Expr& expr) const {
    const auto* collate = expr.as<CollateExpr>();
    return stored_column(collate != nullptr ? *collate->operand : expr);
  }

  bool filters_all_rows(const Expr& where) const {
    return is_simple_condition(where, table_, context_) &&
           plan_described_access(table_, &where, context_).kind == AccessPath::FullScan;
  }

  bool keeps_first_rows() const {
    if (top_column() == nullptr) return false;
    check_count(select_.limit);
    check_count(select_.offset);
    return true;
  }

  std::optional<std::string_view> find_vector_label() const {
    const auto order = find_nearest_order(table_, select_, SuppliedRows::of(context_));
    if (!order || order->nulls == NearestOrder::LastById) return std::nullopt;
    const bool uses_index = plan_index_search(table_, select_, *order, context_).has_value();
    if (!expr_has_subquery(*select_.limit) && eval_const_integer(*select_.limit, context_) < 1)
      return std::nullopt;
    check_count(select_.offset);
    return uses_index ? "ANN TOP-K (approximate index)" : "VECTOR TOP-K (exact, streaming)";
  }

  // A subquery is not run for a label.
  void check_count(const std::optional<Expr>& count) const {
    if (count && !expr_has_subquery(*count)) eval_const_integer(*count, context_);
  }

  const SelectStmt& select_;
  const TableSchema& table_;
  const StatementContext& context_;
};

}  // namespace

bool counts_all_rows(const SelectStmt& select) {
  return select.columns.size() == 1 && is_count_star(select.columns.front()) && !select.where_clause &&
         select.group_by.empty() && !select.having;
}

const TableColumn* find_top_column(const SelectStmt& select, const TableSchema& table,
                                   const StatementContext& context) {
  return Labeller(select, table, context).top_column();
}

std::optional<std::string_view> find_select_label(const SelectStmt& select, const TableSchema& table,
                                                  const StatementContext& context) {
  return Labeller(select, table, context).find();
}

}  // namespace vorlane
