#pragma once

#include <cstdint>
#include <exception>
#include <memory>
#include <mutex>
#include <optional>
#include <shared_mutex>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <variant>
#include <vector>

#include "base/cancel.h"
#include "core/atom_store.h"
#include "core/region_store.h"
#include "core/use_counts.h"
#include "crypto/subkeys.h"
#include "txn/txn.h"

namespace vorlane {

class KeyRegistry;

// Something that is only kept to be destroyed once the locks are free: keys to wipe, an index to take down.
using Deferred = std::shared_ptr<void>;

// Told when the keys of atoms are gone or their rows have changed, so that it can wipe what it had decrypted.
// The caller has the life cycle of keys alone, and no store locked.
class AtomObserver {
 public:
  virtual ~AtomObserver() = default;
  virtual void atoms_changed(std::span<const int64_t> atom_ids) = 0;
};

// Told when a region is gone, or no longer what it was.
class RegionObserver {
 public:
  virtual ~RegionObserver() = default;
  virtual Deferred region_changed(int64_t region_id) = 0;  // may be null
};

using MemoryGraphLock = std::unique_lock<std::timed_mutex>;

// Held by whoever only uses keys: none is made or erased meanwhile. A thread holds one at most, and lets go
// of it before it writes.
struct SharedKeyLifecycle {
  std::shared_lock<std::shared_timed_mutex> lock;
  UseCounts::Guard turn;  // tells those who wait for it whether it began before them
};

// Has the life cycle of keys alone; whoever erases one shows it. It takes over the lock that comes before. At
// its end it first lets go of both, then destroys what was deferred, in that order.
class KeyLifecycleGuard {
 public:
  // Waits for those who share the life cycle. Nobody else can begin to share it meanwhile, or the next reader
  // would always come before the last one has gone. But a first recall of a large region takes seconds. So
  // after 50 ms it lets the others go on, even with writing, until all who share the life cycle now have
  // ended. Only then it keeps newcomers out until it has the life cycle. A tripped flag ends the wait.
  KeyLifecycleGuard(KeyRegistry& registry, MemoryGraphLock graph_lock, const CancelFlag* cancel = nullptr);
  ~KeyLifecycleGuard();
  KeyLifecycleGuard(const KeyLifecycleGuard&) = delete;
  KeyLifecycleGuard& operator=(const KeyLifecycleGuard&) = delete;

  void defer(std::vector<Deferred> values);

 private:
  MemoryGraphLock graph_lock_;
  std::unique_lock<std::shared_timed_mutex> lock_;
  std::vector<Deferred> deferred_;
};

// While they live, the keys of what they name cannot be erased.
using AtomsInUseGuard = UseCounts::Guard;
using RegionInUseGuard = UseCounts::Guard;

// Whether the record holds that very key.
bool is_live(const SlotRecord& record, const KeyRef& key);

std::vector<int64_t> owners_of(std::span<const KeyRef> keys);

// What reading one of many slots gave.
using SlotOutcome = std::variant<SlotRecord, StorageError>;

// Whether the slot had that key and lost it, which leaves a later generation. A slot that never came as far,
// or cannot be read, is that of an older or a damaged file, and the right one may come back.
bool was_erased(const SlotOutcome& slot, const KeyRef& key);

// The keys of the memory engine in one open database: both stores, who uses keys and who wants to hear of
// their end. The stores open when first needed; reading does not open them. Any thread may call it. Without
// keys of its own, every call that needs a store throws `RegionKeysDisabled`.
class KeyRegistry {
 public:
  KeyRegistry(std::string database_path, std::string key_path, uint64_t file_id,
              std::optional<RegionStoreKeys> keys);

  bool region_keys_enabled() const noexcept { return keys_.has_value(); }
  void check_enabled() const { own_keys(); }  // throws `RegionKeysDisabled`

  [[nodiscard]] SharedKeyLifecycle share_lifecycle();

