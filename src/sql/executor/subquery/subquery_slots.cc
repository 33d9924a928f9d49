#include "sql/executor/subquery/subquery_slots.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "base/cancel.h"
#include "base/eager.h"
#include "base/error.h"
#include "sql/eval/bind_names.h"
#include "sql/executor/select/source_name.h"
#include "sql/executor/subquery/prepared_select.h"
#include "sql/executor/subquery/run_subquery.h"
#include "sql/planner/costs.h"
#include "sql/planner/safe_condition.h"
#include "sql/tree/expr_traits.h"
#include "sql/tree/walk.h"
#include "sql/value/sql_error.h"
#include "sql/value/value_set.h"

namespace vorlane {
namespace {

constexpr size_t kMostResults = unless_eager(1 << 18, 8);  // some 35 MB
constexpr uint64_t kMostResultBytes = 64 << 20;            // beside that: of texts, arrays and sets
// Among more, to find one costs as much as a run that is grouped with others.
constexpr size_t kMostGroupedResults = kBatchSize;

// Where so many rows ask for each result, it is found sooner among those that are remembered than as an
// answer for all rows.
constexpr uint64_t kAsksPerResult = unless_eager(64, 2);

constexpr size_t kFewestRowsAhead = unless_eager(16, 2);  // that pay for running together

// What is compared with the rows of a subquery; null when nothing is.
Expr* operand_of(Expr& expr) {
  if (auto* in = expr.as<InSubqueryExpr>()) return &*in->operand;
  if (auto* quantified = expr.as<QuantifiedExpr>()) return &*quantified->left;
  return nullptr;
}

// Whether a count is 0, or more, is told by its first row.
void ask_for_first_row(Expr& expr) {
  const auto* comparison = expr.as<BinaryExpr>();
  if (comparison == nullptr || (comparison->op != BinOp::Gt && comparison->op != BinOp::Eq) ||
      *comparison->right != LiteralExpr{Value::integer(0)})
    return;
  const auto* count = comparison->left->as<ScalarSubqueryExpr>();
  if (count == nullptr || count->subquery->columns.size() != 1 || !keeps_first_row(*count->subquery) ||
      !count->subquery->columns.front().expr.as<CountStarExpr>())
    return;
  Box<SelectStmt> block = count->subquery;
  block->columns.front().expr = LiteralExpr{Value::integer(1)};
  expr = ExistsExpr{std::move(block), /*negated=*/comparison->op == BinOp::Eq};
}

bool reads(const Expr& part, uint32_t slot) {
  return any_expr(part, [&](const Expr& node) {
    const auto* input = node.as<InputRefExpr>();
    return input != nullptr && input->index == kFirstInputSlot + slot;
  });
}

// Whether one more condition leaves the block those of its rows that have a value.
bool can_search(const SelectStmt& block) {
  return block.from.is_named() && keeps_first_row(block) && !block.limit && block.columns.size() == 1 &&
         block.columns.front().kind == SelectColumn::Expression &&
         !expr_contains_aggregate_or_window(block.columns.front().expr) &&
         !any_expr(block.columns.front().expr,
                   [](const Expr& e) { return is_subquery(e) || e.as<CollateExpr>(); }) &&
         !any_expr(block, varies_by_call);
}

// A set takes kilobytes, however few its members are, and there may be one for each row.
Expr without_small_set(Expr result) {
  constexpr size_t kFewMembers = 8;
  auto* set = result.as<InSetExpr>();
  if (set == nullptr || set->values->size() > kFewMembers) return result;
  InListExpr list{.operand = std::move(set->operand), .negated = set->negated};
  for (size_t i = 0; i < set->values->size(); ++i)
    list.list.push_back(BoundColumnExpr{set->values->members().at(i), set->collation});
  if (set->has_null) list.list.push_back(LiteralExpr());
  return list;
}

// About what a result takes that is more than a number.
uint64_t bytes_behind(const Expr& result) {
  const auto bytes_of = [](const Value& value) -> uint64_t {
    if (value.tag() == ValueTag::Array) return value.as_array().size_bytes();
    return value.tag() == ValueTag::Text ? value.as_text().size() : 0;
  };
  if (const auto* literal = result.as<LiteralExpr>()) return bytes_of(literal->value);
  if (const auto* array = result.as<BoundColumnExpr>()) return bytes_of(array->value);
  if (const auto* set = result.as<InSetExpr>()) return set->values->table().bytes();
  const auto* quantified = result.as<QuantifiedExpr>();
  const auto* array = quantified != nullptr ? std::get_if<Box<Expr>>(&quantified->right) : nullptr;
  return array != nullptr ? bytes_behind(**array) : 0;
}

}  // namespace

std::vector<uint32_t> slot_columns(const SlotQueries& slots) {
  std::vector<uint32_t> columns;
  for (const auto& slot : slots) {
    std::ranges::copy(slot->references.positions(), std::back_inserter(columns));
    any_expr(slot->subquery, [&](const Expr& node) {
      if (const auto column = plain_column(node)) columns.push_back(*column);  // of the operand
      return false;
    });
  }
  return columns;
}

SubquerySlots::SubquerySlots(const QueryContext& queries, const SlotQueries& made) : queries_(queries) {
  for (const auto& query : made) slots_.push_back({query});
}

void SubquerySlots::prepare_where(Expr& where, const TableSchema& table, std::optional<uint64_t> wanted) {
  const AskingRows asking{table, where, wanted};
  asking_ = &asking;
  prepare(where, Use::Part);
  asking_ = nullptr;
  if (searched_.empty() || may_search(queries_, searched_, asking)) return;
  replace_by_sets(queries_, std::exchange(searched_, {}), where);
  if (!reads_slot(where)) slots_.clear();
}

void SubquerySlots::prepare(Expr& expr, Use use) {
  ask_for_first_row(expr);
  const auto* joined = expr.as<BinaryExpr>();
  const bool has_parts = use == Use::Part && joined != nullptr && joined->op == BinOp::And;
  const bool is_conditional = use == Use::Conditional || expr.as<CaseExpr>() || expr.as<CoalesceExpr>();
  const Use of_children = has_parts ? Use::Part : is_conditional ? Use::Conditional : Use::Value;
  for_each_child(expr, [&](Expr& child) { prepare(child, of_children); });
  if (!is_subquery(expr)) return;

  auto outer = take_outer_parts(expr, use);
  auto untied = take_untied_sources(expr, use);
  const bool is_guarded = outer || untied;
  limit_rows(expr);
  OuterReferences references = bind_outer_references(queries_, *row_, subquery_of(expr));
  if (references.empty() && !is_conditional && !is_guarded) {
    const bool may_search = asking_ != nullptr && !references.reads_further_out();
    if (const auto search = may_search ? find_member_search(queries_, expr, *asking_) : std::nullopt) {
      lasts_ = std::min(lasts_, Lasts::OneStatement);  // with other parameters more rows may ask
      Expr written = std::exchange(expr, add_member_slots(*search, OuterReferences(queries_.context)));
      searched_.push_back({std::move(written), expr, search->most_rows});
      return;
    }
    lasts_ = std::min(lasts_, references.reads_further_out() ? Lasts::OneRun : Lasts::OneStatement);
    expr = run_subquery(queries_, expr, &row_->columns());
    return;
  }
  expr = add_slot_for(std::move(expr), std::move(references), use, is_guarded);
  if (untied) expr = answer_with(*std::move(untied), std::move(expr));
  if (!outer) return;
  // AND might give the rows the order of an index.
  expr = guard(std::move(outer->condition), std::move(expr));
  if (!outer->value_without) return;
  prepare(*outer->value_without, Use::Conditional);
  expr.as<CaseExpr>()->else_result = boxed(*std::move(outer->value_without));
}

Expr SubquerySlots::add_slot_for(Expr expr, OuterReferences references, Use use, bool is_guarded) {
  if (use == Use::Part)
    if (auto search = search_own_value(expr, references, is_guarded)) return *std::move(search);
  const Expr* operand = operand_of(expr);
  const bool compares_aggregate = operand != nullptr && expr_contains_aggregate_or_window(*operand);
  if (compares_aggregate) return add_array_slot(std::move(expr), std::move(references));
  return add_slot(std::move(expr), std::move(references), false);
}

// An IN of which each row, or each value, has a set of its own. To look for that value is less work:
//
//   before  b.client IN (SELECT client FROM item WHERE bill = b.id)
//   after   EXISTS (SELECT 1 FROM item WHERE bill = b.id AND b.client = client)
//
// So it is behind a guard, which may let few rows pass. Where values share their sets, it is less if few rows
// ask for each, or if all sets are too much to keep, which a slot finds out. A set that fails leaves its rows
// to the search, so that both fail for the same. A NOT IN has to look for NULLs as well, so only this last
// reason is enough, and only where a search is soon done.
std::optional<Expr> SubquerySlots::search_own_value(const Expr& part, const OuterReferences& references,
                                                    bool is_guarded) {
  const auto test = as_member_test(part);
  if (!test || !can_search(test->subquery) || references.has_constants()) return std::nullopt;
  const uint32_t position =
      named_position(test->operand, row_->columns(), SuppliedRows::of(queries_.context));
  if (position >= row_->columns().size()) return std::nullopt;
  const auto is_read = [&](uint32_t column) {
    return std::ranges::count(references.positions(), column) > 0;
  };
  const bool reads_key = asking_ != nullptr && std::ranges::all_of(asking_->table.primary_key, is_read);
  const bool has_own_set = !test->negated && (is_guarded || reads_key || is_read(position));
  if (!has_own_set && (is_guarded || (test->negated && !reads_only_tables(queries_, test->subquery))))
    return std::nullopt;
  const auto first = static_cast<uint32_t>(slots_.size());
  Expr search = add_member_slots({.operand = test->operand,
                                  .position = position,
                                  .may_ask_for_null = test->negated,  // else that is no more true than FALSE
                                  .subquery = test->subquery,
                                  .may_have_null = test->negated,
                                  .negated = test->negated},
                                 references);
  if (has_own_set) return search;
  bind_names(search, row_->columns(), SuppliedRows::of(queries_.context));
  const InputRefExpr set = add_slot(part, references, false);
  slots_.back().query->instead = std::move(search);
  slots_.back().query->search = first;
  return set;
}

Expr SubquerySlots::add_member_slots(const MemberSearch& search, const OuterReferences& references) {
  const Expr is_in = LiteralExpr{Value::boolean(!search.negated)},
             is_not = LiteralExpr{Value::boolean(search.negated)};
  OuterReferences with_value = references;
  const ParameterExpr value{with_value.add_column(search.position),
                            row_->columns().collation_of(search.position)};
  CaseExpr answer{.else_result = boxed(is_not)};
  answer.branches.push_back({add_slot(search.has(value), std::move(with_value), false), is_in});
  if (search.may_ask_for_null) {
    CaseExpr of_null{.else_result = boxed(is_not)};  // which is in no empty set
    of_null.branches.push_back({add_slot(search.has_row(), references, false), LiteralExpr()});
    answer.branches.push_back({IsNullExpr{boxed(search.operand)}, std::move(of_null)});
  }
  if (search.may_have_null)
    answer.branches.push_back({add_slot(search.has_null(), references, false), LiteralExpr()});
  return answer;
}

// An aggregate is computed by whoever evaluates the expression, so the comparison stays in it.
Expr SubquerySlots::add_array_slot(Expr subquery, OuterReferences references) {
  const Expr operand = *operand_of(subquery);
  const auto [op, quantifier] = comparison_of(subquery);
  const InputRefExpr array = add_slot(std::move(subquery), std::move(references), true);
  return QuantifiedExpr{boxed(operand), op, quantifier, boxed(array)};
}

InputRefExpr SubquerySlots::add_slot(Expr subquery, OuterReferences references, bool is_array) {
  if (references.has_constants()) lasts_ = std::min(lasts_, Lasts::OneStatement);
  SlotQuery slot{std::move(subquery), std::move(references), is_array};
  if (any_expr(slot.subquery, varies_by_call)) {
    const Expr* operand = operand_of(slot.subquery);
    slot.keeps_results = slot.references.empty();
    slot.varies =
        !slot.keeps_results || (operand != nullptr && !is_array && any_expr(*operand, varies_by_call));
  }
  if (Expr* operand = operand_of(slot.subquery))
    bind_names(*operand, row_->columns(), SuppliedRows::of(queries_.context));
  slots_.push_back({std::make_shared<SlotQuery>(std::move(slot))});
  return {kFirstInputSlot + static_cast<uint32_t>(slots_.size() - 1), std::nullopt};
}

bool SubquerySlots::read_row() const noexcept {
  return std::ranges::any_of(slots_, [](const Slot& slot) { return !slot.query->references.empty(); });
}

bool SubquerySlots::vary() const noexcept {
  return std::ranges::any_of(slots_, [](const Slot& slot) { return slot.query->varies; });
}

SlotQueries SubquerySlots::share() const {
  SlotQueries made;
  for (const Slot& slot : slots_) made.push_back(slot.query);
  return made;
}

BatchProducer SubquerySlots::number_rows(const BatchProducer& produce, size_t width) {
  number_position_ = width;
  for (Slot& slot : slots_) slot.row_values.clear();  // of other rows
  return [&produce](const BatchSink& sink) {
    int64_t count = 0;
    ColumnBuffer numbers;
    Batch numbered;
    produce([&](Batch& batch) {
      int64_t* const of_place = numbers.make_numbers(ValueTag::Integer, batch.size);
      for (const uint16_t place : batch.rows) of_place[place] = ++count;
      numbered = batch;
      numbered.columns.push_back(numbers.view());
      return sink(numbered);
    });
  };
}

// Where the value for a row is kept. Null when there is no need, or the rows have no numbers; a row of NULLs
// stands for an empty group.
std::optional<Value>* SubquerySlots::find_row_value(Slot& slot, std::span<const Value> row) const {
  if (!slot.query->varies || !number_position_) return nullptr;
  VORLANE_CHECK(*number_position_ < row.size(), "missing subquery row identity");
  const Value& identity = row[*number_position_];
  const size_t number = identity.is_null() ? 0 : identity.as_integer();
  if (number >= slot.row_values.size()) slot.row_values.resize(number + 1);
  return &slot.row_values[number];
}

Value SubquerySlots::input_slot(uint32_t index, const EvalContext& context) {
  poll_cancel(queries_.cancel());
  queries_.txn.limits.add_work(2);  // an answer that is known takes as long as so many entries
  Slot& slot = slots_.at(index);
  ++slot.asked;
  std::optional<Value>* const kept = find_row_value(slot, context.row);
  if (kept == nullptr) return evaluate(slot, context);
  if (!*kept) *kept = evaluate(slot, context);
  return **kept;
}

bool SubquerySlots::Slot::is_full() const noexcept {
  return results.size() >= kMostResults || result_bytes >= kMostResultBytes;
}

// Whether to run it for all values so far costs more than a search for each row, or gives too much to keep.
// Where no index leads to the value, a search takes as long as a run.
bool SubquerySlots::spares_run(const Slot& slot) const noexcept {
  if (!slot.query->search || slot.plan == nullptr) return false;
  const SubqueryPlan* const search = slots_[*slot.query->search].plan.get();
  const uint64_t cost = std::max(kRowsPerSearch, search != nullptr ? search->cost_of_run() : 0);
  return slot.is_full() || slot.asked * cost < slot.results.size() * slot.plan->cost_of_run();
}

bool SubquerySlots::Slot::repeats_values() const noexcept {
  return !is_full() && asked > kAsksPerResult * results.size();
}

Value SubquerySlots::evaluate(Slot& slot, const EvalContext& context) const {
  slot.query->references.read(context.row, queries_.context, slot.values);
  if (slot.plan != nullptr && !slot.repeats_values() && slot.plan->knows_short_answer_to(slot.values))
    return eval_expr(answer_of(slot), context);
  const bool spares_run = this->spares_run(slot);
  if (spares_run && slot.results.size() >= kMostGroupedResults)
    return eval_expr(*slot.query->instead, context);
  if (slot.is_full() && !spares_run) {
    slot.results.clear();
    slot.result_bytes = 0;
  }
  auto* const place = slot.query->keeps_results ? slot.results.place_of(slot.values) : nullptr;
  if (place == nullptr) return eval_expr(run(slot), context);
  if (!*place) {
    if (spares_run) return eval_expr(*slot.query->instead, context);
    *place = without_small_set(run(slot));
    slot.result_bytes += bytes_behind(**place);
  }
  return eval_expr(**place, context);
}

// For the values that it has read last.
Expr SubquerySlots::run(Slot& slot) const {
  if (slot.query->references.size() == 0 && !slot.query->is_array)
    if (auto found = look_up_member(queries_, slot.query->subquery, nullptr)) return *std::move(found);
  if (slot.plan == nullptr)
    slot.plan = std::make_unique<SubqueryPlan>(queries_, slot.query->subquery, slot.query->references);
  try {
    slot.plan->set_values(slot.values);
    return answer_of(slot);
  } catch (const SqlError&) {
    if (!slot.query->instead) throw;
    return *slot.query->instead;
  }
}

Expr SubquerySlots::answer_of(Slot& slot) {
  if (slot.query->is_array) return run_subquery_as_array(*slot.plan);
  return run_subquery(*slot.plan, slot.query->subquery);
}

void SubquerySlots::work_ahead(const Batch& batch, const Expr* part) {
  for (uint32_t number = 0; number < slots_.size(); ++number) {
    Slot& slot = slots_[number];
    if (part != nullptr && !reads(*part, number)) continue;
    const uint64_t earlier_rows = std::exchange(slot.rows, slot.rows + batch.rows.size());
    if (batch.rows.size() >= kFewestRowsAhead && slot.asked >= earlier_rows && slot.query->keeps_results &&
        slot.query->subquery.as<ScalarSubqueryExpr>() && slot.plan != nullptr && slot.plan->can_group_runs())
      run_ahead(slot, batch);
  }
}

void SubquerySlots::run_ahead(Slot& slot, const Batch& batch) const {
  const OuterReferences& references = slot.query->references;
  if (slot.results.size() >= kMostGroupedResults) slot.results.clear();
  std::vector<std::optional<Expr>*> places;
  Row row(batch.columns.size()), values;  // those of all runs, one behind the other
  for (const uint16_t place : batch.rows) {
    for (const uint32_t column : references.positions()) row[column] = batch.columns[column].at(place);
    references.read(row, queries_.context, slot.values);
    if (std::optional<Expr>* const added = slot.results.add_place(slot.values)) {
      places.push_back(added);
      std::ranges::move(slot.values, std::back_inserter(values));
    }
  }
  slot.plan->run_grouped(values,
                         [&](size_t run, Value value) { *places[run] = LiteralExpr{std::move(value)}; });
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

}  // namespace vorlane
