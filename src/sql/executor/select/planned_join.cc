#include "sql/executor/select/planned_join.h"

#include <algorithm>
#include <utility>

#include "base/ascii.h"
#include "base/sort.h"
#include "sql/executor/join/join.h"
#include "sql/executor/select/derived_table.h"
#include "sql/executor/select/from.h"
#include "sql/executor/select/view.h"
#include "sql/planner/replace_columns.h"
#include "sql/planner/safe_condition.h"
#include "sql/planner/table_columns.h"
#include "sql/tree/expr_traits.h"

namespace vorlane {
namespace {

// Whether the item, or its condition, is made anew for each row of those before it.
bool reads_joined_row(const JoinClause& join) {
  return join.source.args || join.source.is_lateral() ||
         (join.on_clause && expr_has_subquery(*join.on_clause));
}

// Finds out what the items of FROM are. Tables are not read yet.
class SourceOpener {
 public:
  SourceOpener(const QueryContext& queries, const SelectStmt& select) : queries_(queries) {
    open(select.from);
    for (const JoinClause& join : select.joins) open(join.source);
  }

  std::vector<JoinSource> take() && { return std::move(sources_); }

 private:
  void open(const FromItem& item) {
    const bool is_table = item.subquery ? add_filter(item, as_filter(queries_, *item.subquery))
                                        : item.is_named() && add_named(item);
    if (!is_table) add_rows(qualified(load_source(queries_, item)));
  }

  // False when the name means neither a table nor a view that is like one.
  bool add_named(const FromItem& item) {
    const NamedSource source = find_source(queries_, item.name);
    if (const auto* table = std::get_if<TablePtr>(&source)) {
      add_table(item, *table, std::nullopt);
      return true;
    }
    const auto* view = std::get_if<ViewPtr>(&source);
    return view != nullptr && add_filter(item, as_filter(queries_, **view));
  }

  bool add_filter(const FromItem& item, const std::optional<FilterView>& plain) {
    if (!plain || !only_leaves_out_rows(plain->filter)) return false;
    add_table(item, plain->table, plain->filter.where_clause);
    return true;
  }

  // And by a condition that can stand beside others.
  static bool only_leaves_out_rows(const SelectStmt& filter) {
    return filter.columns[0].kind == SelectColumn::AllColumns &&
           (!filter.where_clause || gives_boolean(*filter.where_clause));
  }

  void add_table(const FromItem& item, TablePtr table, std::optional<Expr> where) {
    Relation relation = qualified({ascii_lower(item.qualifier()), Relation(source_columns(*table))});
    add({std::move(table), std::move(where), {}, std::move(relation.columns)});
  }

  void add_rows(Relation relation) {
    add({nullptr, std::nullopt, std::move(relation.rows), std::move(relation.columns)});
  }

  void add(JoinSource source) {
    source.first_column = width_;
    width_ += static_cast<uint32_t>(source.columns.size());
    sources_.push_back(std::move(source));
  }

  const QueryContext& queries_;
  std::vector<JoinSource> sources_;
  uint32_t width_ = 0;
};

size_t place_in(const std::vector<uint32_t>& layout, uint32_t position) {
  return std::ranges::lower_bound(layout, position) - layout.begin();
}

}  // namespace

std::optional<PlannedJoin> PlannedJoin::make(const QueryContext& queries, const SelectStmt& select) {
  if (std::ranges::any_of(select.joins, reads_joined_row)) return std::nullopt;
  std::vector<JoinSource> sources = SourceOpener(queries, select).take();
  std::vector<std::vector<SourceColumn>> columns;
  for (const JoinSource& source : sources) columns.push_back(source.columns);
  const auto expect_rows = [&](uint32_t source, const std::vector<Expr>& conditions) {
    return expect_source_rows(queries, sources[source], conditions);
  };
  auto plan = plan_join(select, columns, expect_rows, queries.context);
  if (!plan) return std::nullopt;
  return PlannedJoin(queries, std::move(sources), *std::move(plan));
}

PlannedJoin::PlannedJoin(const QueryContext& queries, std::vector<JoinSource> sources, JoinPlan plan)
    : queries_(queries), sources_(std::move(sources)), plan_(std::move(plan)) {
  for (const JoinSource& source : sources_)
    for (uint32_t i = 0; i < source.columns.size(); ++i)
      if (std::ranges::binary_search(plan_.steps.back().columns, source.first_column + i))
        columns_.push_back(source.columns[i]);
}

void PlannedJoin::run(const BatchSink& batch_sink) {
  const RowSink sink = as_row_sink(batch_sink);
  read_join_sources(queries_, plan_, sources_);
  PackedRows rows = std::move(sources_[plan_.steps.front().source].rows);
  const size_t last = plan_.steps.size() - 1;
  for (size_t step = 1; step < last; ++step) {
    PackedRows joined(plan_.steps[step].columns.size());
    run_step(step, rows, append_to(joined));
    rows = std::move(joined);
  }
  if (!plan_.has_row_numbers) return run_step(last, rows, sink);

  std::vector<Row> joined;
  run_step(last, rows, append_to(joined));
  restore_order(joined);
  sink(joined);
}

const std::vector<uint32_t>& PlannedJoin::layout_before(size_t step) const {
  // The first source comes as it was read.
  return step == 1 ? plan_.sources[plan_.steps.front().source].columns : plan_.steps[step - 1].columns;
}

void PlannedJoin::run_step(size_t number, const PackedRows& left, const RowSink& sink) {
  const JoinPlan::Step& step = plan_.steps[number];
  const std::vector<uint32_t>&left_layout = layout_before(number),
        &right_layout = plan_.sources[step.source].columns;
  // The place of a column in a left row with a right row behind it.
  const auto place_of = [&](uint32_t position) {
    const bool is_left = std::ranges::binary_search(left_layout, position);
    return static_cast<uint32_t>(is_left ? place_in(left_layout, position)
                                         : left_layout.size() + place_in(right_layout, position));
  };
  JoinSpec spec{step.type, {}};
  for (const uint32_t position : step.columns) spec.columns.push_back(place_of(position));
  std::optional<Expr> condition = step.condition;
  if (condition)
    replace_columns(*condition, [&](const InputRefExpr& column) {
      return InputRefExpr{place_of(column.index), column.collation};
    });
  const ColumnScope no_names;
  join_rows(left, sources_[step.source].rows, spec, condition, {queries_.context, no_names}, sink);
  sources_[step.source].rows = PackedRows();
}

// The last columns are the numbers of the rows from which each row was made.
void PlannedJoin::restore_order(std::vector<Row>& rows) const {
  const size_t count = sources_.size();
  const auto comes_first = [count](const Row& a, const Row& b) {
    for (size_t i = a.size() - count; i < a.size(); ++i)
      if (a[i].as_integer() != b[i].as_integer()) return a[i].as_integer() < b[i].as_integer();
    return false;
  };
  stable_sort_by_moving(rows, comes_first, queries_.cancel());
  for (Row& row : rows) row.resize(row.size() - count);
}

}  // namespace vorlane
