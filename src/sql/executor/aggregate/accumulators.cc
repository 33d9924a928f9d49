#include "sql/executor/aggregate/accumulators.h"

#include <fmt/format.h>

#include <functional>
#include <optional>
#include <vector>

#include "base/cancel.h"
#include "base/large_vector.h"
#include "json/value.h"
#include "sql/datetime/arithmetic.h"
#include "sql/eval/comparison.h"
#include "sql/eval/kernels.h"
#include "sql/executor/aggregate/state_array.h"
#include "sql/json/convert.h"
#include "sql/value/compare.h"
#include "sql/value/refuse.h"
#include "sql/value/type_mismatch.h"
#include "sql/value/value_text.h"

namespace vorlane {
namespace {

// Writes what result_of(state) gives for each group. False as soon as that is nothing.
template <class State, class Number, class ResultOf>
bool gather(const StateArray<State>& states, std::span<const uint32_t> groups, Number* results,
            ResultOf result_of) {
  for (const uint32_t group : groups) {
    const std::optional<Number> result = result_of(states[group]);
    if (!result) return false;
    *results++ = *result;
  }
  return true;
}

// The rows of a batch in which a column is not NULL, with their groups.
struct PresentRows {
  const Column& column;
  std::span<const uint16_t> places;
  const uint32_t* group_at;

  // Calls add(state, place) for each of them, in order, with the state of its group.
  template <class States, class Add>
  void fold(States& states, Add add) const {
    if (column.nulls != nullptr || column.form >= Column::Values) {
      for (const uint16_t place : places)
        if (!column.is_null(place)) add(states[group_at[place]], place);
    } else if (states.size() == 1) {
      auto only = std::move(states[0]);  // stays in registers
      for (const uint16_t place : places) add(only, place);
      states[0] = std::move(only);
    } else {
      auto* const all = states.data();
      const uint32_t* const groups = group_at;
      for (const uint16_t place : places) add(all[groups[place]], place);
    }
  }
};

// SUM and AVG take numbers or intervals: the first value of a group decides which.
void check_addend(const Value& value, bool has_numbers, bool has_intervals) {
  const bool is_interval = value.tag() == ValueTag::Interval;
  if (has_intervals && !is_interval) throw type_mismatch("INTERVAL", value);
  if (!is_number(value.tag()) && (has_numbers || !is_interval)) throw type_mismatch("numeric", value);
}

class Counts : public Accumulators {
 public:
  void resize(size_t groups) override { counts_.resize(groups); }
  Value result(uint32_t group) const override { return Value::integer(counts_[group]); }
  bool gather_results(std::span<const uint32_t> groups, ColumnBuffer& results) const override {
    return gather(counts_, groups, results.make_numbers(ValueTag::Integer, groups.size()), std::identity());
  }

 protected:
  StateArray<int64_t> counts_;
};

class RowCounts : public Counts {
 public:
  bool add_all(const Batch& batch, const uint32_t* group_at) override {
    if (counts_.size() == 1)
      counts_[0] += std::ssize(batch.rows);
    else
      for (const uint16_t place : batch.rows) ++counts_[group_at[place]];
    return true;
  }
  void add(std::span<const Column>, size_t, uint32_t group) override { ++counts_[group]; }
};

class ValueCounts : public Counts {
 public:
  bool add_all(const Batch& batch, const uint32_t* group_at) override {
    PresentRows{batch.columns[0], batch.rows, group_at}.fold(counts_,
                                                             [](int64_t& count, size_t) { ++count; });
    return true;
  }
  void add(std::span<const Column> arguments, size_t row, uint32_t group) override {
    counts_[group] += !arguments[0].is_null(row);
  }
};

// Whole numbers add up exactly, however large the sum becomes on the way; they meet the others at the end.
class Sums : public Accumulators {
 public:
  void resize(size_t groups) override {
    groups_ = groups;
    if (groups > 0) return;
    integers_.resize(0);
    reals_.resize(0);
    intervals_.resize(0);
  }

