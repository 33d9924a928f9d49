#include "sql/executor/explain/select_lines.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/ascii.h"
#include "sql/executor/explain/covering.h"
#include "sql/executor/explain/path_text.h"
#include "sql/executor/select/plain_filter.h"
#include "sql/executor/select/source_name.h"
#include "sql/executor/select/table_functions.h"
#include "sql/planner/constant_values.h"
#include "sql/planner/select_label.h"
#include "sql/tree/expr_traits.h"
#include "sql/tree/walk.h"

namespace vorlane {
namespace {

// Nothing for a derived table or a function.
std::optional<NamedSource> find_named_source(const QueryContext& queries, const FromItem& item) {
  if (item.subquery || item.json_table || is_table_function(item.name, item.args)) return std::nullopt;
  return find_source(queries, item.name);
}

// Null when it is something else.
template <class Pointer>
Pointer source_as(const std::optional<NamedSource>& source) {
  const Pointer* const found = source ? std::get_if<Pointer>(&*source) : nullptr;
  return found != nullptr ? *found : nullptr;
}

// The block as one over the view's table, where the view is SELECT * of that with at most a WHERE. The
// executor merges more views than these.
std::optional<SelectStmt> merge_simple_view(const QueryContext& queries, const SelectStmt& select) {
  const auto source = select.joins.empty() ? find_stored_source(queries, select.from) : std::nullopt;
  const SelectStmt* const filter = source ? source->filter : nullptr;
  if (filter == nullptr || filter->columns.front().kind != SelectColumn::AllColumns ||
      find_source_table(queries, filter->from.name) != source->table)
    return std::nullopt;
  SelectStmt merged = select;
  merged.from = {.name = filter->from.name, .alias = select.from.qualifier()};
  if (const std::optional<Expr>& first = filter->where_clause)
    merged.where_clause = select.where_clause ? binary(*first, BinOp::And, *select.where_clause) : *first;
  return merged;
}

size_t count_subqueries(const Expr& expr) {
  if (expr.as<CollateExpr>() || expr.as<WindowFunctionExpr>() || expr.as<ArrayLiteralExpr>() ||
      expr.as<QuantifiedExpr>())
    return 0;
  size_t count = is_subquery(expr) ? 1 : 0;
  const auto add = [&](const Expr& child) { count += count_subqueries(child); };
  if (const auto* function = expr.as<FunctionExpr>())
    for_each_child(function->call->args, add);
  else
    for_each_child(expr, add);
  return count;
}

const char* join_text(JoinType type) {
  switch (type) {
    case JoinType::Cross:
      return "CROSS JOIN";
    case JoinType::Left:
      return "LEFT JOIN";
    case JoinType::Right:
      return "RIGHT JOIN";
    case JoinType::FullOuter:
      return "FULL OUTER JOIN";
    default:
      return "NESTED LOOP";
  }
}

// The lines of a block that has a FROM. How much they tell depends on what its first source is.
class BlockLines {
 public:
  BlockLines(const QueryContext& queries, const SelectStmt& select) : queries_(queries), select_(select) {}

  PlanLines of_table(const TableSchema& table) && {
    const auto label = find_select_label(select_, table, queries_.context);
    const Expr* const where = select_.where_clause ? &*select_.where_clause : nullptr;
    const AccessPath path = plan_described_access(table, where, queries_.context);
    std::string line = describe_access_path(queries_.txn, select_.from, table, path);
    if (select_is_covering(select_, table, path) && queries_.catalog.find_matview(table.name) == nullptr)
      line += " COVERING";
    if (label) {
      lines_.push_back(fmt::format("{} over {}", *label, line));
      add_if(select_.limit.has_value(), "LIMIT");
    } else {
      lines_.push_back(std::move(line));
      add_if(where != nullptr && path.kind == AccessPath::FullScan, "FILTER");
      add_all_steps();
    }
    return std::move(lines_);
  }

  PlanLines of_joined_table() && {
    add_sources();
    lines_.push_back(join_text(select_.joins.back().join_type));
    add_if(select_.where_clause && expr_has_subquery(*select_.where_clause), "SUBQUERY");
    add_all_steps();
    return std::move(lines_);
  }

  PlanLines of_view() && {
    lines_.push_back(describe_source(select_.from));
    add_if(!select_.order_by.empty(), "SORT");
    add_if(select_.limit.has_value(), "LIMIT");
    return std::move(lines_);
  }

  PlanLines of_other_rows() && {
    add_sources();
    add_if(!select_.joins.empty(), "NESTED LOOP");
    add_row_steps();
    add_if(select_.limit.has_value(), "LIMIT");
    return std::move(lines_);
  }

 private:
  // One that is read whole.
  std::string describe_source(const FromItem& item) const {
    const std::optional<NamedSource> source = find_named_source(queries_, item);
    if (const auto table = source_as<TablePtr>(source))
      return describe_access_path(queries_.txn, item, *table, {});
    const std::string name = ascii_lower(item.name);
    if (source_as<ViewPtr>(source)) return "SCAN VIEW " + name;
    if (item.subquery || source_as<RelationPtr>(source)) return "SCAN CTE " + name;
    return "SCAN TABLE " + name;
  }

  void add_sources() {
    lines_.push_back(describe_source(select_.from));
    for (const JoinClause& join : select_.joins) lines_.push_back(describe_source(join.source));
  }

  void add_all_steps() {
    const auto add_subqueries = [&](const Expr& expr) {
      lines_.insert(lines_.end(), count_subqueries(expr), "SUBQUERY");
    };
    for_each_child(select_.where_clause, add_subqueries);
    for_each_child(select_.having, add_subqueries);
    for_each_child(select_.columns, add_subqueries);
    add_row_steps();
    add_count("OFFSET", select_.offset);
    add_count("LIMIT", select_.limit);
  }

  void add_row_steps() {
    add_if(any_child(select_.columns, expr_contains_window_function), "WINDOW");
    add_if(!select_.group_by.empty(), "GROUP BY");
    add_if(select_.distinct, "DISTINCT");
    add_if(!select_.order_by.empty(), "SORT");
  }

  void add_count(const char* word, const std::optional<Expr>& count) {
    if (!count) return;
    const auto value =
        try_constant([&] { return Value::integer(eval_const_integer(*count, queries_.context)); });
    lines_.push_back(value ? fmt::format("{} {}", word, value->as_integer()) : word);
  }

  void add_if(bool applies, const char* line) {
    if (applies) lines_.push_back(line);
  }

  const QueryContext& queries_;
  const SelectStmt& select_;
  PlanLines lines_;
};

}  // namespace

PlanLines explain_select(const QueryContext& queries, const SelectStmt& select) {
  if (select.from.name.empty()) return {"CONSTANT ROW"};
  const std::optional<NamedSource> source = find_named_source(queries, select.from);
  if (const auto table = source_as<TablePtr>(source))
    return select.joins.empty() ? BlockLines(queries, select).of_table(*table)
                                : BlockLines(queries, select).of_joined_table();
  if (source_as<ViewPtr>(source) != nullptr) {
    const auto merged = merge_simple_view(queries, select);
    return merged ? explain_select(queries, *merged) : BlockLines(queries, select).of_view();
  }
  return BlockLines(queries, select).of_other_rows();
}

}  // namespace vorlane
