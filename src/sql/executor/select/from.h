#pragma once

#include <string>
#include <vector>

#include "sql/executor/query_context.h"
#include "sql/planner/relation.h"
#include "sql/tree/query.h"

namespace vorlane {

// One item of FROM with its rows. All names are lower-case.
struct SourceRelation {
  std::string qualifier;  // its alias, else its name
  std::string name;
  Relation relation;
};

// What the first item of FROM stands for. An entry of WITH comes before a table of the catalog. Fails with
// `TableNotFound`.
SourceRelation load_source(const QueryContext& queries, const SelectStmt& select);

// The table of the catalog that a name in FROM means; null when it means something else, or nothing.
TablePtr find_source_table(const QueryContext& queries, const std::string& name);

// The rows of one more item of FROM. Each column has its source's qualifier in front.
Relation load_joined_source(const QueryContext& queries, const JoinClause& join);

// Puts the qualifier in front of the columns' names.
Relation qualified(SourceRelation source);

// All items of FROM, joined in the order in which they are written. Each column has its source's qualifier in
// front.
Relation join_sources(const QueryContext& queries, const SelectStmt& select);

}  // namespace vorlane
