#include "sql/executor/select/page_by_keys.h"

#include <algorithm>
#include <utility>

#include "base/error.h"
#include "sql/encoding/key_codec.h"
#include "sql/eval/shortcuts.h"
#include "sql/executor/keep_columns.h"
#include "sql/executor/scan/scan_table.h"
#include "sql/planner/output_columns.h"
#include "sql/planner/table_select.h"
#include "sql/tree/expr_traits.h"
#include "sql/tree/walk.h"

namespace vorlane {
namespace {

// The columns of joined tables, by the names that a block may use.
class JoinedColumns {
 public:
  JoinedColumns(const JoinPlan& plan, SuppliedRows supplied)
      : plan_(plan), supplied_(supplied), scope_(scope_of_items(plan.sources)) {
    for (const JoinPlan::Source& source : plan.sources)
      for (const SourceColumn& column : source.columns) names_.push_back(column.name);
  }

  // The order without names from the select list, which will change. Nothing when they mean no columns.
  std::optional<std::vector<OrderByItem>> find_order(const SelectStmt& select) const {
    std::vector<OrderByItem> order_by = select.order_by;
    for (OrderByItem& item : order_by) {
      if (!item.output_name && !item.output_ordinal) continue;
      const uint32_t column = find_sorted_column(item, select, scope_, supplied_);
      auto name = column < scope_.size() ? name_of(column) : std::nullopt;
      if (!name) return std::nullopt;
      item = {.expr = *std::move(name), .descending = item.descending, .nulls_first = item.nulls_first};
    }
    return order_by;
  }

  // Nothing where the block cannot name it, as when a view hides it.
  std::optional<Expr> name_of(uint32_t column) const {
    Expr name = ColumnExpr{names_[column]};
    return named_position(name, scope_, supplied_) == column ? std::optional(std::move(name)) : std::nullopt;
  }

  // Whether only the select list reads the column, and its values may be long.
  bool can_wait(const JoinPlan::Source& source, ColumnPosition position) const {
    return !std::ranges::binary_search(plan_.decisive, source.first_column + position) &&
           !source.table->is_key_column(position) &&
           form_of(source.table->columns[position].data_type.tag) >= Column::Texts;
  }

 private:
  const JoinPlan& plan_;
  const SuppliedRows supplied_;
  const ColumnScope scope_;
  std::vector<std::string> names_;
};

// What the block reads of a table.
std::vector<ColumnPosition> find_output(const JoinPlan& plan, const JoinPlan::Source& source) {
  std::vector<ColumnPosition> positions;
  for (const uint32_t column : plan.output)
    if (column - source.first_column < source.columns.size())
      positions.push_back(static_cast<ColumnPosition>(column - source.first_column));
  return positions;
}

}  // namespace

std::optional<PageByKeys> PageByKeys::find(const QueryContext& queries, const SelectStmt& select,
                                           const JoinPlan& plan) {
  if (!Shortcuts::first_rows) return std::nullopt;
  const auto is_table = [](const JoinPlan::Source& source) { return source.table != nullptr; };
  if (!select.limit || !keeps_rows_apart(select) || plan.result_may_fail ||
      any_child(select.columns, expr_has_subquery) || !std::ranges::all_of(plan.sources, is_table))
    return std::nullopt;
  const SuppliedRows supplied = SuppliedRows::of(queries.context);
  const JoinedColumns columns(plan, supplied);
  auto order_by = columns.find_order(select);
  if (!order_by) return std::nullopt;

  PageByKeys page(queries);
  page.keys_ = {.from = select.from,
                .joins = select.joins,
                .where_clause = select.where_clause,
                .order_by = *std::move(order_by),
                .limit = select.limit,
                .offset = select.offset};
  const auto add_keys = [&](const JoinPlan::Source& source, std::span<const ColumnPosition> positions) {
    for (const ColumnPosition position : positions) {
      auto name = columns.name_of(source.first_column + position);
      if (!name) return false;
      page.keys_.columns.push_back({.kind = SelectColumn::Expression, .expr = *std::move(name)});
    }
    return true;
  };
  for (const JoinPlan::Source& source : plan.sources) {
    std::vector<ColumnPosition> wanted = find_output(plan, source);
    const auto can_wait = [&](ColumnPosition position) { return columns.can_wait(source, position); };
    const bool is_fetched = std::ranges::any_of(wanted, can_wait);
    const size_t first_key = page.keys_.columns.size();
    for (size_t i = 0; i < wanted.size(); ++i)
      page.origins_.push_back(is_fetched ? Origin{page.fetched_.size(), wanted[i]}
                                         : Origin{std::nullopt, first_key + i});
    if (!add_keys(source, is_fetched ? source.table->primary_key : wanted)) return std::nullopt;
    if (is_fetched)
      page.fetched_.push_back({std::make_unique<const TableRead>(
                                   *source.table, WantedRows{.columns = std::move(wanted)}, supplied),
                               first_key});
  }
  return page.fetched_.empty() ? std::nullopt : std::optional(std::move(page));
}

void PageByKeys::hand_to(const ColumnRows& keys, const BatchSink& sink) const {
  keys.hand_to([&](Batch& batch) {
    std::vector<ColumnRows> fetched;
    for (const Fetched& table : fetched_) fetched.push_back(fetch(table, batch));
    Batch joined{.size = batch.size, .columns = {}, .rows = batch.rows};
    for (const Origin& origin : origins_)
      joined.columns.push_back(origin.fetched ? fetched[*origin.fetched].column(origin.position)
                                              : batch.columns[origin.position]);
    return sink(joined);
  });
}

// A row for each place of the batch. An outer join may have left the table without one.
ColumnRows PageByKeys::fetch(const Fetched& table, const Batch& keys) const {
  const TableSchema& schema = table.read->table();
  RowKeys row_keys;
  std::vector<uint32_t> numbers;
  for (size_t place = 0; place < keys.size; ++place) {
    if (keys.columns[table.first_key].is_null(place)) {
      numbers.push_back(UINT32_MAX);
      continue;
    }
    numbers.push_back(static_cast<uint32_t>(row_keys.size()));
    std::string& key = row_keys.emplace_back();
    for (size_t part = 0; part < schema.primary_key.size(); ++part)
      encode_key_value(keys.columns[table.first_key + part].at(place), key);
  }
  const size_t count = row_keys.size();
  TableScan scan(queries_.txn, *table.read,
                 {.path = {.kind = AccessPath::ListedRows,
                           .row_keys = std::move(row_keys),
                           .answered = Answered::all()}},
                 queries_.context);
  ColumnRows rows = keep_columns([&](const BatchSink& sink) { scan.hand_to(sink); }, schema.columns.size(),
                                 table.read->decoded().columns());
  VORLANE_CHECK(rows.size() == count, "a joined row is not in its table");
  Row none(schema.columns.size());
  rows.append_row(none);
  std::ranges::replace(numbers, UINT32_MAX, static_cast<uint32_t>(count));
  return rows.take(numbers);
}

}  // namespace vorlane
