#include "sql/executor/aggregate/aggregates.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/ascii.h"
#include "json/value.h"
#include "sql/eval/comparison.h"
#include "sql/executor/aggregate/accumulators.h"
#include "sql/executor/sort/row_set.h"
#include "sql/json/convert.h"
#include "sql/tree/expr_traits.h"
#include "sql/tree/walk.h"
#include "sql/value/refuse.h"
#include "sql/value/value_text.h"

namespace vorlane {
namespace {

// One aggregate call over the rows of one group.
class AggregateCall {
 public:
  AggregateCall(const FunctionCall& call, const std::vector<Row>& rows, std::span<const uint32_t> group,
                const RowEvaluator& evaluate)
      : call_(call), name_(ascii_upper(call.name)), rows_(rows), group_(group), evaluate_(evaluate) {}

  Value compute() {
    if (name_ == "JSON_OBJECT_AGG") return json_object(ValueTag::Json);
    if (name_ == "JSONB_OBJECT_AGG") return json_object(ValueTag::Jsonb);
    if (name_ == "COUNT") return count();
    if (call_.args.size() != 1) refuse(fmt::format("{} with {} args", name_, call_.args.size()));
    if (name_ == "SUM") return accumulate(SumAccumulator());
    if (name_ == "AVG") return accumulate(AverageAccumulator());
    if (name_ == "MIN") return accumulate(ExtremeAccumulator(ExtremeAccumulator::Smallest, collation()));
    if (name_ == "MAX") return accumulate(ExtremeAccumulator(ExtremeAccumulator::Largest, collation()));
    if (name_ == "JSON_AGG") return json_array(ValueTag::Json);
    if (name_ == "JSONB_AGG") return json_array(ValueTag::Jsonb);
    refuse("aggregate function: " + name_);
  }

 private:
  Collation collation() const {
    return effective_collation(call_.args[0], evaluate_.scope).value_or(Collation::Binary);
  }

  // Calls visit(row) for those that FILTER lets pass.
  template <class Visit>
  void for_each_row(Visit&& visit) const {
    CancelTicker ticker(evaluate_.cancel());
    ticker.poll();
    for (const uint32_t number : group_) {
      ticker.tick();
      const Row& row = rows_[number];
      if (!call_.filter || is_true(evaluate_(*call_.filter, row))) visit(row);
    }
  }

  // Calls visit(value) for the argument's value in each of these rows, with DISTINCT for the first of equal
  // ones.
  template <class Visit>
  void for_each_value(Visit&& visit) const {
    const Expr& argument = call_.args[0];
    // A column is read in place; everything else is computed.
    const auto* column = argument.as<InputRefExpr>();
    RowSet seen({collation()});
    for_each_row([&](const Row& row) {
      Value computed;
      const Value& value = column != nullptr && column->index < row.size()
                               ? row[column->index]
                               : computed = evaluate_(argument, row);
      if (!call_.distinct || seen.insert({value})) visit(value);
    });
  }

  template <class Accumulator>
  Value accumulate(Accumulator accumulator) const {
    for_each_value([&](const Value& value) { accumulator.add(value); });
    return accumulator.result();
  }

  Value count() const {
    if (call_.args.size() > 1) refuse(fmt::format("COUNT with {} args", call_.args.size()));
    int64_t count = 0;
    if (call_.args.empty())
      for_each_row([&](const Row&) { ++count; });
    else
      for_each_value([&](const Value& value) { count += !value.is_null(); });
    return Value::integer(count);
  }

  Value json_array(ValueTag type) const {
    JsonArray elements;
    for_each_value([&](const Value& value) { elements.push_back(value_to_json(value, evaluate_.cancel())); });
    if (elements.empty()) return Value();
    return json_to_value(JsonValue(std::move(elements)), type, evaluate_.cancel());
  }

  Value json_object(ValueTag type) const {
    if (call_.args.size() != 2) refuse(name_ + " requires 2 arguments");
    if (call_.distinct) refuse("DISTINCT not supported with " + name_);
    std::vector<JsonMember> members;
    bool has_rows = false;
    for_each_row([&](const Row& row) {
      has_rows = true;
      const Value key = evaluate_(call_.args[0], row);
      const Value value = evaluate_(call_.args[1], row);
      if (key.is_null()) return;
      const bool is_text = key.tag() == ValueTag::Text || key.tag() == ValueTag::Json;
      members.push_back(
          {is_text ? key.as_text() : Text(value_to_display(key)), value_to_json(value, evaluate_.cancel())});
    });
    if (!has_rows) return Value();
    return json_to_value(JsonValue(JsonObject(std::move(members))), type, evaluate_.cancel());
  }

  const FunctionCall& call_;
  const std::string name_;
  const std::vector<Row>& rows_;
  const std::span<const uint32_t> group_;
  const RowEvaluator& evaluate_;
};

}  // namespace

bool is_aggregate_call(const Expr& expr) {
  const auto* function = expr.as<FunctionExpr>();
  return expr.as<CountStarExpr>() != nullptr ||
         (function != nullptr &&
          is_aggregate_function(ascii_upper(function->call->name), function->call->args.size()));
}

Value compute_aggregate(const Expr& call, const std::vector<Row>& rows, std::span<const uint32_t> group,
                        const RowEvaluator& evaluate) {
  if (call.as<CountStarExpr>()) return Value::integer(static_cast<int64_t>(group.size()));
  return AggregateCall(*call.as<FunctionExpr>()->call, rows, group, evaluate).compute();
}

void hoist_aggregate_calls(Expr& expr, std::vector<Expr>& calls, uint32_t first, const ColumnScope& scope) {
  if (!is_aggregate_call(expr)) {
    for_each_child(expr, [&](Expr& child) { hoist_aggregate_calls(child, calls, first, scope); });
    return;
  }
  const Collation collation = effective_collation(expr, scope).value_or(Collation::Binary);
  const auto position = static_cast<uint32_t>(first + calls.size());
  calls.push_back(std::exchange(expr, InputRefExpr{position, collation}));
}

}  // namespace vorlane
