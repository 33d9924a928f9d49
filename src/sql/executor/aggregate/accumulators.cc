#include "sql/executor/aggregate/accumulators.h"

#include <limits>

#include "sql/datetime/arithmetic.h"
#include "sql/value/compare.h"
#include "sql/value/type_mismatch.h"

namespace vorlane {

void SumAccumulator::add(const Value& value) {
  if (value.is_null()) return;
  if (mode_ == Empty) mode_ = value.tag() == ValueTag::Interval ? Intervals : Numbers;
  if (mode_ == Intervals) {
    if (value.tag() != ValueTag::Interval) throw type_mismatch("INTERVAL", value);
    interval_ = interval_add(interval_, value.as_interval());
  } else if (value.tag() == ValueTag::Integer) {
    integers_ += value.as_integer();
  } else if (value.tag() == ValueTag::Real) {
    reals_ += value.as_real();
    has_real_ = true;
  } else {
    throw type_mismatch("numeric", value);
  }
}

Value SumAccumulator::result() const {
  if (mode_ == Empty) return Value();
  if (mode_ == Intervals) return Value::interval(interval_);
  if (has_real_) return Value::real(reals_ + static_cast<double>(integers_));
  if (integers_ != static_cast<int64_t>(integers_)) throw SqlError(SqlError::IntegerOverflow);
  return Value::integer(static_cast<int64_t>(integers_));
}

void AverageAccumulator::add(const Value& value) {
  if (value.is_null()) return;
  if (mode_ == Empty) mode_ = value.tag() == ValueTag::Interval ? Intervals : Numbers;
  ++count_;
  if (mode_ == Intervals) {
    if (value.tag() != ValueTag::Interval) throw type_mismatch("INTERVAL", value);
    months_ += value.as_interval().months;
    days_ += value.as_interval().days;
    micros_ += value.as_interval().micros;
  } else if (value.tag() == ValueTag::Integer) {
    total_ += static_cast<double>(value.as_integer());
  } else if (value.tag() == ValueTag::Real) {
    total_ += value.as_real();
  } else {
    throw type_mismatch("numeric", value);
  }
}

Value AverageAccumulator::result() const {
  if (mode_ == Empty) return Value();
  const auto count = static_cast<double>(count_);
  if (mode_ == Numbers) return Value::real(total_ / count);
  const IntervalAmounts total(static_cast<double>(months_), static_cast<double>(days_),
                              static_cast<double>(micros_));
  return Value::interval(interval_divide(total, count));
}

void ExtremeAccumulator::add(const Value& value) {
  if (value.is_null()) return;
  const bool replaces =
      best_.is_null() || (side_ == Smallest ? compare_values_collated(collation_, value, best_) < 0
                                            : compare_values_collated(collation_, value, best_) > 0);
  if (replaces) best_ = value;
}

}  // namespace vorlane
