#pragma once

#include <string>
#include <string_view>

#include "io/memory_io.h"
#include "sql/executor/ddl/create_index.h"
#include "sql/executor/ddl/create_table.h"
#include "sql/executor/ddl/drop.h"
#include "sql/executor/ddl/truncate.h"
#include "sql/parser/parse.h"
#include "sql/schema/catalog_load.h"
#include "support/failure.h"

namespace vorlane {

struct TestDatabase {
  std::unique_ptr<TxnManager> manager =
      TxnManager::create(std::make_unique<MemoryIo>(), {}, StorageOptions(), 1, {});
  Attachments attachments;
};

// Runs statements that change the schema, each in a transaction of its own.
class DdlSession {
 public:
  explicit DdlSession(TestDatabase& database, uint64_t number = 1) : database_(database), catalog_(number) {}

  // Returns the text of the error, or "".
  std::string run(std::string_view sql) {
    auto txn = database_.manager->begin_write();
    refresh_catalog(catalog_, *txn, database_.attachments);
    const Catalog before = catalog_;
    const std::string failure = failure_of([&] { execute(*txn, parse_sql(sql, TextOrigin::User)); });
    if (!failure.empty()) {
      catalog_.restore(before);
      return failure;
    }
    confirm_catalog(catalog_, *txn);
    publish_catalog(catalog_, commit(std::move(txn)), database_.attachments);
    return "";
  }

  // As the next statement would see it.
  const Catalog& catalog() {
    refresh_catalog(catalog_, *database_.manager->begin_read(), database_.attachments);
    return catalog_;
  }

 private:
  void execute(WriteTxn& txn, const Statement& statement) {
    if (const auto* create = statement.as<CreateTableStmt>()) execute_create_table(txn, catalog_, *create);
    if (const auto* create = statement.as<CreateIndexStmt>())
      execute_create_index(txn, catalog_, *create, {});
    if (const auto* drop = statement.as<DropTableStmt>()) execute_drop_table(txn, catalog_, *drop);
    if (const auto* drop = statement.as<DropIndexStmt>()) execute_drop_index(txn, catalog_, *drop);
    if (const auto* truncate = statement.as<TruncateStmt>()) execute_truncate(txn, catalog_, *truncate);
  }

  TestDatabase& database_;
  Catalog catalog_;
};

}  // namespace vorlane
