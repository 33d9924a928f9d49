#include "sql/executor/select/source_filter.h"

#include <algorithm>
#include <vector>

#include "sql/eval/bind_names.h"
#include "sql/executor/subquery/prepared_select.h"
#include "sql/tree/expr_traits.h"
#include "sql/tree/walk.h"

namespace vorlane {
namespace {

// Whether nobody notices that a join gets fewer rows on its left side, but for the rows that it makes.
bool passes_unnoticed(const JoinPlan::Source& source) {
  return passes_left_rows(source.type) && source.kind != JoinItem::Lateral && source.has_safe_conditions();
}

}  // namespace

std::optional<uint32_t> find_filtered_source(const PreparedSelect& prepared, const JoinPlan& plan,
                                             SuppliedRows supplied) {
  const std::optional<Expr>& where = prepared.select.where_clause;
  const auto varies = [](const auto& slot) { return slot->varies; };
  if (!where || !reads_slot(*where) || any_expr(*where, varies_by_call) || prepared.plain_condition ||
      std::ranges::any_of(prepared.slots, varies) || !std::ranges::all_of(plan.sources, passes_unnoticed))
    return std::nullopt;
  std::vector<uint32_t> columns = slot_columns(prepared.slots_of(*where));
  any_expr(*where, [&](const Expr& expr) {
    const uint32_t column = named_position(expr, plan.scope, supplied);
    if (column < plan.output.size()) columns.push_back(column);
    return false;
  });
  for (uint32_t& column : columns) column = plan.output[column];
  const std::optional<uint32_t> only = plan.find_only_source(columns);
  return only && passes_right_rows(plan.sources[*only].type) ? only : std::nullopt;
}

}  // namespace vorlane