  bool add_all(const Batch& batch, const uint32_t* group_at) override {
    const Column& column = batch.columns[0];
    if (!is_number(column.type) || !intervals_.empty()) return false;
    const PresentRows rows{column, batch.rows, group_at};
    if (column.form == Column::Numbers)
      rows.fold(in_use(integers_),
                [numbers = column.numbers()](auto& sum, size_t at) { sum.add(numbers[at]); });
    else
      rows.fold(in_use(reals_), [reals = column.reals()](auto& sum, size_t at) { sum.add(reals[at]); });
    return true;
  }

  void add(std::span<const Column> arguments, size_t row, uint32_t group) override {
    const Value value = arguments[0].at(row);
    if (value.is_null()) return;
    check_addend(value, find(integers_, group) || find(reals_, group), find(intervals_, group));
    if (value.tag() == ValueTag::Integer) return in_use(integers_)[group].add(value.as_integer());
    if (value.tag() == ValueTag::Real) return in_use(reals_)[group].add(value.as_real());
    Total<Interval>& sum = in_use(intervals_)[group];
    sum = {interval_add(sum.value, value.as_interval()), true};
  }

  Value result(uint32_t group) const override {
    if (const auto* intervals = find(intervals_, group)) return Value::interval(intervals->value);
    const auto* integers = find(integers_, group);
    const __int128 whole = integers != nullptr ? integers->value : 0;
    if (const auto* reals = find(reals_, group))
      return Value::real(reals->value + static_cast<double>(whole));
    if (whole != static_cast<int64_t>(whole)) throw SqlError(SqlError::IntegerOverflow);
    return integers != nullptr ? Value::integer(static_cast<int64_t>(whole)) : Value();
  }

  bool gather_results(std::span<const uint32_t> groups, ColumnBuffer& results) const override {
    if (integers_.empty() && reals_.size() == groups_)
      return gather(reals_, groups, results.make_reals(groups.size()), [](const Total<double>& sum) {
        return sum.has_any ? std::optional(sum.value) : std::nullopt;
      });
    if (!reals_.empty() || integers_.size() != groups_) return false;
    return gather(integers_, groups, results.make_numbers(ValueTag::Integer, groups.size()),
                  [](const auto& sum) {
                    const auto whole = static_cast<int64_t>(sum.value);
                    return sum.has_any && whole == sum.value ? std::optional(whole) : std::nullopt;
                  });
  }

 private:
  template <class T>
  struct Total {
    T value = {};
    bool has_any = false;

    void add(T addend) noexcept { *this = {Addition::apply(value, addend), true}; }
  };

  template <class T>
  StateArray<Total<T>>& in_use(StateArray<Total<T>>& totals) const {
    totals.resize(groups_);
    return totals;
  }
  // Null when the group has had no value of the type.
  template <class T>
  static const Total<T>* find(const StateArray<Total<T>>& totals, uint32_t group) noexcept {
    return group < totals.size() && totals[group].has_any ? &totals[group] : nullptr;
  }

  size_t groups_ = 0;
  // By group. Each grows only when a value of its type comes.
  StateArray<Total<__int128>> integers_;
  StateArray<Total<double>> reals_;
  StateArray<Total<Interval>> intervals_;
};

// Whole numbers are added as floats, one by one.
class Averages : public Accumulators {
 public:
  void resize(size_t groups) override {
    numbers_.resize(groups);
    if (!intervals_.empty()) intervals_.resize(groups);
  }

  bool add_all(const Batch& batch, const uint32_t* group_at) override {
    const Column& column = batch.columns[0];
    if (!is_number(column.type) || !intervals_.empty()) return false;
    const auto add_array = [&](const auto* array) {
      PresentRows{column, batch.rows, group_at}.fold(
          numbers_, [array](Numbers& numbers, size_t at) { numbers.add(static_cast<double>(array[at])); });
    };
    column.form == Column::Numbers ? add_array(column.numbers()) : add_array(column.reals());
    return true;
  }

