#include "sql/planner/shorten_quantified.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <utility>

#include "base/eager.h"
#include "sql/eval/cast.h"
#include "sql/eval/membership.h"
#include "sql/planner/constant_values.h"
#include "sql/value/compare.h"
#include "sql/value/value_set.h"

namespace vorlane {
namespace {

struct Values {
  Column column;
  size_t size;
};

constexpr size_t kFewValues = unless_eager(16, 2);

// The type of all values that are not NULL, if they are many and it has one order.
std::optional<ValueTag> find_ordered_type(Values values, const CancelFlag* cancel) {
  if (values.size <= kFewValues) return std::nullopt;
  using enum ValueTag;
  constexpr ValueTag kTypes[] = {Integer, Real, Text, Blob, Boolean, Date, Time, Timestamp};
  std::optional<ValueTag> type;
  CancelTicker ticker(cancel);
  for (size_t i = 0; i < values.size; ++i) {
    ticker.tick();
    const Value value = values.column.at(i);
    if (value.is_null()) continue;
    if (type.value_or(value.tag()) != value.tag() || (value.tag() == Real && std::isnan(value.as_real())))
      return std::nullopt;
    type = value.tag();
  }
  return type && std::ranges::count(kTypes, *type) > 0 ? type : std::nullopt;
}

// Appends the values that are the least and the greatest when `convert` has made them what is compared, and
// one of which it makes NULL: all of those compare alike.
template <class Convert>
void append_extremes(Values values, Collation collation, const Convert& convert, std::vector<Value>& kept,
                     const CancelFlag* cancel) {
  struct Found {
    std::optional<Value> value;
    Value compared;
  };
  Found least, greatest, other;
  CancelTicker ticker(cancel);
  for (size_t i = 0; i < values.size; ++i) {
    ticker.tick();
    const Value value = values.column.at(i);
    const Value compared = convert(value);
    if (compared.is_null()) {
      if (!other.value || !value.is_null()) other.value = value;
      continue;
    }
    if (!least.value || compare_values_collated(collation, compared, least.compared) < 0)
      least = {value, compared};
    if (!greatest.value || compare_values_collated(collation, compared, greatest.compared) > 0)
      greatest = {value, compared};
  }
  for (const Found* found : {&least, &greatest, &other})
    if (found->value) kept.push_back(*found->value);
}

// The operand decides how the values compare: under which collation, or as what they become beside a date or
// a time. The extremes of each way are kept.
Value keep_extremes(Values values, ValueTag type, const CancelFlag* cancel) {
  std::vector<Value> kept;
  append_extremes(values, Collation::Binary, std::identity(), kept, cancel);
  if (type == ValueTag::Text)
    for (const Collation collation : {Collation::NoCase, Collation::Rtrim})
      append_extremes(values, collation, std::identity(), kept, cancel);
  const Row ends = kept;
  const bool is_counted = type == ValueTag::Integer || type == ValueTag::Date;
  for (const ValueTag target : {ValueTag::Date, ValueTag::Time, ValueTag::Timestamp, ValueTag::Interval}) {
    const auto convert = [&](const Value& value) {
      std::optional<Value> converted = coerce_to(value, target);
      return converted ? *std::move(converted) : Value();
    };
    const auto is_lost = [&](const Value& value) { return !value.is_null() && convert(value).is_null(); };
    // Numbers and dates keep their order, if they can all be converted.
    if (type == ValueTag::Text || (is_counted && std::ranges::any_of(ends, is_lost)))
      append_extremes(values, Collation::Binary, convert, kept, cancel);
  }
  return Value::array(std::move(kept));
}

bool is_all(const QuantifiedExpr& comparison) { return comparison.quantifier == Quantifier::All; }

// `= ANY` is IN, and `<> ALL` is NOT IN.
bool asks_for_member(const QuantifiedExpr& comparison) {
  return comparison.op == (is_all(comparison) ? BinOp::NotEq : BinOp::Eq);
}

}  // namespace

void shorten_quantified(Expr& expr, const CancelFlag* cancel) {
  auto* quantified = expr.as<QuantifiedExpr>();
  auto* right = quantified != nullptr ? std::get_if<Box<Expr>>(&quantified->right) : nullptr;
  if (right == nullptr || !is_comparison(quantified->op)) return;
  auto* bound = (*right)->as<BoundColumnExpr>();
  auto* literal = (*right)->as<LiteralExpr>();
  if (bound == nullptr && literal == nullptr) return;
  Value& array = bound != nullptr ? bound->value : literal->value;
  if (array.tag() != ValueTag::Array) return;
  const Values values{{Column::Values, ValueTag::Null, array.as_array().data()}, array.as_array().size()};
  const auto type = find_ordered_type(values, cancel);
  if (!type) return;

  if (asks_for_member(*quantified))
    expr = make_in_set(std::move(*quantified->left), std::make_shared<ValueSet>(array.as_array(), cancel),
                       is_all(*quantified), bound != nullptr ? bound->collation : Collation::Binary);
  else
    array = keep_extremes(values, *type, cancel);
}

Expr quantify_over(const QuantifiedExpr& comparison, const ColumnRows& rows, Collation collation,
                   const CancelFlag* cancel) {
  const Values values{rows.column(0), rows.size()};
  const auto type = is_comparison(comparison.op) ? find_ordered_type(values, cancel) : std::nullopt;
  if (type && asks_for_member(comparison)) {
    auto set = std::make_shared<ValueSet>();
    rows.hand_to([&](Batch& batch) {
      set->add(batch, cancel);
      return true;
    });
    return make_in_set(*comparison.left, std::move(set), is_all(comparison), collation);
  }
  Value array = type ? keep_extremes(values, *type, cancel)
                     : Value::array(copy_values(values.column, values.size, cancel));
  return QuantifiedExpr{comparison.left, comparison.op, comparison.quantifier,
                        boxed(BoundColumnExpr{std::move(array), collation})};
}

}  // namespace vorlane
