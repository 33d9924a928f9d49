#include "sql/planner/join_plan.h"

#include <algorithm>
#include <numeric>
#include <utility>

#include "sql/planner/join_columns.h"
#include "sql/planner/join_conditions.h"
#include "sql/planner/join_constants.h"
#include "sql/planner/join_draft.h"
#include "sql/planner/join_first_rows.h"
#include "sql/planner/join_links.h"
#include "sql/planner/join_order.h"
#include "sql/planner/move_conditions.h"
#include "sql/planner/row_order.h"
#include "sql/planner/table_columns.h"

namespace vorlane {
namespace {

// What an outer join asks fails for the rows that come to it. So where that may fail, it waits for all that
// is written before it, in whatever order these are joined. False where that is not sure.
bool hold_back_failures(JoinDraft& draft) {
  for (uint32_t join = 1; join < draft.count(); ++join) {
    if (draft.is_lateral(join)) return false;
    for (JoinCondition& condition : draft.plan.sources[join].on) {
      if (condition.is_safe) continue;
      if (!draft.knows(condition)) return false;
      condition.sources.resize(join + 1);
      std::iota(condition.sources.begin(), condition.sources.end(), 0);
    }
  }
  return true;
}

// Two sides of any join may change places. Of more, a RIGHT or FULL JOIN keeps its place.
void choose_order(JoinDraft& draft) {
  const bool has_two_sources = draft.count() == 2;
  if ((!has_two_sources && !draft.passes_down(draft.count() - 1, 0)) || !hold_back_failures(draft)) return;
  const bool is_seen = sees_row_order(draft.select, draft.scope, draft.known, draft.supplied),
             may_fail = draft.plan.where_may_fail || !draft.are_safe(1, draft.count());
  if (!is_seen && !may_fail && (has_two_sources || draft.has_only_inner_joins()))
    draft.plan.order = JoinPlan::Order::Any;
  else if (may_multiply(draft.plan))
    draft.plan.order = JoinPlan::Order::Shorter;
  draft.plan.restores_order = is_seen;  // where all rows become one, any of those that fail may be reported
}

void plan_reads(JoinPlan& plan, SuppliedRows supplied) {
  for (uint32_t number = 0; number < plan.sources.size(); ++number)
    if (JoinPlan::Source& source = plan.sources[number]; source.table != nullptr)
      source.read =
          std::make_unique<TableRead>(*source.table, plan.wanted_of(number, source.where), supplied);
  if (plan.first_rows && plan.first_rows->order) {
    const JoinPlan::Source& source = plan.sources[plan.first_rows->source];
    WantedRows wanted = plan.wanted_of(plan.first_rows->source, source.where);
    wanted.first_by = *plan.first_rows->order;
    plan.first_rows->read = std::make_unique<TableRead>(*source.table, std::move(wanted), supplied);
  }
}

}  // namespace

JoinPlan plan_join(const SelectStmt& select, std::vector<JoinItem> items, const StatementContext& context) {
  JoinDraft draft(select, std::move(items), context);
  JoinPlan& plan = draft.plan;
  if (auto where = read_conditions(draft))
    move_conditions(draft, *std::move(where));
  else  // A name that means nothing is reported, however few rows the other conditions would leave.
    plan.where = select.where_clause;
  add_links(draft);
  pass_constants_on(draft);
  pass_conditions_on(draft);
  choose_order(draft);
  drop_needless_links(draft);
  plan.result_may_fail = result_may_fail(draft);
  plan.first_rows = find_first_rows(draft);
  choose_columns(draft);
  settle_conditions(draft);
  plan_reads(plan, draft.supplied);
  return std::move(plan);
}

std::vector<KnownColumn> JoinItem::known_columns(uint32_t number) const {
  if (table != nullptr) return vorlane::known_columns(*table, number);
  std::vector<KnownColumn> known;
  for (const ValueTag type : types) known.push_back({.made_type = type});
  known.resize(columns.size());  // `*` beside groups, which is refused when a row comes, counts as one
  return known;
}

WantedRows JoinPlan::wanted_of(uint32_t source, const std::optional<Expr>& condition) const {
  const std::vector<uint32_t>& read = sources[source].read_columns;
  return {.where = condition ? &*condition : nullptr,
          .columns = std::vector<ColumnPosition>(read.begin(), read.end()),
          .order = order == Order::Any ? RowOrder::Any : RowOrder::OfKey};
}

bool JoinPlan::suits(const StatementContext& context) const {
  return std::ranges::all_of(typed_constants, [&](const TypedConstant& typed) {
    return type_in_run(typed.constant, context) == typed.type;
  });
}

std::optional<uint32_t> JoinPlan::find_only_source(std::span<const uint32_t> positions) const {
  std::optional<uint32_t> only;
  for (const uint32_t position : positions) {
    const auto behind = std::ranges::upper_bound(sources, position, {}, &Source::first_column);
    const auto source = static_cast<uint32_t>(behind - sources.begin()) - 1;
    if (source != only.value_or(source)) return std::nullopt;
    only = source;
  }
  return only;
}

std::optional<uint32_t> JoinPlan::find_column_in(uint32_t source, uint32_t position) const {
  const auto is_own = [&](uint32_t column) {
    return column - sources[source].first_column < sources[source].columns.size();
  };
  if (is_own(position)) return position;
  for (const auto& [one, other] : same_columns) {
    if (one == position && is_own(other)) return other;
    if (other == position && is_own(one)) return one;
  }
  return std::nullopt;
}

Batch JoinPlan::output_of(uint32_t source, const Batch& rows) const {
  Batch joined{.size = rows.size, .columns = {}, .rows = rows.rows};
  for (const uint32_t position : output) {
    const auto column = find_column_in(source, position);
    joined.columns.push_back(column ? rows.columns[*column - sources[source].first_column] : Column());
  }
  return joined;
}

Batch JoinPlan::missing_output() const {
  return {.size = 1, .columns = std::vector<Column>(output.size()), .rows = {0}};
}

bool JoinPlan::may_lack(uint32_t source) const {
  return !passes_right_rows(sources[source].type) ||
         !std::ranges::all_of(std::span(sources).subspan(source + 1), passes_left_rows, &Source::type);
}

}  // namespace vorlane
