#include "mem/engine.h"

#include <utility>

#include "base/ascii.h"
#include "mem/error.h"
#include "mem/region/region_view.h"

namespace vorlane {

MemoryEngine::MemoryEngine(std::shared_ptr<DatabaseCore> database)
    : database_(std::move(database)), regions_(std::make_shared<RegionCache>()) {
  database_->keys().add_region_observer(regions_);
  database_->keys().add_atom_observer(regions_);
}

std::unique_lock<std::mutex> MemoryEngine::lock() const {
  database_->txn_manager().check_process();
  return std::unique_lock(mutex_);
}

Reranking MemoryEngine::reranking() const {
  const auto locked = lock();
  return reranking_;
}

void MemoryEngine::set_reranking(Reranking reranking) {
  const auto locked = lock();
  std::swap(reranking_, reranking);  // the old reranker ends when the lock is free
}

RegionHandle resolve_region(MemoryEngine& engine, std::string_view name) {
  check_cancelled(engine.database());
  const std::string folded = ascii_lower(name);
  if (RegionHandle region = engine.regions().find(folded)) return region;

  Connection connection(engine.database().shared_from_this());
  const bool is_stored = region_row_by_name(connection, folded).has_value();
  if (RegionHandle attached_meanwhile = engine.regions().find(folded)) return attached_meanwhile;
  throw MemError(is_stored ? MemError::RegionNotAttached : MemError::RegionNotFound, folded);
}

}  // namespace vorlane
