#include "sql/executor/select/planned_join.h"

#include <algorithm>
#include <utility>

#include "base/ascii.h"
#include "base/sort.h"
#include "sql/executor/join/join.h"
#include "sql/executor/row_evaluator.h"
#include "sql/executor/scan/scan_table.h"
#include "sql/executor/select/from.h"
#include "sql/executor/select/rows.h"
#include "sql/parser/restrict.h"
#include "sql/parser/walk.h"
#include "sql/planner/join_plan.h"
#include "sql/planner/safe_condition.h"
#include "sql/planner/table_columns.h"

namespace vorlane {
namespace {

// An item of FROM: a table that is still to be read, or rows that were made.
struct Source {
  TablePtr table;  // may be null
  std::vector<Row> rows;
};

// Whether the item, or its condition, is made anew for each row of those before it.
bool reads_joined_row(const JoinClause& join) {
  return join.table.args || (join.subquery && join.subquery->lateral) ||
         (join.on_clause && expr_has_subquery(*join.on_clause));
}

// Puts something else in the place of each column.
template <class Replace>
void replace_columns(Expr& expr, Replace&& replace) {
  if (const auto* column = expr.as<InputRefExpr>())
    expr = replace(*column);
  else
    for_each_child(expr, [&](Expr& child) { replace_columns(child, replace); });
}

class PlannedJoin {
 public:
  PlannedJoin(const QueryContext& context, const SelectStmt& select) : context_(context), select_(select) {
    const bool is_named = !select.from_subquery && !select.from_args && !select.from_json_table;
    if (TablePtr table = is_named ? find_source_table(context, select.from) : nullptr)
      add_table(std::move(table), select.from_alias.value_or(select.from));
    else
      add_rows(qualified(load_source(context, select)));
    for (const JoinClause& join : select.joins) {
      if (TablePtr table = join.subquery ? nullptr : find_source_table(context, join.table.name))
        add_table(std::move(table), join.table.alias.value_or(join.table.name));
      else
        add_rows(load_joined_source(context, join));
    }
  }

  std::optional<JoinedRows> run() {
    auto plan = plan_join(select_, columns_, context_.statement);
    if (!plan) return std::nullopt;
    std::vector<Row> rows = read_source(plan->steps.front().source, *plan);
    std::vector<uint32_t> layout = plan->sources[plan->steps.front().source].columns;
    for (size_t step = 1; step < plan->steps.size(); ++step) {
      rows = join(std::move(rows), layout, plan->steps[step], *plan);
      layout = plan->steps[step].columns;
    }
    if (!plan->in_written_order) restore_order(rows);

    JoinedRows joined{{{}, std::move(rows)}, std::move(plan->scope), std::move(plan->where)};
    for (const uint32_t position : layout)
      if (position < width_) joined.relation.columns.push_back(column_at(position));
    return joined;
  }

 private:
  void add_table(TablePtr table, const std::string& qualifier) {
    add(qualified({ascii_lower(qualifier), {}, {source_columns(*table), {}}}), table);
  }
  void add_rows(Relation relation) { add(std::move(relation), nullptr); }

  void add(Relation relation, TablePtr table) {
    first_column_.push_back(width_);
    width_ += static_cast<uint32_t>(relation.columns.size());
    columns_.push_back(std::move(relation.columns));
    sources_.push_back({std::move(table), std::move(relation.rows)});
  }

  const SourceColumn& column_at(uint32_t position) const {
    const auto source = std::ranges::upper_bound(first_column_, position) - first_column_.begin() - 1;
    return columns_[source][position - first_column_[source]];
  }

  // The rows of a source that meet its conditions, in the columns that the plan reads.
  std::vector<Row> read_source(uint32_t source, const JoinPlan& plan) {
    const JoinPlan::Source& planned = plan.sources[source];
    std::vector<uint32_t> columns;
    for (const uint32_t position : planned.columns)
      if (position < width_) columns.push_back(position - first_column_[source]);

    std::vector<Row> rows = sources_[source].table != nullptr ? scan(source, planned.conditions, columns)
                                                              : take(source, planned.conditions, columns);
    if (!plan.in_written_order)
      for (size_t i = 0; i < rows.size(); ++i) rows[i].push_back(Value::integer(static_cast<int64_t>(i)));
    return rows;
  }

