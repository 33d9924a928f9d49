#include "sql/planner/join_draft.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "base/ascii.h"
#include "base/ordered_set.h"
#include "sql/tree/expr_traits.h"

namespace vorlane {

JoinDraft::JoinDraft(const SelectStmt& select, std::vector<JoinItem> items, const StatementContext& context)
    : select(select),
      context(context),
      supplied(SuppliedRows::of(context)),
      scope(scope_of_items(items)),
      filters(items.size()) {
  for (JoinItem& item : items) add_source(std::move(item));
}

void JoinDraft::add_source(JoinItem item) {
  const uint32_t number = count();
  JoinPlan::Source& source = plan.sources.emplace_back(JoinPlan::Source{std::move(item), plan.width});
  if (number > 0) source.type = select.joins[number - 1].join_type;
  plan.width += static_cast<uint32_t>(source.columns.size());
  source_of.resize(plan.width, number);
  std::ranges::copy(source.known_columns(number), std::back_inserter(known));

  if (from_item(select, number).is_lateral() || any_child(source.where, expr_has_parameter))
    plan.lasts = Lasts::OneRun;
}

bool JoinDraft::has_only_inner_joins() const {
  return std::ranges::all_of(plan.sources, is_inner, &JoinPlan::Source::type);
}

bool JoinDraft::passes_down(uint32_t join, uint32_t earlier) const {
  for (; join > earlier; --join)
    if (!passes_left_rows(type_of(join))) return false;
  return true;
}

bool JoinDraft::reaches(uint32_t source, uint32_t join) const {
  return passes_down(join, source) && passes_right_rows(type_of(source));
}

bool JoinDraft::are_safe(uint32_t begin, uint32_t end) const {
  for (uint32_t join = begin; join < end; ++join)
    if (is_lateral(join) || !plan.sources[join].has_safe_conditions()) return false;
  return true;
}

bool JoinDraft::has_unknown_name(const Expr& condition) const {
  return any_expr(condition, [&](const Expr& expr) { return is_name(expr) && !supplied.have(expr); });
}

bool JoinDraft::knows(const JoinCondition& condition) const {
  return !expr_has_subquery(condition.expr) && !has_unknown_name(condition.expr);
}

bool JoinDraft::reads(const Expr& expr, uint32_t source) const {
  return any_expr(expr, [&](const Expr& node) {
    const auto* read = node.as<InputRefExpr>();
    return read != nullptr && read->index < source_of.size() && source_of[read->index] == source;
  });
}

void JoinDraft::find_sources(JoinCondition& condition, const ColumnScope& names) const {
  add_read_columns(condition.expr, names, condition.columns);
  make_ordered_set(condition.columns);
  for (const uint32_t column : condition.columns) condition.sources.push_back(source_of[column]);
  make_ordered_set(condition.sources);
}

void JoinDraft::add_read_column(const Expr& expr, const ColumnScope& names,
                                std::vector<uint32_t>& columns) const {
  const auto* column = expr.as<InputRefExpr>();
  const uint32_t position = column != nullptr ? column->index : named_position(expr, names, supplied);
  if (position < names.size())
    columns.push_back(position);
  else if (const auto* name = expr.as<QualifiedColumnExpr>())
    add_columns_of_aliased_table(*name, names, columns);
}

// A subquery may call a table by its own name although it has an alias.
void JoinDraft::add_columns_of_aliased_table(const QualifiedColumnExpr& name, const ColumnScope& names,
                                             std::vector<uint32_t>& columns) const {
  for (uint32_t source = 0; source < count(); ++source) {
    const FromItem& item = from_item(select, source);
    if (!item.alias || !equals_ignore_case(item.name, name.table)) continue;
    const uint32_t position = names.find_qualified(ascii_lower(*item.alias), name.column);
    if (position < names.size()) columns.push_back(position);
  }
}

}  // namespace vorlane