  // Atoms. A store that does not exist yet is made by the first reservation; any other call that needs it
  // throws `Io` with ENOENT.
  bool has_atom_store();  // never without keys
  KeyRef reserve_atom_key(int64_t atom_id, const WrappedKey& wrapped_key);
  std::vector<KeyRef> reserve_atom_keys(std::span<const NewKey> keys);
  // The caller has seen that nobody uses the atoms. By now their rows are gone, too late for a refusal.
  std::vector<SlotErasure> erase_atom_keys(KeyLifecycleGuard& guard, std::span<const KeyRef> keys);
  // For keys of atoms that were never committed, so that nobody has opened anything with them.
  void erase_unused_atom_keys(KeyLifecycleGuard& guard, std::span<const KeyRef> keys);
  std::vector<SlotRecord> read_atom_keys(std::span<const uint32_t> slots);
  std::vector<SlotOutcome> read_atom_slot_records(std::span<const uint32_t> slots);
  // Those of them that are there, or may be in a damaged slot.
  std::vector<KeyRef> live_atom_keys(std::span<const KeyRef> keys);
  std::vector<KeyRef> scan_atom_slots();

  [[nodiscard]] AtomsInUseGuard mark_atoms_in_use(std::vector<int64_t> atom_ids);
  void check_atoms_not_in_use(std::span<const int64_t> atom_ids) const;  // throws `AtomInUse`
  void add_atom_observer(const std::shared_ptr<AtomObserver>& observer);
  void notify_atoms_changed(std::span<const int64_t> atom_ids);

  // Regions, likewise.
  bool has_region_store();
  KeyRef reserve_region_key(int64_t region_id, const Key32& key);
  void erase_region_key(KeyLifecycleGuard& guard, const KeyRef& key);
  bool may_have_region_key(const KeyRef& key);                   // also when its slot is damaged
  std::optional<WrappedKey> find_region_key(const KeyRef& key);  // nothing: it was erased
  std::vector<SlotOutcome> read_region_keys(std::span<const uint32_t> slots);
  std::vector<KeyRef> scan_region_slots();
  Key32 unwrap_region_key(const WrappedKey& wrapped_key) const;

  [[nodiscard]] RegionInUseGuard mark_region_in_use(int64_t region_id);
  void check_region_not_in_use(int64_t region_id) const;  // throws `RegionInUse`

  // For somebody who waits until nobody uses a region or its atoms: as long as the claim lives, others wait
  // before they begin.
  [[nodiscard]] RegionInUseGuard claim_region(int64_t region_id);

  // Waits while the region is claimed, but not for more than a second, and not if the thread uses one itself.
  void wait_for_claims(int64_t region_id, const CancelFlag* cancel) const;

  // What an error of kind `AtomInUse` or `RegionInUse` speaks of; null for any other.
  const UseCounts* uses_behind(const StorageError& refusal) const noexcept;

  void add_region_observer(const std::shared_ptr<RegionObserver>& observer);
  std::vector<Deferred> notify_region_changed(int64_t region_id);

  // For the start of a memory engine, which has compared the store with its tables. Finishes what was
  // interrupted in it, if it exists. Before that no key is reserved.
  void repair_region_store(AwaitedSlots awaited);
  void repair_atom_store(AwaitedSlots awaited);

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
    std::shared_ptr<const AwaitedSlots> awaited;  // null until a memory engine has compared the store
  };

  const RegionStoreKeys& own_keys() const;
  template <class Store>
  SlotFileIdentity identity(const Lazy<Store>& lazy) const;
  template <class Store>
  bool exists(Lazy<Store>& lazy);
  template <class Store>
  void repair(Lazy<Store>& lazy, AwaitedSlots awaited);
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

  const std::string database_path_, key_path_;
  const uint64_t file_id_;
  const std::optional<RegionStoreKeys> keys_;

  // Locks are taken in this order; the others here are only held for a lookup.
  std::mutex lifecycle_gate_;  // held while waiting for the next, so that sharers cannot starve a writer
  std::shared_timed_mutex lifecycle_;
  int64_t turn_ = 0;  // grows whenever somebody waits outside of the gate; changed within it
  UseCounts turns_;   // in which those began who share the life cycle
  Lazy<RegionKeyStore> regions_;
  Lazy<AtomKeyStore> atoms_;

  UseCounts regions_in_use_;
  UseCounts regions_claimed_;
  UseCounts atoms_in_use_;
  Observers<RegionObserver> region_observers_;
  Observers<AtomObserver> atom_observers_;
};

}  // namespace vorlane
