#include "sql/executor/subquery/subquery_slots.h"

#include <algorithm>
#include <utility>

#include "base/cancel.h"
#include "base/error.h"
#include "sql/eval/bind_names.h"
#include "sql/executor/subquery/run_subquery.h"
#include "sql/planner/column_condition.h"
#include "sql/planner/safe_condition.h"
#include "sql/tree/expr_traits.h"
#include "sql/tree/walk.h"

namespace vorlane {
namespace {

constexpr size_t kMaxResults = 1 << 18;  // of one subquery: some 35 MB

// What is compared with the rows of a subquery; null when nothing is.
Expr* operand_of(Expr& expr) {
  if (auto* in = expr.as<InSubqueryExpr>()) return &*in->operand;
  if (auto* quantified = expr.as<QuantifiedExpr>()) return &*quantified->left;
  return nullptr;
}

// How the operand is compared: IN is = ANY.
std::pair<BinOp, Quantifier> comparison_of(const Expr& expr) {
  if (const auto* quantified = expr.as<QuantifiedExpr>()) return {quantified->op, quantified->quantifier};
  if (expr.as<InSubqueryExpr>()->negated) return {BinOp::NotEq, Quantifier::All};
  return {BinOp::Eq, Quantifier::Any};
}

}  // namespace

const Expr* SubquerySlots::Results::find(const Row& values, uint64_t hash) const {
  const auto found = numbers_.find(hash);
  if (found == numbers_.end() || !std::ranges::equal(values_[found->second], values, values_identical))
    return nullptr;
  return &results_[found->second];
}

const Expr& SubquerySlots::Results::add(Row& values, uint64_t hash, Expr result) {
  if (results_.size() == kMaxResults) *this = {};
  if (results_.empty()) values_ = PackedRows(values.size());
  numbers_[hash] = static_cast<uint32_t>(results_.size());
  values_.add(values);
  return results_.emplace_back(std::move(result));
}

void SubquerySlots::prepare(Expr& expr, bool is_conditional) {
  is_conditional |= expr.as<CaseExpr>() || expr.as<CoalesceExpr>();
  for_each_child(expr, [&](Expr& child) { prepare(child, is_conditional); });
  if (!is_subquery(expr)) return;

  limit_rows(expr);
  OuterReferences references = bind_outer_references(queries_, row_, subquery_of(expr));
  if (references.empty() && !is_conditional) {
    expr = run_subquery(queries_, expr);
    return;
  }
  const Expr* operand = operand_of(expr);
  const bool compares_aggregate = operand != nullptr && expr_contains_aggregate_or_window(*operand);
  expr = compares_aggregate ? add_array_slot(std::move(expr), std::move(references))
                            : add_slot(std::move(expr), std::move(references), false);
}

// An aggregate is computed by whoever evaluates the expression, so the comparison stays in it.
Expr SubquerySlots::add_array_slot(Expr subquery, OuterReferences references) {
  const Expr operand = *operand_of(subquery);
  const auto [op, quantifier] = comparison_of(subquery);
  const InputRefExpr array = add_slot(std::move(subquery), std::move(references), true);
  return QuantifiedExpr{boxed(operand), op, quantifier, boxed(array)};
}

InputRefExpr SubquerySlots::add_slot(Expr subquery, OuterReferences references, bool is_array) {
  Slot slot{std::move(subquery), std::move(references), is_array};
  if (find_volatile_call(slot.subquery)) {
    const Expr* operand = operand_of(slot.subquery);
    slot.is_repeatable = slot.references.empty();
    slot.varies = !slot.is_repeatable || (operand != nullptr && !is_array && find_volatile_call(*operand));
  }
  if (Expr* operand = operand_of(slot.subquery))
    bind_names(*operand, row_.columns(), SuppliedRows::of(queries_.context));
  slots_.push_back(std::move(slot));
  return {kFirstInputSlot + static_cast<uint32_t>(slots_.size() - 1), std::nullopt};
}

bool SubquerySlots::read_row() const noexcept {
  return std::ranges::any_of(slots_, [](const Slot& slot) { return !slot.references.empty(); });
}

size_t SubquerySlots::number_rows(std::vector<Row>& rows, size_t width) {
  if (!vary()) return width;
  number_position_ = width;
  for (size_t i = 0; i < rows.size(); ++i) rows[i].push_back(Value::integer(static_cast<int64_t>(i)));
  for (Slot& slot : slots_)
    if (slot.varies) slot.row_values.resize(rows.size() + 1);
  return width + 1;
}

// Where the value for a row is kept. Null when the rows have no numbers; a row of NULLs stands for an empty
// group.
std::optional<Value>* SubquerySlots::find_row_value(Slot& slot, std::span<const Value> row) const {
  if (slot.row_values.empty()) return nullptr;
  VORLANE_CHECK(number_position_ < row.size(), "missing subquery row identity");
  const Value& number = row[number_position_];
  return &slot.row_values.at(number.is_null() ? slot.row_values.size() - 1 : number.as_integer());
}

Value SubquerySlots::input_slot(uint32_t index, const EvalContext& queries) {
  poll_cancel(queries_.cancel());
  Slot& slot = slots_.at(index);
  std::optional<Value>* const kept = find_row_value(slot, queries.row);
  if (kept == nullptr) return evaluate(slot, queries);
  if (!*kept) *kept = evaluate(slot, queries);
  return **kept;
}

Value SubquerySlots::evaluate(Slot& slot, const EvalContext& queries) const {
  if (!slot.is_repeatable) return eval_expr(run(slot, queries.row), queries);
  slot.references.read(queries.row, slot.values);
  const uint64_t hash = hash_row(slot.values);
  const Expr* const known = slot.results.find(slot.values, hash);
  return eval_expr(known != nullptr ? *known : slot.results.add(slot.values, hash, run(slot, queries.row)),
                   queries);
}

Expr SubquerySlots::run(Slot& slot, std::span<const Value> row) const {
  if (slot.plan == nullptr)
    slot.plan = std::make_unique<SubqueryPlan>(queries_, subquery_of(slot.subquery), slot.references);
  slot.plan->set_row(row);
  if (slot.is_array) return run_subquery_as_array(*slot.plan);
  return run_subquery(*slot.plan, slot.subquery);
}

Expr evaluate_subqueries(const QueryContext& queries, Expr expr) {
  const ColumnScope no_columns;
  const OuterRow no_row(no_columns, "", "");
  SubquerySlots slots(queries, no_row);
  slots.prepare(expr);
  if (slots.empty()) return expr;
  return LiteralExpr{eval_expr(expr, {queries.context, no_columns, {}, &slots})};
}

bool reads_slot(const Expr& expr) {
  return any_expr(expr, [](const Expr& node) {
    const auto* input = node.as<InputRefExpr>();
    return input != nullptr && input->index >= kFirstInputSlot;
  });
}

std::optional<Expr> take_plain_conditions(std::optional<Expr>& condition) {
  if (!condition) return std::nullopt;
  std::vector<Expr> plain, others;
  for (const Expr* part : split_conjuncts(*condition)) (reads_slot(*part) ? others : plain).push_back(*part);
  if (plain.empty()) return std::nullopt;
  if (others.empty()) return std::exchange(condition, std::nullopt);
  condition = conjoin(std::move(others));
  return conjoin(std::move(plain));
}

}  // namespace vorlane