  void add(std::span<const Column> arguments, size_t row, uint32_t group) override {
    const Value value = arguments[0].at(row);
    if (value.is_null()) return;
    check_addend(value, numbers_[group].count > 0, has_intervals(group));
    if (value.tag() == ValueTag::Integer) return numbers_[group].add(static_cast<double>(value.as_integer()));
    if (value.tag() == ValueTag::Real) return numbers_[group].add(value.as_real());
    intervals_.resize(numbers_.size());
    intervals_[group].add(value.as_interval());
  }

  Value result(uint32_t group) const override {
    if (has_intervals(group)) return Value::interval(intervals_[group].average());
    const std::optional<double> average = numbers_[group].average();
    return average ? Value::real(*average) : Value();
  }

  bool gather_results(std::span<const uint32_t> groups, ColumnBuffer& results) const override {
    return gather(numbers_, groups, results.make_reals(groups.size()), std::mem_fn(&Numbers::average));
  }

 private:
  struct Numbers {
    double total = 0;
    int64_t count = 0;

    void add(double number) noexcept { *this = {Addition::apply(total, number), count + 1}; }
    std::optional<double> average() const noexcept {
      return count > 0 ? std::optional(total / static_cast<double>(count)) : std::nullopt;
    }
  };

  struct Intervals {
    int64_t months = 0, days = 0;
    __int128 micros = 0;
    int64_t count = 0;

    void add(const Interval& interval) noexcept {
      *this = {months + interval.months, days + interval.days, micros + interval.micros, count + 1};
    }
    Interval average() const {
      const IntervalAmounts total(static_cast<double>(months), static_cast<double>(days),
                                  static_cast<double>(micros));
      return interval_divide(total, static_cast<double>(count));
    }
  };

  bool has_intervals(uint32_t group) const noexcept {
    return !intervals_.empty() && intervals_[group].count > 0;
  }

  StateArray<Numbers> numbers_;      // by group
  StateArray<Intervals> intervals_;  // the same, from the first interval on
};

class Extremes : public Accumulators {
 public:
  Extremes(ExtremeAccumulator::Side side, Collation collation) : side_(side), collation_(collation) {}

  void resize(size_t groups) override { extremes_.resize(groups, {side_, collation_}); }

  bool add_all(const Batch& batch, const uint32_t* group_at) override {
    const Column& column = batch.columns[0];
    // Only what may be better than the best so far becomes a Value.
    const auto add_array = [&](auto compare) {
      const auto worse = side_ == ExtremeAccumulator::Smallest ? std::partial_ordering::greater
                                                               : std::partial_ordering::less;
      PresentRows{column, batch.rows, group_at}.fold(extremes_, [&](ExtremeAccumulator& extreme, size_t at) {
        const Value& best = extreme.result();
        const auto order = best.tag() == column.type ? compare(at, best) : std::partial_ordering::unordered;
        if (order != worse && order != 0) extreme.add(column.at(at));
      });
    };
    if (column.form == Column::Numbers)
      add_array([&](size_t at, const Value& best) { return column.numbers()[at] <=> best.as_integer(); });
    else if (column.form == Column::Reals)
      add_array([&](size_t at, const Value& best) { return column.reals()[at] <=> best.as_real(); });
    else if (column.form == Column::Texts)
      add_array([&](size_t at, const Value& best) {
        return compare_text_collated(collation_, column.texts()[at], best.as_text());
      });
    return column.form < Column::Values;
  }

  void add(std::span<const Column> arguments, size_t row, uint32_t group) override {
    extremes_[group].add(arguments[0].at(row));
  }
  Value result(uint32_t group) const override { return extremes_[group].result(); }

 private:
  const ExtremeAccumulator::Side side_;
  const Collation collation_;
  LargeVector<ExtremeAccumulator> extremes_;  // by group
};

// JSON_AGG, of one argument, and JSON_OBJECT_AGG, of two. They need all their values, and keep them.
class JsonCollections : public Accumulators {
 public:
  JsonCollections(size_t arguments, ValueTag type, const RowEvaluator& evaluate)
      : columns_(arguments), type_(type), evaluate_(evaluate) {}

