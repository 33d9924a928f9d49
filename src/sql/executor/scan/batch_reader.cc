#include "sql/executor/scan/batch_reader.h"

#include <string>

#include "base/eager.h"
#include "sql/planner/constant_values.h"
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
