#include "sql/executor/select/plain_filter.h"

#include <algorithm>

#include "base/ascii.h"
#include "sql/eval/bind_names.h"
#include "sql/executor/select/source_name.h"
#include "sql/executor/select/view.h"
#include "sql/planner/access_path.h"
#include "sql/planner/output_columns.h"
#include "sql/planner/safe_condition.h"
#include "sql/planner/table_columns.h"
#include "sql/schema/table_scope.h"
#include "sql/tree/expr_traits.h"
#include "sql/tree/walk.h"

namespace vorlane {
namespace {

bool is_star(const std::vector<SelectColumn>& columns) {
  return columns.size() == 1 && columns[0].kind == SelectColumn::AllColumns;
}

const Text* plain_column(const SelectColumn& column) {
  const auto* plain = column.expr.as<ColumnExpr>();
  return column.kind == SelectColumn::Expression && plain != nullptr ? &plain->name : nullptr;
}

// Whether they are different columns of the table.
bool are_plain(const std::vector<SelectColumn>& columns) {
  for (size_t i = 0; i < columns.size(); ++i) {
    const Text* name = plain_column(columns[i]);
    if (name == nullptr) return false;
    for (size_t k = 0; k < i; ++k)
      if (*plain_column(columns[k]) == *name) return false;
  }
  return true;
}

// Takes the names in a block over a filter for those of the filter's table.
class FilterNames {
 public:
  FilterNames(const SelectStmt& filter, const TableSchema& table, std::string_view qualifier)
      : filter_(filter), table_(table), qualifier_(qualifier) {}

  // The block is of no use after false: some name in it may mean anything else than a column that the filter
  // gives.
  bool translate(SelectStmt& block) {
    for (SelectColumn& column : block.columns)
      if (!keep_output_name(column, block.columns)) return false;
    const bool reads_other = any_child(block, [this](auto& child) { return means_other(child, false); });
    return !reads_other && !(has_translated_ && is_hidden_);
  }

 private:
  static bool has_own_name(const SelectColumn& column) {
    return !column.alias || equals_ignore_case(*column.alias, *plain_column(column));
  }

  const SelectColumn* find_given(std::string_view name) const {
    const SelectColumn* found = nullptr;
    for (const SelectColumn& column : filter_.columns) {
      if (!equals_ignore_case(column.alias ? std::string_view(*column.alias) : plain_column(column)->view(),
                              name))
        continue;
      if (found != nullptr) return nullptr;
      found = &column;
    }
    return found;
  }

  // The result calls a column as the block does.
  bool keep_output_name(SelectColumn& column, const std::vector<SelectColumn>& columns) const {
    const auto has_other_name = [&](const Expr& expr) {
      const auto* name = expr.as<ColumnExpr>();
      const auto* qualified = expr.as<QualifiedColumnExpr>();
      if (name == nullptr && qualified == nullptr) return false;
      const SelectColumn* given = find_given(name != nullptr ? name->name.view() : qualified->column.view());
      return given != nullptr && !has_own_name(*given);
    };
    if (column.kind != SelectColumn::Expression || column.alias || !any_expr(column.expr, has_other_name))
      return true;
    std::string name = output_name(column);
    if (find_by_alias(columns, name) != nullptr) return false;
    column.alias = std::move(name);
    return true;
  }

  // Names in subqueries may mean the tables there.
  template <class Node>
  bool means_other(Node& node, bool is_inner) {
    if constexpr (std::is_same_v<Node, Expr>) {
      if (const auto* column = node.template as<ColumnExpr>()) {
        const SelectColumn* given = find_given(column->name.view());
        if (given == nullptr) return !is_inner || table_.find_column(column->name);
        if (has_own_name(*given)) return false;
        node = Expr(given->expr);
        return is_inner;
      }
      if (const auto* column = node.template as<QualifiedColumnExpr>()) {
        if (!equals_ignore_case(column->table, qualifier_)) return !is_inner;
        const SelectColumn* given = find_given(column->column.view());
        if (given == nullptr || has_own_name(*given)) return given == nullptr;
        node = QualifiedColumnExpr{column->table, *plain_column(*given)};
        has_translated_ |= is_inner;
        return false;
      }
    } else {
      is_inner = true;
      if constexpr (std::is_same_v<Node, SelectStmt>)
        for (size_t source = 0; source <= node.joins.size(); ++source)
          is_hidden_ |= equals_ignore_case(from_item(node, source).qualifier(), qualifier_);
    }
    return any_child(node, [&](auto& child) { return means_other(child, is_inner); });
  }

