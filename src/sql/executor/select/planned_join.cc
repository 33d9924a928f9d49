#include "sql/executor/select/planned_join.h"

#include <algorithm>
#include <utility>

#include "base/ascii.h"
#include "base/sort.h"
#include "sql/executor/join/join.h"
#include "sql/executor/row_evaluator.h"
#include "sql/executor/select/from.h"
#include "sql/executor/select/join_reader.h"
#include "sql/parser/restrict.h"
#include "sql/planner/join_plan.h"
#include "sql/planner/replace_columns.h"
#include "sql/planner/table_columns.h"

namespace vorlane {
namespace {

// Whether the item, or its condition, is made anew for each row of those before it.
bool reads_joined_row(const JoinClause& join) {
  return join.table.args || (join.subquery && join.subquery->lateral) ||
         (join.on_clause && expr_has_subquery(*join.on_clause));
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
    auto plan = plan_join(select_, columns_of_sources(), context_.statement);
    if (!plan) return std::nullopt;
    read_join_sources(context_, *plan, sources_);
    std::vector<Row> rows = std::move(sources_[plan->steps.front().source].rows);
    std::vector<uint32_t> layout = plan->sources[plan->steps.front().source].columns;
    for (size_t step = 1; step < plan->steps.size(); ++step) {
      rows = join(std::move(rows), layout, plan->steps[step], *plan);
      layout = plan->steps[step].columns;
    }
    if (!plan->in_written_order) restore_order(rows);

    JoinedRows joined{{{}, std::move(rows)}, std::move(plan->scope), std::move(plan->where)};
    for (const JoinSource& source : sources_)
      for (uint32_t i = 0; i < source.columns.size(); ++i)
        if (std::ranges::binary_search(layout, source.first_column + i))
          joined.relation.columns.push_back(source.columns[i]);
    return joined;
  }

 private:
  void add_table(TablePtr table, const std::string& qualifier) {
    add(qualified({ascii_lower(qualifier), {}, {source_columns(*table), {}}}), table);
  }
  void add_rows(Relation relation) { add(std::move(relation), nullptr); }

  void add(Relation relation, TablePtr table) {
    const auto width = static_cast<uint32_t>(relation.columns.size());
    sources_.push_back({std::move(table), std::move(relation.rows), std::move(relation.columns), width_});
    width_ += width;
  }

  std::vector<std::vector<SourceColumn>> columns_of_sources() const {
    std::vector<std::vector<SourceColumn>> columns;
    for (const JoinSource& source : sources_) columns.push_back(source.columns);
    return columns;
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
    return join_rows(std::move(left), std::move(sources_[step.source].rows), spec, condition, evaluate_);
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
  std::vector<JoinSource> sources_;
  uint32_t width_ = 0;  // of a row of all sources
};

}  // namespace

std::optional<JoinedRows> join_as_planned(const QueryContext& context, const SelectStmt& select) {
  if (std::ranges::any_of(select.joins, reads_joined_row)) return std::nullopt;
  return PlannedJoin(context, select).run();
}

}  // namespace vorlane
