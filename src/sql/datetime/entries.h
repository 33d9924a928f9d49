#pragma once

#include <span>

#include "sql/value/statement_context.h"
#include "sql/value/value.h"

namespace vorlane {

// The SQL functions of dates and times. The caller has checked the number of arguments and has answered a
// NULL among them where the function's rule is to give NULL. Arguments of a kind that a function does not
// take fail with `TypeMismatch`.

using Arguments = std::span<const Value>;

// The clock of the transaction, of the statement, and of the wall.
Value sql_now(Arguments, const StatementContext& context);  // TRANSACTION_TIMESTAMP too
Value sql_statement_timestamp(Arguments, const StatementContext& context);
Value sql_clock_timestamp(Arguments, const StatementContext& context);

// The transaction's clock; the last four take the number of digits behind the second, and check themselves
// that there is at most one argument.
Value sql_current_date(Arguments, const StatementContext& context);
Value sql_current_time(Arguments arguments, const StatementContext& context);
Value sql_current_timestamp(Arguments arguments, const StatementContext& context);
Value sql_localtime(Arguments arguments, const StatementContext& context);
Value sql_localtimestamp(Arguments arguments, const StatementContext& context);

// Conversions.
Value sql_date(Arguments arguments, const StatementContext& context);
Value sql_time(Arguments arguments, const StatementContext& context);
Value sql_datetime(Arguments arguments, const StatementContext& context);
Value sql_julianday(Arguments arguments, const StatementContext& context);
Value sql_unixepoch(Arguments arguments, const StatementContext& context);
Value sql_at_timezone(Arguments arguments, const StatementContext& context);
Value sql_strftime(Arguments arguments, const StatementContext& context);

// Parts and amounts.
Value sql_extract(Arguments arguments, const StatementContext& context);  // DATE_PART and DATEPART too
Value sql_date_trunc(Arguments arguments, const StatementContext& context);
Value sql_date_bin(Arguments arguments, const StatementContext& context);
Value sql_isfinite(Arguments arguments, const StatementContext& context);
Value sql_age(Arguments arguments, const StatementContext& context);
Value sql_timediff(Arguments arguments, const StatementContext& context);
Value sql_justify_days(Arguments arguments, const StatementContext& context);
Value sql_justify_hours(Arguments arguments, const StatementContext& context);
Value sql_justify_interval(Arguments arguments, const StatementContext& context);

// Values from their fields. MAKE_INTERVAL takes a NULL as 0.
Value sql_make_date(Arguments arguments, const StatementContext& context);
Value sql_make_time(Arguments arguments, const StatementContext& context);
Value sql_make_timestamp(Arguments arguments, const StatementContext& context);
Value sql_make_interval(Arguments arguments, const StatementContext& context);

}  // namespace vorlane
