#pragma once

#include "base/attachments.h"
#include "sql/schema/catalog.h"
#include "txn/txn.h"

namespace vorlane {

// How a session's catalog follows the trees that define it. A session brings it up to date at the beginning
// of each statement:
//
//   refresh_catalog(catalog, txn, database);    // costs a comparison while nobody has committed
//   ... a statement changes trees and catalog ...
//   confirm_catalog(catalog, txn);
//   publish_catalog(catalog, commit(std::move(txn)), database);
//
// `database` are the attachments of the open database: there lies the last schema that anybody has loaded or
// made, for all sessions.

// Fails with `InvalidValue` when a record is none; the catalog then stays as it was.
void refresh_catalog(Catalog& catalog, Txn& txn, Attachments& database);

// The catalog says what the trees say, changes of the transaction included.
void confirm_catalog(Catalog& catalog, Txn& txn);

// After the commit, with its generation. It may have changed anything or nothing.
void publish_catalog(Catalog& catalog, uint64_t generation, Attachments& database);

// Everything that the trees define.
std::shared_ptr<const SchemaObjects> load_schema_objects(Txn& txn);

}  // namespace vorlane
