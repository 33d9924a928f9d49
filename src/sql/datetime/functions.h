#pragma once

#include <cstdint>
#include <string_view>

#include "sql/value/statement_context.h"
#include "sql/value/value.h"

namespace vorlane {

// What the SQL functions of dates and times compute, behind the entries that look at their arguments.

// The statement's clock as the session's zone shows it: the same for every row of a statement.
int32_t eval_current_date(const StatementContext& context);
int64_t eval_current_time(const StatementContext& context);
int64_t current_local_timestamp(const StatementContext& context);

// Rounds a time or timestamp to 0 to 6 digits behind the second, halves away from zero.
int64_t apply_time_precision(int64_t micros, int64_t precision);

// The microseconds of a TIMESTAMP, or of the midnight of a DATE. The second form refuses the infinities in
// the name of `function`.
int64_t timestamp_arg(const Value& value);
int64_t finite_timestamp_arg(const Value& value, const char* function);

// EXTRACT. Letter case does not matter in field names, nor in the unit names below.
Value eval_extract(std::string_view field, const Value& source);

// DATE_TRUNC: a value of the same type.
Value date_trunc_value(std::string_view unit, const Value& value);

// The instant at which the unit began on the clocks of a zone.
int64_t date_trunc_in_zone(std::string_view unit, int64_t timestamp, std::string_view zone);

// They carry days into months of 30 days, time into days of 24 hours, or both, until the signs agree.
Interval eval_justify_days(Interval interval);
Interval eval_justify_hours(Interval interval);
Interval eval_justify_interval(Interval interval);

// MAKE_DATE, MAKE_TIME and MAKE_TIMESTAMP; messages begin with the name of the `maker`, such as "make_date".
// A negative year counts back from Christ.
int32_t make_date_from_fields(const char* maker, int64_t year, int64_t month, int64_t day);
int64_t make_time_from_fields(const char* maker, int64_t hour, int64_t minute, const Value& seconds);

// AGE: the difference in years, months, days and time, as a calendar counts them.
Interval timestamp_age(int64_t a, int64_t b);

}  // namespace vorlane
