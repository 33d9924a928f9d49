#pragma once

#include <cstdint>
#include <optional>

#include "python/binding/ref.h"
#include "sql/value/value.h"

namespace vorlane {

// Dates and times between SQL and Python's `datetime` module.

// Call it once, before the others.
void import_datetime();

// The value of a datetime, date or time; nothing for other objects. An aware datetime becomes the moment that
// it names, a naive one stays as it reads.
std::optional<Value> temporal_to_sql(PyObject* object);

// Python knows the years 1 to 9999 and no 24:00. Beyond, the result is SQL's text.
PyRef date_to_python(int32_t days);
PyRef time_to_python(int64_t micros);
PyRef timestamp_to_python(int64_t micros);

}  // namespace vorlane
