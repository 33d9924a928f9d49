#include "core/atom_store.h"

#include <fmt/format.h>

#include <algorithm>
#include <filesystem>
#include <iterator>
#include <unordered_set>

#include "base/storage_error.h"

namespace vorlane {

const SlotFileKind AtomKeyStore::kKind = {
    .magic = 0x41544D53,
    .step = 256,
    .missing = "atom key store '{}' is missing",
    .too_short = "atom store smaller than header",
    .no_header = "no valid atom-store header copy (wrong key or corrupt store)",
    .no_valid_copy = "atom slot {}: no valid copy",
    .out_of_bounds = "atom slot {} out of bounds",
    .count_overflow = "atom-store slot count overflow",
    .no_live_key = "forget of atom slot {} which holds no live key",
    .other_generation = "atom slot {} holds atom {} at gen {} not {}",
    .erased_before = "atom slot {} is tombstoned at gen {} before {}",
    .key_not_kept = "write_live of atom slot {} did not persist",
    .tombstone_not_kept = "tombstone of atom slot {} did not persist",
    .not_cleaned = "{}; additionally failed to clean atom slot {}: {}",
};

AtomKeyStore::AtomKeyStore(const SlotFileIdentity& identity, SlotFile file) : identity_(identity) {
  set_free_slots(file, file.scrub());
}

AtomKeyStore AtomKeyStore::open(const SlotFileIdentity& identity) {
  return AtomKeyStore(identity, SlotFile::open(kKind, identity));
}

AtomKeyStore AtomKeyStore::open_or_create(const SlotFileIdentity& identity, const FileRights& rights) {
  return AtomKeyStore(identity, SlotFile::open_or_create(kKind, identity, rights));
}

SlotFile AtomKeyStore::file() const { return SlotFile::open_for_reading(kKind, identity_); }

std::string AtomKeyStore::path_beside(const std::string& key_path) {
  return std::filesystem::path(key_path).replace_extension("vorlane-atomkeys");
}

// The list of free slots is made anew unless it fits the file, which may be another one than last time.
SlotFile AtomKeyStore::open_file(size_t slots_wanted) {
  SlotFile file = SlotFile::open(kKind, identity_);
  const auto next = std::span(free_slots_).last(std::min(slots_wanted, free_slots_.size()));
  const auto is_usable = [&](uint32_t slot) { return file.read(slot).is_usable(); };
  if (file.slot_count() != is_free_.size() || !std::ranges::all_of(next, is_usable))
    set_free_slots(file, file.usable_slots());
  return file;
}

void AtomKeyStore::set_free_slots(const SlotFile& file, std::vector<uint32_t> slots) {
  free_slots_ = std::move(slots);
  std::reverse(free_slots_.begin(), free_slots_.end());
  is_free_.assign(file.slot_count(), false);
  for (const uint32_t slot : free_slots_) is_free_[slot] = true;
}

// The new slots come after those that are free already, the lowest first.
void AtomKeyStore::grow(SlotFile& file, size_t slots_wanted) {
  const AwaitedSlots& awaited = *identity_.awaited;
  const uint32_t first = file.slot_count();
  file.grow(slots_wanted + std::distance(awaited.lower_bound(first), awaited.end()));
  is_free_.resize(file.slot_count(), false);
  std::vector<uint32_t> slots;
  for (uint32_t slot = file.slot_count(); slot-- > first;) {
    if (awaited.contains(slot)) continue;
    slots.push_back(slot);
    is_free_[slot] = true;
  }
  free_slots_.insert(free_slots_.begin(), slots.begin(), slots.end());
}

void AtomKeyStore::release(const SlotFile& file, uint32_t slot) {
  if (is_free_[slot] || !file.read(slot).is_usable()) return;
  free_slots_.push_back(slot);
  is_free_[slot] = true;
}

std::vector<KeyRef> AtomKeyStore::reserve(std::span<const NewKey> keys) {
  SlotFile file = open_file(keys.size());
  if (free_slots_.size() < keys.size()) grow(file, keys.size() - free_slots_.size());
  const std::vector<uint32_t> slots(free_slots_.rbegin(), free_slots_.rbegin() + keys.size());
  // After a failure they are left alone until the next repair.
  free_slots_.resize(free_slots_.size() - keys.size());
  for (const uint32_t slot : slots) is_free_[slot] = false;
  return file.reserve(slots, keys);
}

std::vector<SlotErasure> AtomKeyStore::erase(std::span<const KeyRef> keys) {
  std::unordered_set<uint32_t> slots;
  for (const KeyRef& key : keys)
    if (!slots.insert(key.slot).second)
      throw StorageError(StorageError::RegionStoreCorrupt,
                         fmt::format("duplicate atom slot {} in tombstone batch", key.slot));

  SlotFile file = open_file(0);
  std::vector<SlotFile::Change> tombstones;
  std::vector<SlotErasure> receipts;
  std::optional<uint32_t> unread;
  for (const KeyRef& key : keys) {
    const SlotFile::Slot slot = file.read(key.slot);
    if (slot.remains == SlotFile::Remains::Unread) {
      unread = key.slot;
      continue;
    }
    const bool is_live = slot.record.state == SlotState::Live;
    if (is_live && slot.record.owner_id != key.owner_id) continue;  // used again since
    tombstones.push_back(file.plan_erasure(slot, key));
    if (is_live) receipts.push_back({key.slot, key.owner_id, key.generation, key.generation + 1});
  }
  file.bury(std::move(tombstones));
  for (const KeyRef& key : keys) release(file, key.slot);
  if (unread) throw file.illegible(*unread);
  return receipts;
}

}  // namespace vorlane
