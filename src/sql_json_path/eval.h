#pragma once

#include <vector>

#include "base/cancel.h"
#include "base/result.h"
#include "json/value.h"
#include "sql_json_path/datetime/convert.h"
#include "sql_json_path/error.h"
#include "sql_json_path/item.h"
#include "sql_json_path/tree.h"

namespace vorlane {

// A path and what it is evaluated over.
struct PathQuery {
  const CompiledJsonPath& path;
  const JsonValue& document;
  const JsonValue* vars = nullptr;  // an object, when there are variables
  PathSession session;
  bool first_only = false;  // nobody looks at the second item, which may then be missing
  const CancelFlag* cancel = nullptr;
};

// The items that the path gives; all are JSON. They may refer to whatever the query refers to. A predicate
// gives one: true, false, or null when it is unknown.
Result<std::vector<PathItem>, JsonPathEvalError> jsonpath_eval(const PathQuery& query);

}  // namespace vorlane
