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

void MemoryEngine::note_accesses(int64_t region_id, std::span<const int64_t> atom_ids, int64_t micros) {
  const auto locked = lock();
  AtomAccesses& accesses = accesses_[region_id];
  for (const int64_t id : atom_ids) {
    AtomAccess& access = accesses[id];
    access.last_micros = micros;
    if (access.count < UINT32_MAX) ++access.count;
  }
}

AtomAccesses MemoryEngine::accesses(int64_t region_id) const {
  const auto locked = lock();
  const auto found = accesses_.find(region_id);
  return found == accesses_.end() ? AtomAccesses() : found->second;
}

void MemoryEngine::forget_accesses(int64_t region_id) {
  const auto locked = lock();
  accesses_.erase(region_id);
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
