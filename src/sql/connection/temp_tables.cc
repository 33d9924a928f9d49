#include "sql/connection/temp_tables.h"

#include <algorithm>
#include <utility>

#include "sql/executor/ddl/drop.h"
#include "sql/schema/catalog_load.h"
#include "txn/write_txn.h"

namespace vorlane {

DeferredTempDrops::DeferredTempDrops(const SchemaObjects& found) {
  for (const auto& [name, table] : found.tables)
    if (is_temp_table(name)) tables_.push_back(name);
  is_waiting_ = !tables_.empty();
}

void DeferredTempDrops::add(const NameMap<std::string>& temp_names) noexcept {
  if (temp_names.empty() || fork_guard_.is_forked()) return;
  const std::lock_guard lock(mutex_);
  try {
    for (const auto& [name, stored_name] : temp_names) tables_.push_back(stored_name);
  } catch (const std::bad_alloc&) {  // the next opening of the database finds the rest
  }
  is_waiting_ = !tables_.empty();
}

void DeferredTempDrops::try_drop(DatabaseCore& database) noexcept {
  if (fork_guard_.is_forked()) return;
  try {
    drop(database);
  } catch (...) {  // they wait for the next time
  }
}

void DeferredTempDrops::drop(DatabaseCore& database) {
  std::unique_ptr<WriteTxn> txn = database.txn_manager().try_begin_write();
  if (txn == nullptr) return;
  std::unique_lock lock(mutex_);
  const std::vector<std::string> names = tables_;
  lock.unlock();

  Catalog catalog;
  refresh_catalog(catalog, *txn, database.attachments());
  for (const std::string& name : names)
    if (const TablePtr table = catalog.get_table(name)) drop_stored_table(*txn, catalog, *table);
  catalog.change([&](SchemaObjects& objects) {
    for (const std::string& name : names) {
      objects.tables.erase(name);
      objects.triggers.erase(name);
    }
  });
  confirm_catalog(catalog, *txn);
  publish_catalog(catalog, commit(std::move(txn)), database.attachments());

  lock.lock();
  std::erase_if(tables_, [&](const std::string& table) { return std::ranges::count(names, table) != 0; });
  is_waiting_ = !tables_.empty();
}

}  // namespace vorlane
