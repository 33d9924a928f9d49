#include "python/temporal.h"

#include <datetime.h>

#include "python/binding/to_python.h"
#include "sql/datetime/calendar.h"
#include "sql/datetime/text.h"

namespace vorlane {
namespace {

bool python_knows(int64_t year) { return year >= 1 && year <= 9999; }

int64_t days_of(PyObject* date) {
  return days_from_civil({PyDateTime_GET_YEAR(date), PyDateTime_GET_MONTH(date), PyDateTime_GET_DAY(date)});
}

constexpr int64_t micros_of(int64_t hour, int64_t minute, int64_t second, int64_t micros) {
  return ((hour * 60 + minute) * 60 + second) * kMicrosPerSecond + micros;
}

int64_t micros_of_day(PyObject* datetime) {
  return micros_of(PyDateTime_DATE_GET_HOUR(datetime), PyDateTime_DATE_GET_MINUTE(datetime),
                   PyDateTime_DATE_GET_SECOND(datetime), PyDateTime_DATE_GET_MICROSECOND(datetime));
}

// How far the clock of a datetime is ahead of UTC; 0 when it does not say.
int64_t utc_offset(PyObject* datetime) {
  const PyRef offset = checked(PyObject_CallMethod(datetime, "utcoffset", nullptr));
  if (offset.get() == Py_None) return 0;
  if (!PyDelta_Check(offset.get())) raise(PyExc_ValueError, "datetime utcoffset must be a timedelta");
  return PyDateTime_DELTA_GET_DAYS(offset.get()) * kMicrosPerDay +
         PyDateTime_DELTA_GET_SECONDS(offset.get()) * kMicrosPerSecond +
         PyDateTime_DELTA_GET_MICROSECONDS(offset.get());
}

}  // namespace

void import_datetime() {
  PyDateTime_IMPORT;
  if (PyDateTimeAPI == nullptr) throw PythonError();
}

std::optional<Value> temporal_to_sql(PyObject* object) {
  if (PyDateTime_Check(object))
    return Value::timestamp(days_of(object) * kMicrosPerDay + micros_of_day(object) - utc_offset(object));
  if (PyDate_Check(object)) return Value::date(static_cast<int32_t>(days_of(object)));
  if (PyTime_Check(object))
    return Value::time(micros_of(PyDateTime_TIME_GET_HOUR(object), PyDateTime_TIME_GET_MINUTE(object),
                                 PyDateTime_TIME_GET_SECOND(object),
                                 PyDateTime_TIME_GET_MICROSECOND(object)));
  return std::nullopt;
}

PyRef date_to_python(int32_t days) {
  const CivilDate date = civil_from_days(days);
  if (!python_knows(date.year)) return to_python(format_date(days));
  return checked(PyDate_FromDate(static_cast<int>(date.year), date.month, date.day));
}

PyRef time_to_python(int64_t micros) {
  if (micros >= kMicrosPerDay) return to_python(format_time_of_day(micros));
  const ClockTime time = split_time_of_day(micros);
  return checked(PyTime_FromTime(static_cast<int>(time.hour), time.minute, time.second, time.micros));
}

PyRef timestamp_to_python(int64_t micros) {
  const auto [day, micros_of_that_day] = split_timestamp(micros);
  const CivilDate date = civil_from_days(day);
  if (!python_knows(date.year)) return to_python(format_timestamp(micros));
  const ClockTime time = split_time_of_day(micros_of_that_day);
  return checked(PyDateTime_FromDateAndTime(static_cast<int>(date.year), date.month, date.day,
                                            static_cast<int>(time.hour), time.minute, time.second,
                                            time.micros));
}

}  // namespace vorlane