  std::vector<Row> scan(uint32_t source, std::vector<Expr> conditions, const std::vector<uint32_t>& columns) {
    const TableSchema& table = *sources_[source].table;
    std::optional<Expr> where;
    if (!conditions.empty()) {
      where = conjoin(std::move(conditions));
      // Indexes are recognised by the names of their columns.
      replace_columns(*where, [&](const InputRefExpr& column) {
        return ColumnExpr{ascii_lower(table.columns[column.index - first_column_[source]].name)};
      });
    }
    std::vector<Row> rows;
    scan_table(context_.txn, table,
               {.where = where ? &*where : nullptr,
                .columns = std::vector<ColumnPosition>(columns.begin(), columns.end()),
                .in_key_order = true},
               context_.statement, [&](std::string_view, Row& row) { rows.push_back(narrow(row, columns)); });
    return rows;
  }

  std::vector<Row> take(uint32_t source, std::vector<Expr> conditions, const std::vector<uint32_t>& columns) {
    std::vector<Row> rows = std::move(sources_[source].rows);
    if (!conditions.empty()) {
      Expr condition = conjoin(std::move(conditions));
      replace_columns(condition, [&](const InputRefExpr& column) {
        return InputRefExpr{column.index - first_column_[source], column.collation};
      });
      filter_rows(rows, condition, evaluate_);
    }
    if (columns.size() < columns_[source].size())
      for (Row& row : rows) row = narrow(row, columns);
    return rows;
  }

  static Row narrow(Row& row, const std::vector<uint32_t>& columns) {
    Row kept;
    kept.reserve(columns.size());
    for (const uint32_t column : columns) kept.push_back(std::move(row[column]));
    return kept;
  }

  std::vector<Row> join(std::vector<Row> left, const std::vector<uint32_t>& left_layout,
                        const JoinPlan::Step& step, const JoinPlan& plan) {
    const std::vector<uint32_t>& right_layout = plan.sources[step.source].columns;
    // Places in a left row and the right row behind it.
    const auto place_of = [&](uint32_t position) {
      const auto found = std::ranges::lower_bound(left_layout, position);
      if (found != left_layout.end() && *found == position)
        return static_cast<uint32_t>(found - left_layout.begin());
      return static_cast<uint32_t>(left_layout.size() +
                                   (std::ranges::lower_bound(right_layout, position) - right_layout.begin()));
    };
    JoinSpec spec{.type = step.type, .left_width = left_layout.size(), .right_width = right_layout.size()};
    for (const uint32_t position : step.columns) spec.columns.push_back(place_of(position));
    std::optional<Expr> condition = step.condition;
    if (condition)
      replace_columns(*condition, [&](const InputRefExpr& column) {
        return InputRefExpr{place_of(column.index), column.collation};
      });
    std::vector<Row> right = read_source(step.source, plan);
    return join_rows(std::move(left), std::move(right), spec, condition, evaluate_);
  }

  // The last columns are the numbers of the rows from which each row was made.
  void restore_order(std::vector<Row>& rows) const {
    const size_t count = sources_.size();
    const auto comes_first = [count](const Row& a, const Row& b) {
      const size_t begin = a.size() - count;
      for (size_t i = begin; i < a.size(); ++i)
        if (a[i].as_integer() != b[i].as_integer()) return a[i].as_integer() < b[i].as_integer();
      return false;
    };
    stable_sort_by_moving(rows, comes_first, context_.cancel());
    for (Row& row : rows) row.resize(row.size() - count);
  }

  const QueryContext& context_;
  const SelectStmt& select_;
  const ColumnScope no_names_;  // the plan's conditions know their columns by position
  const RowEvaluator evaluate_{context_.statement, no_names_};
  std::vector<Source> sources_;
  std::vector<std::vector<SourceColumn>> columns_;  // of each source
  std::vector<uint32_t> first_column_;              // of each source, its position in a row of all
  uint32_t width_ = 0;                              // of a row of all sources
};

}  // namespace

std::optional<JoinedRows> join_as_planned(const QueryContext& context, const SelectStmt& select) {
  if (std::ranges::any_of(select.joins, reads_joined_row)) return std::nullopt;
  return PlannedJoin(context, select).run();
}

}  // namespace vorlane