  void resize(size_t groups) override {
    lists_.resize(groups);
    if (groups > 0) return;
    next_.clear();
    for (ColumnBuffer& column : columns_) column.clear();
  }

  void add(std::span<const Column> arguments, size_t row, uint32_t group) override {
    for (size_t i = 0; i < columns_.size(); ++i) columns_[i].push_back(arguments[i].at(row));
    const auto kept = static_cast<uint32_t>(next_.size());
    next_.push_back(kNoRow);
    List& list = lists_[group];
    (list.first == kNoRow ? list.first : next_[list.last]) = kept;
    list.last = kept;
  }

  Value result(uint32_t group) const override {
    const uint32_t first = lists_[group].first;
    if (first == kNoRow) return Value();
    return json_to_value(columns_.size() == 1 ? array_from(first) : object_from(first), type_,
                         evaluate_.cancel());
  }

 private:
  struct List {
    uint32_t first = kNoRow, last = kNoRow;
  };

  JsonValue array_from(uint32_t first) const {
    JsonArray elements;
    CancelTicker ticker(evaluate_.cancel());
    for (uint32_t row = first; row != kNoRow; row = next_[row]) {
      ticker.tick();
      elements.push_back(value_to_json(columns_[0].view().at(row), evaluate_.cancel()));
    }
    return JsonValue(std::move(elements));
  }

  JsonValue object_from(uint32_t first) const {
    std::vector<JsonMember> members;
    CancelTicker ticker(evaluate_.cancel());
    for (uint32_t row = first; row != kNoRow; row = next_[row]) {
      ticker.tick();
      const Value key = columns_[0].view().at(row);
      if (key.is_null()) continue;
      const bool is_text = key.tag() == ValueTag::Text || key.tag() == ValueTag::Json;
      members.push_back({is_text ? key.as_text() : Text(value_to_display(key)),
                         value_to_json(columns_[1].view().at(row), evaluate_.cancel())});
    }
    return JsonValue(JsonObject(std::move(members)));
  }

  std::vector<ColumnBuffer> columns_;  // the arguments of all rows
  LargeVector<uint32_t> next_;         // for each of these rows the next one of its group
  StateArray<List> lists_;             // by group
  const ValueTag type_;
  const RowEvaluator& evaluate_;
};

}  // namespace

void ExtremeAccumulator::add(const Value& value) {
  if (value.is_null()) return;
  const bool replaces =
      best_.is_null() || (side_ == Smallest ? compare_values_collated(collation_, value, best_) < 0
                                            : compare_values_collated(collation_, value, best_) > 0);
  if (replaces) best_ = value;
}

std::unique_ptr<Accumulators> make_counters() { return std::make_unique<RowCounts>(); }

std::unique_ptr<Accumulators> make_accumulators(const FunctionCall& call, const RowEvaluator& evaluate) {
  const std::string name(call.name.view());
  const size_t count = call.args.size();
  const ValueTag json_type = name.starts_with("JSONB") ? ValueTag::Jsonb : ValueTag::Json;
  if (name == "JSON_OBJECT_AGG" || name == "JSONB_OBJECT_AGG") {
    if (count != 2) refuse(name + " requires 2 arguments");
    if (call.distinct) refuse("DISTINCT not supported with " + name);
    return std::make_unique<JsonCollections>(count, json_type, evaluate);
  }
  if (name == "COUNT" && count == 0) return make_counters();
  if (count != 1) refuse(fmt::format("{} with {} args", name, count));
  if (name == "COUNT") return std::make_unique<ValueCounts>();
  if (name == "SUM") return std::make_unique<Sums>();
  if (name == "AVG") return std::make_unique<Averages>();
  if (name == "JSON_AGG" || name == "JSONB_AGG")
    return std::make_unique<JsonCollections>(count, json_type, evaluate);
  if (name != "MIN" && name != "MAX") refuse("aggregate function: " + name);
  return std::make_unique<Extremes>(
      name == "MIN" ? ExtremeAccumulator::Smallest : ExtremeAccumulator::Largest,
      effective_collation(call.args[0], evaluate.scope).value_or(Collation::Binary));
}

}  // namespace vorlane
