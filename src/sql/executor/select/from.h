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

// Puts the qualifier in front of the columns' names.
Relation qualified(SourceRelation source);

// All items of FROM, joined in the order in which they are written. Each column has its source's qualifier in
// front. Rows that WHERE would not let pass may be missing.
Relation join_sources(const QueryContext& queries, const SelectStmt& select);

}  // namespace vorlane
