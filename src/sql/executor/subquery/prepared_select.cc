#include "sql/executor/subquery/prepared_select.h"

#include <algorithm>
#include <utility>

#include "sql/executor/select/row_window.h"
#include "sql/executor/select/source_name.h"
#include "sql/planner/access_path.h"
#include "sql/planner/column_condition.h"
#include "sql/planner/output_columns.h"
#include "sql/planner/safe_condition.h"
#include "sql/planner/table_columns.h"
#include "sql/planner/table_select.h"
#include "sql/schema/table_scope.h"
#include "sql/tree/expr_traits.h"
#include "sql/tree/walk.h"

namespace vorlane {
namespace {

bool is_wildcard_or_literal(const SelectColumn& column) {
  return column.kind != SelectColumn::Expression || column.expr.as<LiteralExpr>();
}

// An INTEGER in GROUP BY is the position of a column only where it was written as one.
void prepare_group_key(Expr& key, SubquerySlots& slots) {
  if (key.as<LiteralExpr>()) return;
  slots.prepare(key);
  if (auto* result = key.as<LiteralExpr>()) key = BoundColumnExpr{std::move(result->value)};
}

void prepare_columns(std::vector<SelectColumn>& columns, SubquerySlots& slots) {
  for (SelectColumn& column : columns) {
    if (column.kind != SelectColumn::Expression || !expr_has_subquery(column.expr)) continue;
    column.alias = output_name(column);
    slots.prepare(column.expr);
  }
}

void prepare_having(SelectStmt& select, const ColumnScope& scope, SubquerySlots& slots) {
  if (!select.having || !expr_has_subquery(*select.having)) return;
  slots.prepare(*select.having);
  // With slots it can only be evaluated over the rows of the source.
  expand_aliases(*select.having, select.columns, scope);
}

// What names a column of the output is never evaluated.
void prepare_order(std::vector<OrderByItem>& items, SubquerySlots& slots) {
  for (OrderByItem& item : items)
    if (item.output_name || item.output_ordinal)
      item.expr = Expr();
    else
      slots.prepare(item.expr);
}

// How many rows the block wants of the table, if a tree has them in its order. Nothing: it comes to all.
std::optional<uint64_t> count_wanted_rows(const QueryContext& queries, const SelectStmt& select,
                                          const TableSchema& table) {
  const bool is_apart = keeps_rows_apart(select);
  if (!select.limit && is_apart) return std::nullopt;
  if (!select.limit || !is_apart) return UINT64_MAX;
  if (!select.order_by.empty()) {
    const uint32_t sorted = find_sorted_column(select.order_by.front(), select, table_scope(table),
                                               SuppliedRows::of(queries.context));
    if (sorted >= table.columns.size() || !has_tree_by(table, static_cast<ColumnPosition>(sorted)))
      return UINT64_MAX;
  }
  return RowWindow(select.offset, select.limit, queries.context).end();
}

}  // namespace

bool contains_subquery(const SelectStmt& select) {
  return any_child(select.columns, expr_has_subquery) || any_child(select.where_clause, expr_has_subquery) ||
         any_child(select.group_by, expr_has_subquery) || any_child(select.having, expr_has_subquery) ||
         any_child(select.order_by, expr_has_subquery) || any_child(select.limit, expr_has_subquery) ||
         any_child(select.offset, expr_has_subquery);
}

bool is_simple_block(const SelectStmt& select) { return select.joins.empty() && !contains_subquery(select); }

bool keeps_first_row(const SelectStmt& block) {
  const auto* limit = block.limit ? block.limit->as<LiteralExpr>() : nullptr;
  const bool has_room = !block.limit || (limit != nullptr && limit->value.tag() == ValueTag::Integer &&
                                         limit->value.as_integer() > 0);
  return has_room && !block.offset && block.group_by.empty() && !block.having && block.order_by.empty();
}

bool computes_nothing(const SelectStmt& block) {
  return std::ranges::all_of(block.columns, [](const SelectColumn& column) {
    return !is_wildcard(column) && (column.expr.as<LiteralExpr>() || is_name(column.expr));
  });
}

bool only_filters(const SelectStmt& block) {
  return keeps_first_row(block) && std::ranges::all_of(block.columns, is_wildcard_or_literal);
}

TablePtr find_only_table(const QueryContext& queries, const SelectStmt& block) {
  return block.from.is_named() && is_simple_block(block) ? find_source_table(queries, block.from.name)
                                                         : nullptr;
}

PreparedSelect::PreparedSelect(const QueryContext& queries, SelectStmt block, const ColumnScope& scope,
                               const TableSchema* table)
    : select(std::move(block)),
      scope_(scope),
      known_(table != nullptr ? known_columns(*table) : std::vector<KnownColumn>()),
      supplied_(SuppliedRows::of(queries.context)) {
  const bool may_vary = any_expr(select, varies_by_call);
  const OuterRow row(scope, select, known_);
  SubquerySlots made(queries, row);
  if (select.where_clause && table != nullptr)
    made.prepare_where(*select.where_clause, *table, count_wanted_rows(queries, select, *table));
  else if (select.where_clause)
    made.prepare_part(*select.where_clause);
  prepare_columns(select.columns, made);
  for (Expr& key : select.group_by) prepare_group_key(key, made);
  prepare_having(select, scope, made);
  prepare_order(select.order_by, made);
  slots = made.share();
  searched = made.searched();
  if (!slots.empty()) take_plain_condition();
  lasts = may_vary ? Lasts::OneRun : made.lasts();
}

void PreparedSelect::take_plain_condition() {
  const auto plain = take_plain_conditions(select.where_clause, scope_, known_, supplied_);
  if (!plain) return;
  std::vector<Expr> parts;
  for (const std::optional<Expr>& condition : {std::exchange(plain_condition, std::nullopt), plain})
    if (condition)
      for (const Expr* part : split_conjuncts(*condition))
        if (std::ranges::count(parts, *part) == 0) parts.push_back(*part);
  plain_condition = conjoin(std::move(parts));
}

std::shared_ptr<const PreparedSelect> PreparedSelect::with_block(SelectStmt narrower) const {
  auto prepared = std::make_shared<PreparedSelect>(*this);
  prepared->select = std::move(narrower);
  prepared->take_plain_condition();
  return prepared;
}

std::shared_ptr<const PreparedSelect> PreparedSelect::with_sets(const QueryContext& queries) const {
  auto prepared = std::make_shared<PreparedSelect>(*this);
  replace_by_sets(queries, std::exchange(prepared->searched, {}), *prepared->select.where_clause);
  prepared->take_plain_condition();
  return prepared;
}

SelectStmt PreparedSelect::with_whole_where() const {
  SelectStmt whole = select;
  if (plain_condition)
    whole.where_clause = whole.where_clause
                             ? binary(*plain_condition, BinOp::And, *std::move(whole.where_clause))
                             : plain_condition;
  return whole;
}

SlotQueries PreparedSelect::slots_of(const Expr& expr) const {
  SlotQueries read;
  any_expr(expr, [&](const Expr& node) {
    const auto* input = node.as<InputRefExpr>();
    if (input != nullptr && input->index >= kFirstInputSlot)
      read.push_back(slots[input->index - kFirstInputSlot]);
    return false;
  });
  return read;
}

}  // namespace vorlane
