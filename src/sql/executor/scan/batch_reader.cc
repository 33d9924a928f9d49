#include "sql/executor/scan/batch_reader.h"

#include <string>

#include "base/eager.h"
#include "sql/planner/constant_values.h"
#include "sql/planner/safe_condition.h"
#include "sql/planner/table_columns.h"
#include "sql/tree/expr_traits.h"
#include "sql/tree/walk.h"
#include "sql/value/check_stack.h"
#include "sql/value/sql_error.h"

namespace vorlane {
namespace {

// For so few rows it does not pay to work out the constants of WHERE first.
constexpr size_t kRowsTestedAsPlanned = unless_eager(8, 2);

// Long values count who holds them. Threads that copy the same one for each row would fight over that count.
void unshare_constants(Expr& expr) {
  check_stack();
  for_each_child(expr, unshare_constants);
  auto* literal = expr.as<LiteralExpr>();
  if (literal == nullptr) return;
  const StoredTag tag = stored_tag(literal->value.tag());
  if (is_fixed_width(tag) || tag == StoredTag::Null || tag == StoredTag::Array) return;
  std::string payload(cell_payload_size(literal->value), '\0');
  write_cell_payload(literal->value, payload.data());
  if (auto own = try_constant([&] { return decode_cell_value(tag, payload); }))
    literal->value = *std::move(own);
}

// Calls `take` for what joins a condition by AND, also where that guards what may fail.
template <class Take>
void for_each_part(const Expr& condition, const Take& take) {
  check_stack();
  for (const Expr* part : split_conjuncts(condition)) {
    const auto* guard = part->as<CaseExpr>();
    if (guard == nullptr || guard->operand || guard->else_result || guard->branches.size() != 1) {
      take(*part);
      continue;
    }
    for_each_part(guard->branches.front().condition, take);
    for_each_part(guard->branches.front().result, take);
  }
}

}  // namespace

BatchReader::BatchReader(const TableRead& read, const Answered& answered, const StatementContext& context)
    : read_(read),
      context_(context),
      answered_(answered),
      split_(answered.is_all() ? nullptr : read.split()) {
  if (split_ == nullptr || answered.part() == nullptr) return;
  split_ = &own_split_.emplace(read.split_by(own_condition()));  // a searched text need not be read
}

BatchReader::BatchReader(const BatchReader& other)
    : BatchReader(other.read_, other.answered_, other.context_) {
  if (other.own_condition_) unshare_constants(own_condition_.emplace(*other.own_condition_));
}

const DecodePlan* BatchReader::plan_short_test(const RowExcerpt& excerpt) {
  if (!knows_excerpts_ && filters_with_own_ && !excerpt.row().empty()) {
    knows_excerpts_ = true;
    const auto is_answered = [&](const SplitDecodePlan& plan) {
      return excerpt.has(plan.tested.stored().slots());
    };
    std::vector<Expr> parts;
    for_each_part(own_condition(), [&](const Expr& part) {
      if (is_safe_condition(part, known_columns(read_.table())) && is_answered(read_.split_by(part)))
        parts.push_back(part);
    });
    if (!parts.empty() && !is_answered(*split_)) {
      Expr condition = conjoin(std::move(parts));
      DecodePlan columns = read_.split_by(condition).tested;
      short_test_.reset(new ShortTest{std::move(condition), std::move(columns)});
      short_test_->filter.emplace(short_test_->condition, *evaluate_);
    }
  }
  return short_test_ ? &short_test_->columns : nullptr;
}

void BatchReader::keep_passing_short_test(Batch& batch) {
  short_test_->filter->pass(batch, [](Batch&) { return true; });
}

std::exception_ptr BatchReader::keep_passing(Batch& batch) {
  if (!filters_with_own_) prepare_filter(batch.rows.size());
  bool has_passed = false;
  std::exception_ptr failure;
  try {
    filter_->pass(batch, [&](Batch&) { return has_passed = true; });
  } catch (const SqlError&) {
    failure = std::current_exception();
  }
  if (!has_passed) batch.rows.clear();
  return failure;
}

bool BatchReader::has_volatile_condition() {
  return split_ != nullptr && any_expr(own_condition(), varies_by_call);
}

const Expr& BatchReader::own_condition() {
  if (!own_condition_)
    unshare_constants(own_condition_.emplace(read_.condition_of_run(context_, answered_.part())));
  return *own_condition_;
}

void BatchReader::prepare_filter(size_t rows) {
  if (!evaluate_) evaluate_.emplace(RowEvaluator{context_, table_scope(read_.table())});
  rows_tested_ += rows;
  const bool wants_own = rows_tested_ > kRowsTestedAsPlanned || answered_.part() != nullptr;
  const Expr* const shared = wants_own ? nullptr : read_.condition();
  filters_with_own_ = shared == nullptr;
  if (filters_with_own_)
    filter_.emplace(own_condition(), *evaluate_);
  else if (!filter_)
    filter_.emplace(*shared, *evaluate_);
}

}  // namespace vorlane
