#pragma once

#include <string_view>

#include "sql/schema/catalog.h"
#include "txn/write_txn.h"

namespace vorlane {

// The records of the catalog's trees. Each function makes its tree when there is none. The session's catalog
// is changed afterwards, by the statement.

// Returns the schema as everybody will read it from now on, and as the catalog should have it. What could not
// be read back is refused with `InvalidValue`: one such record would lock everybody out.
TableSchema save_table_schema(WriteTxn& txn, const TableSchema& table);
void save_trigger_record(WriteTxn& txn, const TriggerDef& trigger);
void save_view_record(WriteTxn& txn, const ViewDef& view);
void save_matview_record(WriteTxn& txn, const MatviewDef& view);

// Nothing happens when there is no such record.
void delete_record(WriteTxn& txn, const char* tree, std::string_view name);

}  // namespace vorlane
