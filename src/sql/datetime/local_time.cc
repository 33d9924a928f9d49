#include "sql/datetime/local_time.h"

#include "sql/value/sql_error.h"

namespace vorlane {

DayAndTime timestamp_to_local_parts(int64_t instant, const TimeZone& zone) {
  if (!is_instant_in_range(instant)) throw SqlError(SqlError::InvalidTimestampLiteral, kInstantOutOfRange);
  return split_timestamp(instant + offset_micros_at(instant, zone));
}

}  // namespace vorlane
