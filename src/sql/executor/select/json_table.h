#pragma once

#include <vector>

#include "sql/planner/relation.h"
#include "sql/tree/query.h"
#include "sql/value/value.h"

namespace vorlane {

class CancelFlag;

// The columns that JSON_TABLE makes: those of a nested group stand in its place.
std::vector<SourceColumn> json_table_columns(const std::vector<JsonTableColumn>& columns);

// JSON_TABLE over a document. Each item that the row pattern selects gives a row, or with nested groups one
// for every combination of their rows. No rows for NULL.
std::vector<Row> json_table_rows(const JsonTableSpec& spec, const Value& document, const CancelFlag* cancel);

}  // namespace vorlane
