#include "sql/connection/commit.h"

#include <utility>

#include "sql/schema/catalog_load.h"
#include "txn/write_txn.h"

namespace vorlane {

void commit_statements(std::unique_ptr<WriteTxn> txn, Catalog& catalog, DatabaseCore& database) {
  publish_catalog(catalog, commit(std::move(txn)), database.attachments());
}

}  // namespace vorlane
