#include "core/key_registry.h"

#include <algorithm>
#include <chrono>
#include <iterator>
#include <new>

#include "base/lock_or_cancel.h"
#include "base/patience.h"
#include "base/storage_error.h"
#include "io/durable_file.h"

namespace vorlane {
namespace {

// The opening has missed the key of an awaited slot and has said so: readers pass over it, also beyond the
// end of a file that was cut short. Any other key was there, and an answer without it would be wrong.
SlotRecord record_in(const SlotFile& file, uint32_t slot) {
  if (file.is_awaited(slot) && slot >= file.slot_count()) return {};
  const SlotFile::Slot found = file.read(slot);
  if (found.may_hide_key() && !found.is_awaited) throw file.illegible(slot);
  return found.record;
}

// Whether the key may lie there although nobody can read it.
bool may_hide(const SlotFile::Slot& slot, const KeyRef& key) {
  return slot.may_hide_key() && slot.record.generation <= key.generation;
}

bool may_hold(const SlotFile& file, const KeyRef& key) {
  if (key.slot >= file.slot_count()) return false;
  const SlotFile::Slot slot = file.read(key.slot);
  return is_live(slot.record, key) || may_hide(slot, key);
}

// Whoever works with a database may write to it and read its key file, so the more closed of the two tells
// who that is. Where they have different owners, and each is for a group of its own, that of the key file
// gets the stores: nobody else may read the keys. The key file may be read-only, but not these. One that was
// moved away tells nothing, so the stores are for those who may write to the database.
FileRights rights_of_stores(const FileRights& database, const FileRights& key_file) {
  if (key_file.owner == FileRights::kCreator) {
    const mode_t writers = database.permissions & 0222;
    return {File::kForOwner.permissions | writers | writers << 1, database.owner, database.group};
  }
  if (database.owner == key_file.owner) return database.within(key_file);
  const mode_t readers = key_file.permissions & 0444, users = readers | readers >> 1;
  const bool may_all_write = (users & ~database.permissions) == 0;
  return may_all_write ? FileRights{users, key_file.owner, key_file.group} : database.within(key_file);
}

}  // namespace

bool is_live(const SlotRecord& record, const KeyRef& key) {
  return record.state == SlotState::Live && record.owner_id == key.owner_id &&
         record.generation == key.generation;
}

bool was_erased(const SlotOutcome& slot, const KeyRef& key) {
  const auto* record = std::get_if<SlotRecord>(&slot);
  return record != nullptr && record->generation > key.generation &&
         record->generation != SlotFile::kLastGeneration;  // what a lost slot gets, whatever was in it
}

std::vector<int64_t> owners_of(std::span<const KeyRef> keys) {
  std::vector<int64_t> owners;
  for (const KeyRef& key : keys) owners.push_back(key.owner_id);
  return owners;
}

KeyLifecycleGuard::KeyLifecycleGuard(KeyRegistry& registry, MemoryGraphLock graph_lock,
                                     const CancelFlag* cancel)
    : graph_lock_(std::move(graph_lock)), lock_(registry.lifecycle_, std::defer_lock) {
  constexpr std::chrono::milliseconds kUsualRead(50);
  int64_t turn;
  {
    const std::lock_guard gate(registry.lifecycle_gate_);
    if (lock_.try_lock_for(kUsualRead)) return;
    turn = ++registry.turn_;
  }
  std::timed_mutex& memory_graph = *graph_lock_.mutex();
  graph_lock_.unlock();
  while (registry.turns_.has_below(turn)) wait_a_moment(cancel);
  graph_lock_ = lock_or_cancel(memory_graph, cancel);

  const std::lock_guard gate(registry.lifecycle_gate_);
  lock_ = lock_or_cancel(registry.lifecycle_, cancel);
}

KeyLifecycleGuard::~KeyLifecycleGuard() {
  lock_.unlock();
  graph_lock_ = {};
  for (Deferred& value : deferred_) value.reset();
}

void KeyLifecycleGuard::defer(std::vector<Deferred> values) {
  for (Deferred& value : values) deferred_.push_back(std::move(value));
}

template <class Observer>
void KeyRegistry::Observers<Observer>::add(const std::shared_ptr<Observer>& observer) {
  const std::lock_guard lock(mutex_);
  std::erase_if(observers_, [](const auto& known) { return known.expired(); });
  observers_.push_back(observer);
}

template <class Observer>
std::vector<std::shared_ptr<Observer>> KeyRegistry::Observers<Observer>::living() {
  std::vector<std::shared_ptr<Observer>> living;
  const std::lock_guard lock(mutex_);
  for (const auto& known : observers_)
    if (auto observer = known.lock()) living.push_back(std::move(observer));
  return living;
}

KeyRegistry::KeyRegistry(std::string database_path, std::string key_path, uint64_t file_id,
                         std::optional<RegionStoreKeys> keys)
    : database_path_(std::move(database_path)),
      key_path_(std::move(key_path)),
      file_id_(file_id),
      keys_(keys) {}

SharedKeyLifecycle KeyRegistry::share_lifecycle() {
  const std::lock_guard gate(lifecycle_gate_);
  std::shared_lock lock(lifecycle_);
  return {std::move(lock), turns_.mark({turn_})};
}

const RegionStoreKeys& KeyRegistry::own_keys() const {
  if (!keys_) throw StorageError(StorageError::RegionKeysDisabled);
  return *keys_;
}

template <class Store>
SlotFileIdentity KeyRegistry::identity(const Lazy<Store>& lazy) const {
  return {Store::path_beside(key_path_), file_id_, HmacSha256(own_keys().mac_key), lazy.awaited};
}

template <class Store>
bool KeyRegistry::exists(Lazy<Store>& lazy) {
  const std::lock_guard lock(lazy.mutex);
  return keys_ && (lazy.store || path_exists(Store::path_beside(key_path_)));
}

template <class Store>
Store& KeyRegistry::opened(Lazy<Store>& lazy) {
  if (!lazy.store) lazy.store.emplace(Store::open(identity(lazy)));
  return *lazy.store;
}

template <class Store>
Store& KeyRegistry::opened_or_created(Lazy<Store>& lazy) {
  if (!lazy.awaited)
    throw StorageError::io(
        "encrypted regions get no new keys, since the memories could not be checked when they were opened")
        .with_remedy("open the database again; if that warns as well, a page of the memories is damaged");
  if (!lazy.store)
    lazy.store.emplace(Store::open_or_create(
        identity(lazy), rights_of_stores(rights_of(database_path_), rights_of(key_path_))));
  return *lazy.store;
}

// Reads through the open store, or straight from the file: opening one may change it.
template <class Store, class Read>
auto KeyRegistry::read_file(Lazy<Store>& lazy, Read read) {
  const std::lock_guard lock(lazy.mutex);
  if (lazy.store) return read(lazy.store->file());
  return read(SlotFile::open_for_reading(Store::kKind, identity(lazy)));
}

template <class Store>
std::vector<SlotOutcome> KeyRegistry::read_each(Lazy<Store>& lazy, std::span<const uint32_t> slots) {
  if (slots.empty()) return {};
  return read_file(lazy, [&](const SlotFile& file) {
    std::vector<SlotOutcome> outcomes;
    for (const uint32_t slot : slots) {
      try {
        outcomes.emplace_back(file.read_record(slot));
      } catch (const StorageError& error) {
        if (error.kind() == StorageError::Io) throw;  // it says nothing about the slot
        outcomes.emplace_back(error);
      }
    }
    return outcomes;
  });
}

// Gives back a failure: observers must hear of the end of the keys before it is thrown.
template <class Store, class Erase>
std::exception_ptr KeyRegistry::try_erase(Lazy<Store>& lazy, Erase erase) {
  try {
    const std::lock_guard lock(lazy.mutex);
    erase(opened(lazy));
    return nullptr;
  } catch (const std::exception&) {
    return std::current_exception();
  }
}

bool KeyRegistry::has_atom_store() { return exists(atoms_); }

KeyRef KeyRegistry::reserve_atom_key(int64_t atom_id, const WrappedKey& wrapped_key) {
  const NewKey key{atom_id, wrapped_key};
  return reserve_atom_keys({&key, 1}).front();
}

std::vector<KeyRef> KeyRegistry::reserve_atom_keys(std::span<const NewKey> keys) {
  const std::lock_guard lock(atoms_.mutex);
  return opened_or_created(atoms_).reserve(keys);
}

std::vector<SlotErasure> KeyRegistry::erase_atom_keys(KeyLifecycleGuard&, std::span<const KeyRef> keys) {
  if (keys.empty()) return {};
  const std::vector<int64_t> atom_ids = owners_of(keys);
  std::vector<SlotErasure> receipts;
  const std::exception_ptr failure =
      try_erase(atoms_, [&](AtomKeyStore& store) { receipts = store.erase(keys); });
  for (const auto& observer : atom_observers_.living()) observer->atoms_changed(atom_ids);
  if (failure) std::rethrow_exception(failure);
  return receipts;
}

void KeyRegistry::erase_unused_atom_keys(KeyLifecycleGuard&, std::span<const KeyRef> keys) {
  if (keys.empty()) return;
  const std::lock_guard lock(atoms_.mutex);
  opened(atoms_).erase(keys);
}

std::vector<SlotRecord> KeyRegistry::read_atom_keys(std::span<const uint32_t> slots) {
  if (slots.empty()) return {};
  return read_file(atoms_, [&](const SlotFile& file) {
    std::vector<SlotRecord> records;
    for (const uint32_t slot : slots) records.push_back(record_in(file, slot));
    return records;
  });
}

std::vector<SlotOutcome> KeyRegistry::read_atom_slot_records(std::span<const uint32_t> slots) {
  return read_each(atoms_, slots);
}

std::vector<KeyRef> KeyRegistry::live_atom_keys(std::span<const KeyRef> keys) {
  if (keys.empty()) return {};
  return read_file(atoms_, [&](const SlotFile& file) {
    std::vector<KeyRef> live;
    std::ranges::copy_if(keys, std::back_inserter(live),
                         [&](const KeyRef& key) { return may_hold(file, key); });
    return live;
  });
}

std::vector<KeyRef> KeyRegistry::scan_atom_slots() {
  return read_file(atoms_, [](const SlotFile& file) { return file.live_keys(); });
}

AtomsInUseGuard KeyRegistry::mark_atoms_in_use(std::vector<int64_t> atom_ids) {
  return atoms_in_use_.mark(std::move(atom_ids));
}

void KeyRegistry::check_atoms_not_in_use(std::span<const int64_t> atom_ids) const {
  if (const auto used = atoms_in_use_.first_in_use(atom_ids))
    throw StorageError(StorageError::AtomInUse, static_cast<uint64_t>(*used));
}

void KeyRegistry::add_atom_observer(const std::shared_ptr<AtomObserver>& observer) {
  atom_observers_.add(observer);
}

// For want of memory, what was decrypted of these rows may stay longer.
void KeyRegistry::notify_atoms_changed(std::span<const int64_t> atom_ids) {
  try {
    for (const auto& observer : atom_observers_.living()) observer->atoms_changed(atom_ids);
  } catch (const std::bad_alloc&) {
  }
}

bool KeyRegistry::has_region_store() { return exists(regions_); }

KeyRef KeyRegistry::reserve_region_key(int64_t region_id, const Key32& key) {
  const WrappedKey wrapped_key = aes_kw_wrap(own_keys().wrap_key, key);
  const std::lock_guard lock(regions_.mutex);
  return opened_or_created(regions_).reserve({region_id, wrapped_key});
}

void KeyRegistry::erase_region_key(KeyLifecycleGuard& guard, const KeyRef& key) {
  const std::exception_ptr failure = try_erase(regions_, [&](RegionKeyStore& store) { store.erase(key); });
  guard.defer(notify_region_changed(key.owner_id));
  if (failure) std::rethrow_exception(failure);
}

bool KeyRegistry::may_have_region_key(const KeyRef& key) {
  return read_file(regions_, [&](const SlotFile& file) { return may_hold(file, key); });
}

std::optional<WrappedKey> KeyRegistry::find_region_key(const KeyRef& key) {
  return read_file(regions_, [&](const SlotFile& file) {
    const SlotFile::Slot slot = file.read(key.slot);
    if (may_hide(slot, key)) throw file.illegible(key.slot);
    return is_live(slot.record, key) ? std::optional(slot.record.wrapped_key) : std::nullopt;
  });
}

std::vector<SlotOutcome> KeyRegistry::read_region_keys(std::span<const uint32_t> slots) {
  return read_each(regions_, slots);
}

std::vector<KeyRef> KeyRegistry::scan_region_slots() {
  return read_file(regions_, [](const SlotFile& file) { return file.live_keys(); });
}

Key32 KeyRegistry::unwrap_region_key(const WrappedKey& wrapped_key) const {
  return aes_kw_unwrap(own_keys().wrap_key, wrapped_key);
}

RegionInUseGuard KeyRegistry::mark_region_in_use(int64_t region_id) {
  return regions_in_use_.mark({region_id});
}

void KeyRegistry::check_region_not_in_use(int64_t region_id) const {
  if (regions_in_use_.is_in_use(region_id))
    throw StorageError(StorageError::RegionInUse, static_cast<uint64_t>(region_id));
}

RegionInUseGuard KeyRegistry::claim_region(int64_t region_id) { return regions_claimed_.mark({region_id}); }

void KeyRegistry::wait_for_claims(int64_t region_id, const CancelFlag* cancel) const {
  if (regions_in_use_.thread_has_one()) return;
  for (Patience patience; regions_claimed_.is_in_use(region_id) && patience.lasts();) wait_a_moment(cancel);
}

const UseCounts* KeyRegistry::uses_behind(const StorageError& refusal) const noexcept {
  if (refusal.kind() == StorageError::AtomInUse) return &atoms_in_use_;
  return refusal.kind() == StorageError::RegionInUse ? &regions_in_use_ : nullptr;
}

void KeyRegistry::add_region_observer(const std::shared_ptr<RegionObserver>& observer) {
  region_observers_.add(observer);
}

std::vector<Deferred> KeyRegistry::notify_region_changed(int64_t region_id) {
  std::vector<Deferred> deferred;
  for (const auto& observer : region_observers_.living())
    if (Deferred value = observer->region_changed(region_id)) deferred.push_back(std::move(value));
  return deferred;
}

template <class Store>
void KeyRegistry::repair(Lazy<Store>& lazy, AwaitedSlots awaited) {
  const std::lock_guard lock(lazy.mutex);
  lazy.awaited = std::make_shared<const AwaitedSlots>(std::move(awaited));
  lazy.store.reset();
  if (keys_ && path_exists(Store::path_beside(key_path_))) opened(lazy);  // which repairs it
}

void KeyRegistry::repair_region_store(AwaitedSlots awaited) { repair(regions_, std::move(awaited)); }
void KeyRegistry::repair_atom_store(AwaitedSlots awaited) { repair(atoms_, std::move(awaited)); }

KeyRegistry::StoresLock KeyRegistry::hold_stores() {
  std::unique_lock regions(regions_.mutex);
  return {std::move(regions), std::unique_lock(atoms_.mutex)};
}

}  // namespace vorlane
