#include "buffer/digest_cache.h"

#include <algorithm>
#include <bit>
#include <cstddef>
#include <new>
#include <utility>

namespace vorlane {
namespace {

constexpr size_t kMostEntries = 1 << 23;  // 256 MiB

}  // namespace

std::optional<MerkleHash> DigestCache::find(PageId id) {
  const std::lock_guard lock(mutex_);
  const Entry& entry = place_of(id);
  if (entry.id_and_one != id + 1) return std::nullopt;
  return entry.hash;
}

void DigestCache::put(PageId id, const MerkleHash& hash) noexcept {
  const std::lock_guard lock(mutex_);
  place_of(id) = {id + 1, hash};
}

void DigestCache::grow(PageId high_water_mark) {
  const size_t size = std::min(std::bit_ceil(size_t{high_water_mark}), kMostEntries);
  const std::lock_guard lock(mutex_);
  if (size <= size_) return;
  const Entries old = std::exchange(entries_, make_entries(size));
  const size_t old_size = std::exchange(size_, size);
  for (size_t i = 0; i < old_size; ++i)
    if (old[i].id_and_one != 0) place_of(old[i].id_and_one - 1) = old[i];
}

// The system gives large arrays as zeros that take no memory until they are written.
DigestCache::Entries DigestCache::make_entries(size_t count) {
  Entries entries(static_cast<Entry*>(std::calloc(count, sizeof(Entry))));
  if (!entries) throw std::bad_alloc();
  return entries;
}

}  // namespace vorlane
