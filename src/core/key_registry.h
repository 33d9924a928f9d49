#pragma once

#include <atomic>
#include <cstdint>
#include <exception>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <string>
#include <utility>
#include <variant>
#include <vector>

#include "core/atom_store.h"
#include "core/region_store.h"
#include "core/use_counts.h"
#include "crypto/subkeys.h"

namespace vorlane {

class KeyRegistry;

// Something that is only kept to be destroyed once the locks are free: keys to wipe, an index to take down.
using Deferred = std::shared_ptr<void>;

// Told when keys are gone, so that it can drop what it had decrypted. It is called with no lock held but that
// of the key life cycle.
class AtomObserver {
 public:
  virtual ~AtomObserver() = default;
  virtual std::vector<Deferred> atoms_erased(std::span<const int64_t> atom_ids) = 0;
};
class RegionObserver {
 public:
  virtual ~RegionObserver() = default;
  virtual Deferred region_changed(int64_t region_id) = 0;  // may be null
};

// Holds the lock under which keys are checked, used and erased. Whoever erases one shows it. At its end it
// first lets go of the lock, then destroys what was deferred, in that order.
class KeyLifecycleGuard {
 public:
  explicit KeyLifecycleGuard(KeyRegistry& registry);
  ~KeyLifecycleGuard();
  KeyLifecycleGuard(const KeyLifecycleGuard&) = delete;
  KeyLifecycleGuard& operator=(const KeyLifecycleGuard&) = delete;

  void defer(Deferred value) { deferred_.push_back(std::move(value)); }

 private:
  std::unique_lock<std::mutex> lock_;
  std::vector<Deferred> deferred_;
};

// While they live, the keys of what they name cannot be erased.
using AtomsInUseGuard = UseCounts::Guard;
using RegionInUseGuard = UseCounts::Guard;

// What reading one of many slots gave.
using SlotOutcome = std::variant<SlotRecord, StorageError>;

// The keys of the memory engine in one open database: both stores, who uses keys and who wants to hear of
// their end. The stores open when first needed; reading does not open them. Any thread may call it. Without
// keys of its own, every call that needs a store throws `RegionKeysDisabled`.
class KeyRegistry {
 public:
  // `memory_generation` grows with every erasure, so that what was built from older keys can be told.
  KeyRegistry(std::string key_path, uint64_t file_id, std::optional<RegionStoreKeys> keys,
              std::atomic<uint64_t>& memory_generation);

  bool region_keys_enabled() const noexcept { return keys_.has_value(); }

  // Atoms. A store that does not exist yet is made by the first reservation; any other call that needs it
  // throws `Io` with ENOENT.
  KeyRef reserve_atom_key(int64_t atom_id, const WrappedKey& wrapped_key);
  std::vector<KeyRef> reserve_atom_keys(std::span<const NewKey> keys);
  std::vector<SlotErasure> erase_atom_keys(KeyLifecycleGuard& guard, std::span<const KeyRef> keys);
  std::vector<SlotRecord> read_atom_keys(std::span<const uint32_t> slots);
  std::vector<SlotOutcome> read_atom_slot_records(std::span<const uint32_t> slots);
  std::vector<bool> check_atom_keys_live(std::span<const KeyRef> keys);

  // For the start of a memory engine, which compares the store with its tables.
  void repair_atom_slots();
  std::vector<KeyRef> scan_atom_slots();

  [[nodiscard]] AtomsInUseGuard mark_atoms_in_use(std::vector<int64_t> atom_ids);
  std::optional<int64_t> first_atom_in_use(std::span<const int64_t> atom_ids) const;
  void add_atom_observer(const std::shared_ptr<AtomObserver>& observer);
  std::vector<Deferred> notify_atoms_erased(std::span<const int64_t> atom_ids);

  // Regions, likewise.
  KeyRef reserve_region_key(int64_t region_id, const WrappedKey& wrapped_key);
  void erase_region_key(KeyLifecycleGuard& guard, const KeyRef& key);
  SlotRecord read_region_key(uint32_t slot);
  std::vector<SlotOutcome> read_region_keys(std::span<const uint32_t> slots);
  std::vector<KeyRef> scan_region_slots();
  Key32 unwrap_region_key(const WrappedKey& wrapped_key) const;

  [[nodiscard]] RegionInUseGuard mark_region_in_use(int64_t region_id);
  bool is_region_in_use(int64_t region_id) const;
  void add_region_observer(const std::shared_ptr<RegionObserver>& observer);
  std::vector<Deferred> notify_region_changed(int64_t region_id);

  // Keeps the files of both stores as they are, for as long as the result lives.
  using StoresLock = std::pair<std::unique_lock<std::mutex>, std::unique_lock<std::mutex>>;
  [[nodiscard]] StoresLock hold_stores();

 private:
  friend class KeyLifecycleGuard;

  // Observers that may be gone.
  template <class Observer>
  class Observers {
   public:
    void add(const std::shared_ptr<Observer>& observer);
    std::vector<std::shared_ptr<Observer>> living();

   private:
    std::mutex mutex_;
    std::vector<std::weak_ptr<Observer>> observers_;
  };

  // A store that is opened when first needed.
  template <class Store>
  struct Lazy {
    std::mutex mutex;
    std::optional<Store> store;
  };

  template <class Store>
  SlotFileIdentity identity() const;
  template <class Store>
  Store& opened(Lazy<Store>& lazy);
  template <class Store>
  Store& opened_or_created(Lazy<Store>& lazy);
  template <class Store, class Read>
  auto read_file(Lazy<Store>& lazy, Read read);
  template <class Store, class Erase>
  std::exception_ptr try_erase(Lazy<Store>& lazy, Erase erase);
  template <class Store>
  std::vector<SlotOutcome> read_each(Lazy<Store>& lazy, std::span<const uint32_t> slots);

  const std::string key_path_;
  const uint64_t file_id_;
  const std::optional<RegionStoreKeys> keys_;
  std::atomic<uint64_t>& memory_generation_;

  // Locks are taken in this order; the others here are only held for a lookup.
  std::mutex key_lifecycle_;
  Lazy<RegionKeyStore> regions_;
  Lazy<AtomKeyStore> atoms_;

  UseCounts regions_in_use_;
  UseCounts atoms_in_use_;
  Observers<RegionObserver> region_observers_;
  Observers<AtomObserver> atom_observers_;
};

}  // namespace vorlane
