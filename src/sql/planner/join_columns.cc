#include "sql/planner/join_columns.h"

#include <algorithm>
#include <numeric>
#include <span>
#include <utility>

#include "base/ordered_set.h"
#include "sql/planner/block_plan.h"
#include "sql/planner/output_columns.h"
#include "sql/tree/expr_traits.h"
#include "sql/tree/walk.h"

namespace vorlane {
namespace {

std::vector<uint32_t> find_decisive_columns(const JoinDraft& draft) {
  std::vector<uint32_t> columns;
  draft.add_read_columns(draft.plan.where, draft.scope, columns);
  draft.add_read_columns(draft.select.order_by, draft.scope, columns);
  for (const OrderByItem& item : draft.select.order_by)
    if (const uint32_t column = find_sorted_column(item, draft.select, draft.scope, draft.supplied);
        column < draft.scope.size())
      columns.push_back(column);
  make_ordered_set(columns);
  return columns;
}

// What the block reads when all is joined.
std::vector<uint32_t> find_block_columns(const JoinDraft& draft) {
  std::vector<uint32_t> columns = draft.plan.decisive;
  if (has_wildcard(draft.select)) {
    columns.resize(draft.plan.width);
    std::iota(columns.begin(), columns.end(), 0);
    return columns;
  }
  draft.add_read_columns(draft.select.columns, draft.scope, columns);
  draft.add_read_columns(draft.select.group_by, draft.scope, columns);
  draft.add_read_columns(draft.select.having, draft.scope, columns);
  make_ordered_set(columns);
  return columns;
}

// Whether an aggregate sees how often a row is there.
bool counts_rows(const Expr& node) {
  const auto* function = node.as<FunctionExpr>();
  if (function == nullptr) return node.as<CountStarExpr>() || node.as<WindowFunctionExpr>();
  const FunctionCall& call = *function->call;
  return is_aggregate_function(call.name, call.args.size()) && call.name.view() != "MIN" &&
         call.name.view() != "MAX";
}

// Whether a block gives the same, however often the joins make a row. DISTINCT keeps all NaNs, so none may be
// among its columns.
bool takes_each_row_once(const JoinDraft& draft) {
  const auto is_plain = [](const SelectColumn& item) { return is_wildcard(item) || is_name(item.expr); };
  const auto has_no_nan = [&](uint32_t column) {
    const ValueTag type = draft.known[column].type();
    return type != ValueTag::Null && type != ValueTag::Real;
  };
  if (any_expr(draft.select, [](const Expr& node) { return is_subquery(node) || varies_by_call(node); }))
    return false;
  if (is_grouped(draft.select)) return !any_expr(draft.select, counts_rows);
  return draft.select.distinct && std::ranges::all_of(draft.select.columns, is_plain) &&
         std::ranges::all_of(draft.plan.output, has_no_nan);
}

// Whether it is a LEFT JOIN that only repeats rows, since nobody else reads its columns.
bool only_repeats_rows(const JoinDraft& draft, uint32_t join) {
  const JoinPlan::Source& source = draft.plan.sources[join];
  const auto is_of_source = [&](uint32_t column) { return draft.source_of[column] == join; };
  const auto is_read_by = [&](const JoinPlan::Source& other) {
    return &other != &source && (std::ranges::any_of(other.outer_columns, is_of_source) ||
                                 std::ranges::any_of(other.on, [&](const JoinCondition& condition) {
                                   return std::ranges::any_of(condition.columns, is_of_source);
                                 }));
  };
  return source.type == JoinType::Left && source.kind != JoinItem::Lateral && source.has_safe_conditions() &&
         std::ranges::none_of(draft.plan.output, is_of_source) &&
         std::ranges::none_of(draft.plan.sources, is_read_by);
}

}  // namespace

void choose_columns(JoinDraft& draft) {
  draft.plan.decisive = find_decisive_columns(draft);
  draft.plan.output = find_block_columns(draft);
  std::vector<uint32_t> read = draft.plan.output;
  for (uint32_t join = 1; join < draft.count(); ++join) {
    JoinPlan::Source& source = draft.plan.sources[join];
    if (draft.is_lateral(join))
      draft.add_read_columns(from_item(draft.select, join).subquery->query,
                             scope_of_items(std::span(draft.plan.sources).first(join)), source.outer_columns);
    read.insert(read.end(), source.outer_columns.begin(), source.outer_columns.end());
    for (const JoinCondition& condition : source.on)
      read.insert(read.end(), condition.columns.begin(), condition.columns.end());
  }
  make_ordered_set(read);
  for (uint32_t join = 1; join < draft.count(); ++join)
    draft.plan.sources[join].only_repeats_rows = only_repeats_rows(draft, join) && takes_each_row_once(draft);
  for (const uint32_t position : read) {
    JoinPlan::Source& source = draft.plan.sources[draft.source_of[position]];
    source.read_columns.push_back(position - source.first_column);
    if (std::ranges::binary_search(draft.plan.output, position))
      draft.plan.columns.push_back(source.columns[position - source.first_column]);
  }
  draft.scope.keep_columns(draft.plan.output);
  draft.plan.scope = std::move(draft.scope);
}

}  // namespace vorlane
