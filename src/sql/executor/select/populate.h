#pragma once

#include <vector>

#include "sql/planner/relation.h"
#include "sql/schema/table_schema.h"
#include "sql/value/value.h"

namespace vorlane {

class CancelFlag;

// JSONB_POPULATE_RECORD and JSONB_POPULATE_RECORDSET: an object, or each one of an array, as a row of a
// table. A column gets the member of its name, converted as CAST does, and NULL when there is none. No rows
// for NULL.
std::vector<Row> populate_record(const TableSchema& table, const Value& document, const CancelFlag* cancel);
std::vector<Row> populate_recordset(const TableSchema& table, const Value& document,
                                    const CancelFlag* cancel);

}  // namespace vorlane
