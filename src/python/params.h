#pragma once

#include <optional>
#include <vector>

#include "python/binding/from_python.h"
#include "sql/value/value.h"

namespace vorlane {

// The sequence in which a caller gives the parameters of a statement.
struct SqlParams : Items {
  using Items::Items;
};

template <>
struct FromPython<SqlParams> {
  static SqlParams convert(PyObject* object);
};

// Python objects as the parameters of a statement. The first that SQL has no value for ends it with an
// exception.
std::vector<Value> sql_params_from_py(const std::optional<SqlParams>& params);
Value py_to_sql_value(PyObject* object);

}  // namespace vorlane
