#pragma once

#include "sql/executor/ddl/ddl_context.h"
#include "sql/executor/query_context.h"
#include "sql/planner/relation.h"
#include "sql/tree/query.h"

namespace vorlane {

// A materialised view is a table with the rows of a query; the first column is its key. This is how the one
// becomes the other, for CREATE as for REFRESH.

// The result of the view's query. Fails with `Unsupported` when that calls a volatile function where it
// computes.
Relation run_matview_query(const QueryContext& queries, const SelectQuery& query);

// Gives each column of `storage` the type of its values in `result`, and the collation that goes with it.
// INTEGER beside REAL makes it REAL, and the values too. With any other mixture it has no type, and can then
// be neither the key nor in an index: `TypeMismatch`. A column of NULLs keeps the type that it has. Returns
// whether anything has changed.
bool fit_column_types(TableSchema& storage, Relation& result);

// Fails with `NotNullViolation` when the value of the first column is NULL.
void check_matview_key(const Value& key);

// Adds rows to the table and its indexes.
void insert_matview_rows(const DdlContext& ddl, const TableSchema& storage, const ColumnRows& rows);

// The records of both, and then the catalog.
void save_matview(const DdlContext& ddl, const MatviewDef& view, const TableSchema& storage);

}  // namespace vorlane
