#include "core/region_store.h"

#include <fmt/format.h>

#include <algorithm>
#include <filesystem>

#include "base/storage_error.h"

namespace vorlane {
namespace {

uint32_t find_free_slot(SlotFile& file, uint32_t first) {
  for (uint32_t slot = std::min(first, file.slot_count());; ++slot) {
    if (slot == file.slot_count()) file.grow(1);
    if (file.read(slot).is_usable()) return slot;
  }
}

}  // namespace

const SlotFileKind RegionKeyStore::kKind = {
    .magic = 0x52474E53,
    .step = 64,
    .missing = "region key store '{}' is missing",
    .too_short = "store smaller than header",
    .no_header = "no valid header copy (wrong key or corrupt store)",
    .no_valid_copy = "slot {} has no valid copy",
    .out_of_bounds = "slot {} out of bounds",
    .count_overflow = "region-store slot count overflow",
    .no_live_key = "forget of slot {} which holds no live key",
    .other_generation = "slot {} holds region {} at gen {} not {}",
    .erased_before = "region slot {} is tombstoned at gen {} before {}",
    .key_not_kept = "write_live of slot {} did not persist",
    .tombstone_not_kept = "tombstone of slot {} did not persist",
    .not_cleaned = "{}; additionally failed to clean region slot {}: {}",
};

RegionKeyStore::RegionKeyStore(const SlotFileIdentity& identity, SlotFile file) : identity_(identity) {
  file.scrub();
}

RegionKeyStore RegionKeyStore::open(const SlotFileIdentity& identity) {
  return RegionKeyStore(identity, SlotFile::open(kKind, identity));
}

RegionKeyStore RegionKeyStore::open_or_create(const SlotFileIdentity& identity, const FileRights& rights) {
  return RegionKeyStore(identity, SlotFile::open_or_create(kKind, identity, rights));
}

SlotFile RegionKeyStore::file() const { return SlotFile::open_for_reading(kKind, identity_); }

std::string RegionKeyStore::path_beside(const std::string& key_path) {
  return std::filesystem::path(key_path).replace_extension("vorlane-regions");
}

KeyRef RegionKeyStore::reserve(const NewKey& key) {
  SlotFile file = SlotFile::open(kKind, identity_);
  first_free_ = find_free_slot(file, first_free_);
  return file.reserve({&first_free_, 1}, {&key, 1}).front();
}

void RegionKeyStore::erase(const KeyRef& key) {
  SlotFile file = SlotFile::open(kKind, identity_);
  const SlotFile::Slot slot = file.read(key.slot);
  if (slot.record.state == SlotState::Live && slot.record.owner_id != key.owner_id) {
    if (slot.record.generation > key.generation) return;  // used again since
    throw StorageError(
        StorageError::RegionStoreCorrupt,
        fmt::format("slot {} holds region {} not {}", key.slot, slot.record.owner_id, key.owner_id));
  }
  file.bury({file.plan_erasure(slot, key)});
  first_free_ = std::min(first_free_, key.slot);
}

}  // namespace vorlane