  const SelectStmt& filter_;
  const TableSchema& table_;
  const std::string_view qualifier_;
  bool has_translated_ = false;  // a name in a subquery,
  bool is_hidden_ = false;       // where a source may have the same qualifier
};

// A block that only leaves out rows and columns of what it reads. Null: it does more.
const SelectStmt* find_plain_filter(const SelectQuery& query) {
  const auto* block = query.ctes.empty() ? query.body.as<SelectStmt>() : nullptr;
  if (block == nullptr || !block->from.is_named()) return nullptr;
  const bool is_plain = block->joins.empty() && block->group_by.empty() && !block->having &&
                        !block->distinct && block->order_by.empty() && !block->limit && !block->offset &&
                        (is_star(block->columns) || are_plain(block->columns)) &&
                        !any_child(*block, expr_has_subquery);
  return is_plain ? block : nullptr;
}

bool has_columns(const TableSchema& table, const std::vector<SelectColumn>& columns) {
  return std::ranges::all_of(columns, [&](const SelectColumn& column) {
    const auto* plain = column.expr.as<ColumnExpr>();
    return plain == nullptr || table.find_column(plain->name);
  });
}

// Whether names in a filter would come to mean OLD or NEW outside of its view.
bool reads_trigger_rows(const SelectStmt& filter, const StatementContext& context) {
  const SuppliedRows supplied = SuppliedRows::of(context);
  return supplied.old_and_new && any_expr(filter, [&](const Expr& expr) { return supplied.have(expr); });
}

// Whether it drops rows by a condition that never fails, and leaves the others in the order of their keys.
bool keeps_key_order(const SelectStmt& filter, const TableSchema& table, const StatementContext& context) {
  const std::optional<Expr>& where = filter.where_clause;
  return !where ||
         (is_safe_condition(*where) && follows_key_order(plan_table_access(table, &*where, context), table));
}

std::optional<StoredSource> find_source_of_view(const QueryContext& queries, const ViewDef& view) {
  const SelectStmt* const filter = view.columns.empty() ? find_plain_filter(parsed_query(view)) : nullptr;
  if (filter == nullptr || reads_trigger_rows(*filter, queries.context)) return std::nullopt;
  TablePtr table = find_source_table(StoredTextCatalog(queries.catalog).get(), filter->from.name);
  if (table == nullptr || !has_columns(*table, filter->columns)) return std::nullopt;
  return StoredSource{std::move(table), filter};
}

std::optional<StoredSource> find_source_of_query(const QueryContext& queries, const DerivedTable& derived) {
  const SelectStmt* const filter = derived.lateral ? nullptr : find_plain_filter(derived.query);
  TablePtr table = filter != nullptr ? find_source_table(queries, filter->from.name) : nullptr;
  if (table == nullptr || !has_columns(*table, filter->columns)) return std::nullopt;
  return StoredSource{std::move(table), filter};
}

// The rows behind the item, in whatever order.
std::optional<StoredSource> find_rows(const QueryContext& queries, const FromItem& item) {
  if (item.subquery) return find_source_of_query(queries, *item.subquery);
  if (!item.is_named()) return std::nullopt;
  const NamedSource source = find_source(queries, item.name);
  if (const auto* table = std::get_if<TablePtr>(&source)) return StoredSource{*table};
  const auto* view = std::get_if<ViewPtr>(&source);
  return view != nullptr ? find_source_of_view(queries, **view) : std::nullopt;
}

bool is_safe_over(const TableSchema& table, Expr condition) {
  bind_names(condition, table_scope(table), {});
  return is_safe_condition(condition, known_columns(table));
}

// Whether AND takes the condition of a filter as it stands. A name alone is safe only where it means a
// BOOLEAN.
bool can_stand_in_and(const TableSchema& table, const Expr& condition) {
  return gives_boolean(condition) || (condition.as<ColumnExpr>() && is_safe_over(table, condition));
}

// What a filter gives of the table, by its names. The other columns have none.
std::vector<SourceColumn> given_columns(const TableSchema& table, const SelectStmt& filter) {
  std::vector<SourceColumn> columns = source_columns(table);
  if (is_star(filter.columns)) return columns;
  for (SourceColumn& column : columns) column.name.clear();
  for (const SelectColumn& given : filter.columns)
    columns[*table.find_column(*plain_column(given))].name = output_name(given);
  return columns;
}

}  // namespace

std::optional<StoredSource> find_stored_source(const QueryContext& queries, const FromItem& item) {
  auto source = find_rows(queries, item);
  if (!source || !item.subquery || item.subquery->is_only_entry) return source;
  if (!keeps_key_order(*source->filter, *source->table, queries.context)) return std::nullopt;
  source->order = RowOrder::OfKey;
  return source;
}

std::optional<JoinItem> find_joined_table(const QueryContext& queries, const SelectStmt& block,
                                          const FromItem& item) {
  auto source = find_rows(queries, item);  // a join reads its tables in the order of their keys
  if (!source) return std::nullopt;
  const SelectStmt* const filter = source->filter;
  if (filter == nullptr)
    return JoinItem{JoinItem::Table, qualified(item, source_columns(*source->table)), source->table};
  if ((filter->where_clause && !can_stand_in_and(*source->table, *filter->where_clause)) ||
      (!is_star(filter->columns) && has_wildcard(block)))
    return std::nullopt;
  return JoinItem{JoinItem::Table, qualified(item, given_columns(*source->table, *filter)), source->table,
                  filter->where_clause};
}

std::optional<SelectStmt> merge_filter(const SelectStmt& filter, const TableSchema& table,
                                       std::string_view name, const SelectStmt& block) {
  const bool has_both = filter.where_clause && block.where_clause;
  // Of the two, one may fail: then the other is tested first.
  if (has_both && (!can_stand_in_and(table, *filter.where_clause) ||
                   !(is_safe_over(table, *filter.where_clause) || is_safe_condition(*block.where_clause))))
    return std::nullopt;
  const std::string_view qualifier = block.from.alias ? std::string_view(*block.from.alias) : name;
  SelectStmt merged = block;
  if (!is_star(filter.columns)) {
    if (!FilterNames(filter, table, qualifier).translate(merged)) return std::nullopt;
    replace_stars(merged.columns, filter.columns);
  }
  merged.from = {.name = filter.from.name, .alias = std::string(qualifier)};
  if (has_both)
    merged.where_clause =
        binary(*filter.where_clause, BinOp::And, as_truth_value(*std::move(merged.where_clause)));
  else if (filter.where_clause)
    merged.where_clause = filter.where_clause;
  return merged;
}

}  // namespace vorlane
