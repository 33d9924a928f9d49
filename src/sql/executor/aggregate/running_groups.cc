#include "sql/executor/aggregate/running_groups.h"

#include <algorithm>
#include <utility>

#include "base/ascii.h"
#include "base/cancel.h"
#include "sql/eval/comparison.h"
#include "sql/executor/aggregate/accumulators.h"

namespace vorlane {
namespace {

class CountAccumulator {
 public:
  void add(const Value& value) noexcept { count_ += !value.is_null(); }
  Value result() const noexcept { return Value::integer(count_); }

 private:
  int64_t count_ = 0;
};

class CountedRows : public RunningCall {
 public:
  void add(std::span<const Row>, std::span<const uint32_t> groups) override {
    for (const uint32_t group : groups) {
      if (group >= counts_.size()) counts_.resize(group + 1);
      ++counts_[group];
    }
  }
  Value result(uint32_t group) const override {
    return Value::integer(group < counts_.size() ? counts_[group] : 0);
  }

 private:
  std::vector<int64_t> counts_;
};

// Lets the first of equal values in each group pass.
class DistinctValues {
 public:
  explicit DistinctValues(Collation collation) : seen_({Collation::Binary, collation}) {}

  bool is_new(uint32_t group, const Value& value) {
    pair_[0] = Value::integer(group);
    pair_[1] = value;
    return seen_.insert(pair_);
  }

 private:
  RowSet seen_;
  Row pair_ = Row(2);  // scratch
};

Collation collation_of(const FunctionCall& call, const RowEvaluator& evaluate) {
  return effective_collation(call.args[0], evaluate.scope).value_or(Collation::Binary);
}

template <class Accumulator>
class AccumulatedValues : public RunningCall {
 public:
  AccumulatedValues(const FunctionCall& call, Accumulator empty, const RowEvaluator& evaluate)
      : argument_(call.args[0]), empty_(std::move(empty)), evaluate_(evaluate) {
    if (call.distinct) distinct_.emplace(collation_of(call, evaluate));
  }

  void add(std::span<const Row> rows, std::span<const uint32_t> groups) override {
    // A column is read in place; everything else is computed.
    const auto column = plain_column(argument_);
    for (size_t i = 0; i < rows.size(); ++i) {
      if (groups[i] >= accumulators_.size()) accumulators_.resize(groups[i] + 1, empty_);
      if (column && *column < rows[i].size())
        add_value(groups[i], rows[i][*column]);
      else
        add_value(groups[i], evaluate_(argument_, rows[i]));
    }
  }
  Value result(uint32_t group) const override {
    return group < accumulators_.size() ? accumulators_[group].result() : empty_.result();
  }

 private:
  void add_value(uint32_t group, const Value& value) {
    if (!distinct_ || distinct_->is_new(group, value)) accumulators_[group].add(value);
  }

  const Expr& argument_;
  const Accumulator empty_;
  const RowEvaluator& evaluate_;
  std::optional<DistinctValues> distinct_;
  std::vector<Accumulator> accumulators_;  // by number of the group
};

template <class Accumulator>
std::unique_ptr<RunningCall> accumulate(const FunctionCall& call, Accumulator empty,
                                        const RowEvaluator& evaluate) {
  return std::make_unique<AccumulatedValues<Accumulator>>(call, std::move(empty), evaluate);
}

std::unique_ptr<RunningCall> make_call(const Expr& expr, const RowEvaluator& evaluate) {
  const auto* function = expr.as<FunctionExpr>();
  if (function == nullptr || function->call->args.empty()) return std::make_unique<CountedRows>();
  const std::string name = ascii_upper(function->call->name);
  const FunctionCall& call = *function->call;
  if (name == "COUNT") return accumulate(call, CountAccumulator(), evaluate);
  if (name == "SUM") return accumulate(call, SumAccumulator(), evaluate);
  if (name == "AVG") return accumulate(call, AverageAccumulator(), evaluate);
  const auto side = name == "MIN" ? ExtremeAccumulator::Smallest : ExtremeAccumulator::Largest;
  return accumulate(call, ExtremeAccumulator(side, collation_of(call, evaluate)), evaluate);
}

}  // namespace

bool RunningGroups::serves(const Expr& call) {
  const auto* function = call.as<FunctionExpr>();
  if (function == nullptr) return true;  // COUNT(*)
  const FunctionCall& written = *function->call;
  if (written.filter) return false;
  const std::string name = ascii_upper(written.name);
  if (name == "COUNT") return written.args.size() <= 1;
  return written.args.size() == 1 && (name == "SUM" || name == "AVG" || name == "MIN" || name == "MAX");
}

RunningGroups::RunningGroups(std::span<const Expr> keys, std::span<const Expr> calls,
                             const RowEvaluator& evaluate)
    : keys_(keys), evaluate_(evaluate), numbers_(keys, evaluate) {
  for (const Expr& call : calls) calls_.push_back(make_call(call, evaluate));
}

void RunningGroups::add(std::span<const Row> rows) {
  constexpr size_t kAtOnce = 1024;  // stay in the cache for all calls, and keep no cancellation waiting
  for (size_t first = 0; first < rows.size(); first += kAtOnce)
    add_few(rows.subspan(first, std::min(kAtOnce, rows.size() - first)));
}

void RunningGroups::add_few(std::span<const Row> rows) {
  poll_cancel(evaluate_.cancel());
  group_of_.assign(rows.size(), 0);
  if (!keys_.empty())
    std::ranges::transform(rows, group_of_.begin(), [&](const Row& row) { return numbers_.of(row); });
  for (size_t i = 0; i < rows.size(); ++i)
    if (group_of_[i] == first_rows_.size()) first_rows_.push_back(rows[i]);
  for (const auto& call : calls_) call->add(rows, group_of_);
}

std::vector<Row> RunningGroups::finish(size_t width) const {
  const std::vector<uint32_t> order = keys_.empty() ? std::vector<uint32_t>{0} : numbers_.in_order();
  std::vector<Row> rows;
  rows.reserve(order.size());
  for (const uint32_t group : order) {
    Row& row = rows.emplace_back(group < first_rows_.size() ? first_rows_[group] : Row());
    row.resize(width);
    for (const auto& call : calls_) row.push_back(call->result(group));
  }
  return rows;
}

}  // namespace vorlane
