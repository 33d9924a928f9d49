#include "sql/planner/nearest_rows.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>

#include "ann/points.h"
#include "sql/encoding/key_codec.h"
#include "sql/planner/column_condition.h"
#include "sql/planner/equalities.h"
#include "sql/planner/key_bounds.h"
#include "sql/planner/table_select.h"
#include "sql/schema/table_scope.h"
#include "sql/tree/expr_traits.h"
#include "sql/value/sql_error.h"
#include "vector/vector_set.h"

namespace vorlane {
namespace {

std::optional<Metric> metric_of(BinOp op) noexcept {
  if (op == BinOp::VectorL2) return Metric::L2;
  if (op == BinOp::VectorInner) return Metric::Inner;
  if (op == BinOp::VectorCosine) return Metric::Cosine;
  return std::nullopt;
}

bool ascends_by_expression(const OrderByItem& item) noexcept {
  return !item.descending && !item.output_ordinal;
}

std::optional<NearestOrder::Nulls> find_nulls(std::span<const OrderByItem> items, const TableSchema& table,
                                              SuppliedRows supplied) {
  const bool come_first = items.front().nulls_first.value_or(true);
  if (items.size() == 1) return come_first ? NearestOrder::First : NearestOrder::Last;
  if (items.size() == 2 && !come_first && has_row_ids(table) &&
      named_position(items.back().expr, table_scope(table), supplied) == table.primary_key.front())
    return NearestOrder::LastById;
  return std::nullopt;
}

// Whether a value is one of this type, or a number that is known to equal one such value or none.
bool fits_type(const Value& value, DataType type) {
  constexpr int64_t kExact = int64_t{1} << 53;  // up to here every integer is a REAL
  if (type.tag == ValueTag::Real && value.tag() == ValueTag::Integer)
    return value.as_integer() >= -kExact && value.as_integer() <= kExact;
  if (type.tag == ValueTag::Integer && value.tag() == ValueTag::Real)
    return !std::isfinite(value.as_real()) || std::abs(value.as_real()) <= kExact;
  return !value.is_null() && value.data_type() == type;
}

// `filter = value` or `filter IN (values)`, written just so.
bool names_filter_values(const Expr& conjunct, const IndexedColumn& index, const StatementContext& context) {
  const Expr* operand = nullptr;
  std::span<const Expr> values;
  if (const BinaryExpr* equal = as_equality(conjunct)) {
    operand = &*equal->left;
    values = {&*equal->right, 1};
  } else if (const auto* list = conjunct.as<InListExpr>(); list && !list->negated) {
    operand = &*list->operand;
    values = list->list;
  } else {
    return false;
  }
  const uint32_t position = named_position(*operand, table_scope(index.table), SuppliedRows::of(context));
  return std::ranges::count(index.filters, position) != 0 &&
         std::ranges::all_of(values, [&](const Expr& expr) {
           const std::optional<Value> value = constant_value(expr, context);
           return value && fits_type(*value, index.table.columns[position].data_type);
         });
}

// Nothing when keys cannot tell which values equal one of these.
std::optional<std::vector<std::string>> encode_values(const TableColumn& column,
                                                      std::span<const Value> values) {
  std::vector<std::string> keys;
  for (const Value& value : values) {
    const std::optional<KeyBound> bound = find_key_bound(column, BinOp::Eq, value);
    if (!bound) return std::nullopt;
    encode_key_value_collated(bound->value, column.collation, keys.emplace_back());
  }
  return keys;
}

}  // namespace

std::optional<NearestOrder> find_nearest_order(const TableSchema& table, const SelectStmt& select,
                                               SuppliedRows supplied) {
  if (select.order_by.empty() || !select.limit) return std::nullopt;
  const Expr& distance = select.order_by.front().expr;
  const auto* operation = distance.as<BinaryExpr>();
  const auto metric = operation != nullptr ? metric_of(operation->op) : std::nullopt;
  if (!metric || !std::ranges::all_of(select.order_by, ascends_by_expression) || !keeps_rows_apart(select))
    return std::nullopt;

  const uint32_t column = named_position(*operation->left, table_scope(table), supplied);
  const auto nulls = find_nulls(select.order_by, table, supplied);
  if (!nulls || column >= table.columns.size() || table.columns[column].data_type.tag != ValueTag::Vector ||
      expr_contains_aggregate_or_window(distance))
    return std::nullopt;
  return NearestOrder{distance, static_cast<ColumnPosition>(column), *operation->right, *metric, *nulls};
}

std::optional<IndexSearch> plan_index_search(const TableSchema& table, const SelectStmt& select,
                                             const NearestOrder& order, const StatementContext& context) {
  std::optional<Value> query = constant_value(order.target, context);
  if (!query || query->tag() != ValueTag::Vector) return std::nullopt;
  const std::span<const float> vector = query->as_vector();
  const size_t dim = table.columns[order.column].data_type.dimension;
  // Sorting fails for neither of these as an index does.
  if (order.nulls == NearestOrder::LastById && (vector.size() != dim || find_unfit_value(vector, dim)))
    return std::nullopt;
  if (vector.size() != dim)
    throw invalid_value(
        fmt::format("ANN query vector dim {} does not match column dim {}", vector.size(), dim));

  const IndexedColumn* const index = find_indexed_column(table, order.column, order.metric);
  if (index == nullptr) return std::nullopt;
  const auto is_filter = [&](const Expr* part) { return names_filter_values(*part, *index, context); };
  if (select.where_clause && std::ranges::none_of(split_conjuncts(*select.where_clause), is_filter))
    return std::nullopt;
  return IndexSearch{*index, *std::move(query)};
}

std::vector<ColumnFilter> find_column_filters(const IndexedColumn& column, const SelectStmt& select,
                                              const StatementContext& context) {
  std::vector<ColumnFilter> filters;
  if (!select.where_clause) return filters;
  const WhereParts parts(*select.where_clause, column.table, SuppliedRows::of(context));
  for (const ColumnCondition& condition : find_column_conditions(parts.tests, parts.keys, context)) {
    const size_t place = std::ranges::find(column.filters, condition.column) - column.filters.begin();
    if (condition.op != BinOp::Eq || place == column.filters.size()) continue;
    if (auto values = encode_values(column.table.columns[condition.column], condition.values()))
      filters.push_back({place, *std::move(values)});
  }
  return filters;
}

}  // namespace vorlane
