#include "mem/access_log.h"

namespace vorlane {

void AccessLog::note(int64_t region_id, std::span<const int64_t> atom_ids, int64_t micros) {
  const std::lock_guard lock(mutex_);
  AtomAccesses& accesses = by_region_[region_id];
  for (const int64_t id : atom_ids) {
    AtomAccess& access = accesses[id];
    access.last_micros = micros;
    if (access.count < UINT32_MAX) ++access.count;
  }
}

AtomAccesses AccessLog::in(int64_t region_id) const {
  const std::lock_guard lock(mutex_);
  const auto found = by_region_.find(region_id);
  return found == by_region_.end() ? AtomAccesses() : found->second;
}

void AccessLog::forget(int64_t region_id) {
  const std::lock_guard lock(mutex_);
  by_region_.erase(region_id);
}

void AccessLog::forget(int64_t region_id, std::span<const int64_t> atom_ids) {
  const std::lock_guard lock(mutex_);
  const auto accesses = by_region_.find(region_id);
  if (accesses == by_region_.end()) return;
  for (const int64_t id : atom_ids) accesses->second.erase(id);
}

}  // namespace vorlane
