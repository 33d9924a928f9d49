#include "buffer/digest_cache.h"

#include <algorithm>
#include <bit>
#include <cstddef>
#include <utility>

namespace vorlane {
namespace {

constexpr size_t kMostEntries = 1 << 22;  // 128 MiB

}  // namespace

std::optional<MerkleHash> DigestCache::find(PageId id) {
  const std::lock_guard lock(mutex_);
  const Entry& entry = place_of(id);
  if (entry.id != id) return std::nullopt;
  return entry.hash;
}

void DigestCache::put(PageId id, const MerkleHash& hash) noexcept {
  const std::lock_guard lock(mutex_);
  place_of(id) = {id, hash};
}

void DigestCache::grow(PageId high_water_mark) {
  const size_t size = std::min(std::bit_ceil(size_t{high_water_mark}), kMostEntries);
  const std::lock_guard lock(mutex_);
  if (size <= entries_.size()) return;
  const std::vector<Entry> old = std::exchange(entries_, std::vector<Entry>(size));
  for (const Entry& entry : old)
    if (entry.id != kNoPage) place_of(entry.id) = entry;
}

}  // namespace vorlane
