#pragma once

#include <memory>

#include "core/database.h"
#include "sql/schema/catalog.h"

namespace vorlane {

// Commits what statements have changed. The catalog must say what the transaction's trees say.
void commit_statements(std::unique_ptr<WriteTxn> txn, Catalog& catalog, DatabaseCore& database);

}  // namespace vorlane
