#pragma once

#include "python/binding/definition.h"
#include "sql/value/result.h"

namespace vorlane {

PyRef sql_value_to_py(const Value& value);

// An int, a QueryResult or None.
PyRef execution_result_to_py(ExecutionResult result);

// A QueryResult keeps SQL's values and makes Python objects only of what is read.
template <>
inline constexpr bool kIsPythonClass<QueryResult> = true;
ClassDefinition describe_query_result();

}  // namespace vorlane
