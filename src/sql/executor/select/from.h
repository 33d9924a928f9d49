#pragma once

#include <string>
#include <vector>

#include "sql/executor/query_context.h"
#include "sql/planner/relation.h"
#include "sql/tree/query.h"

namespace vorlane {

// One item of FROM with its rows.
struct SourceRelation {
  std::string qualifier;  // its alias, else its name, in lower case
  Relation relation;
};

// What an item of FROM stands for, which is not LATERAL. Fails with `TableNotFound`.
SourceRelation load_source(const QueryContext& queries, const FromItem& item);

}  // namespace vorlane
