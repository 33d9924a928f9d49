#include "core/key_registry.h"

#include "base/storage_error.h"

namespace vorlane {
namespace {

// Makes the counter differ from every value that was read while the keys of its scope were still whole.
class GenerationStep {
 public:
  explicit GenerationStep(std::atomic<uint64_t>& generation) : generation_(generation) { ++generation_; }
  ~GenerationStep() { ++generation_; }

 private:
  std::atomic<uint64_t>& generation_;
};

std::vector<int64_t> owners_of(std::span<const KeyRef> keys) {
  std::vector<int64_t> owners;
  for (const KeyRef& key : keys) owners.push_back(key.owner_id);
  return owners;
}

bool is_live(const SlotRecord& record, const KeyRef& key) {
  return record.state == SlotState::Live && record.owner_id == key.owner_id &&
         record.generation == key.generation;
}

}  // namespace

KeyLifecycleGuard::KeyLifecycleGuard(KeyRegistry& registry) : lock_(registry.key_lifecycle_) {}

KeyLifecycleGuard::~KeyLifecycleGuard() {
  lock_.unlock();
  for (Deferred& value : deferred_) value.reset();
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

KeyRegistry::KeyRegistry(std::string key_path, uint64_t file_id, std::optional<RegionStoreKeys> keys,
                         std::atomic<uint64_t>& memory_generation)
    : key_path_(std::move(key_path)), file_id_(file_id), keys_(keys), memory_generation_(memory_generation) {}

template <class Store>
SlotFileIdentity KeyRegistry::identity() const {
  if (!keys_) throw StorageError(StorageError::RegionKeysDisabled);
  return {Store::path_beside(key_path_), file_id_, HmacSha256(keys_->mac_key)};
}

template <class Store>
Store& KeyRegistry::opened(Lazy<Store>& lazy) {
  if (!lazy.store) lazy.store.emplace(Store::open(identity<Store>()));
  return *lazy.store;
}

template <class Store>
Store& KeyRegistry::opened_or_created(Lazy<Store>& lazy) {
  if (!lazy.store) lazy.store.emplace(Store::open_or_create(identity<Store>()));
  return *lazy.store;
}

// Reads through the open store, or straight from the file: opening one may change it.
template <class Store, class Read>
auto KeyRegistry::read_file(Lazy<Store>& lazy, Read read) {
  const std::lock_guard lock(lazy.mutex);
  if (lazy.store) return read(lazy.store->file());
  return read(SlotFile::open_for_reading(Store::kKind, identity<Store>()));
}

template <class Store>
std::vector<SlotOutcome> KeyRegistry::read_each(Lazy<Store>& lazy, std::span<const uint32_t> slots) {
  if (slots.empty()) return {};
  return read_file(lazy, [&](const SlotFile& file) {
    std::vector<SlotOutcome> outcomes;
    for (const uint32_t slot : slots) {
      try {
        outcomes.emplace_back(file.read(slot).record);
      } catch (const StorageError& error) {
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
    Store& store = opened(lazy);
    const GenerationStep step(memory_generation_);
    erase(store);
    return nullptr;
  } catch (const StorageError&) {
    return std::current_exception();
  }
}

KeyRef KeyRegistry::reserve_atom_key(int64_t atom_id, const WrappedKey& wrapped_key) {
  const NewKey key{atom_id, wrapped_key};
  return reserve_atom_keys({&key, 1}).front();
}

std::vector<KeyRef> KeyRegistry::reserve_atom_keys(std::span<const NewKey> keys) {
  const std::lock_guard lock(atoms_.mutex);
  return opened_or_created(atoms_).reserve(keys);
}

std::vector<SlotErasure> KeyRegistry::erase_atom_keys(KeyLifecycleGuard& guard,
                                                      std::span<const KeyRef> keys) {
  if (keys.empty()) return {};
  const std::vector<int64_t> atom_ids = owners_of(keys);
  if (const auto used = first_atom_in_use(atom_ids))
    throw StorageError(StorageError::AtomInUse, static_cast<uint64_t>(*used));

  std::vector<SlotErasure> receipts;
  const std::exception_ptr failure =
      try_erase(atoms_, [&](AtomKeyStore& store) { receipts = store.erase(keys); });
  for (Deferred& value : notify_atoms_erased(atom_ids)) guard.defer(std::move(value));
  if (failure) std::rethrow_exception(failure);
  return receipts;
}

std::vector<SlotRecord> KeyRegistry::read_atom_keys(std::span<const uint32_t> slots) {
  if (slots.empty()) return {};
  return read_file(atoms_, [&](const SlotFile& file) {
    std::vector<SlotRecord> records;
    for (const uint32_t slot : slots) records.push_back(file.read(slot).record);
    return records;
  });
}

std::vector<SlotOutcome> KeyRegistry::read_atom_slot_records(std::span<const uint32_t> slots) {
  return read_each(atoms_, slots);
}

std::vector<bool> KeyRegistry::check_atom_keys_live(std::span<const KeyRef> keys) {
  if (keys.empty()) return {};
  return read_file(atoms_, [&](const SlotFile& file) {
    std::vector<bool> live;
    for (const KeyRef& key : keys) live.push_back(is_live(file.read(key.slot).record, key));
    return live;
  });
}

void KeyRegistry::repair_atom_slots() {
  const std::lock_guard lock(atoms_.mutex);
  opened(atoms_).repair();
}

std::vector<KeyRef> KeyRegistry::scan_atom_slots() {
  return read_file(atoms_, [](const SlotFile& file) { return file.live_keys(); });
}

AtomsInUseGuard KeyRegistry::mark_atoms_in_use(std::vector<int64_t> atom_ids) {
  return atoms_in_use_.mark(std::move(atom_ids));
}

std::optional<int64_t> KeyRegistry::first_atom_in_use(std::span<const int64_t> atom_ids) const {
  return atoms_in_use_.first_in_use(atom_ids);
}

void KeyRegistry::add_atom_observer(const std::shared_ptr<AtomObserver>& observer) {
  atom_observers_.add(observer);
}

std::vector<Deferred> KeyRegistry::notify_atoms_erased(std::span<const int64_t> atom_ids) {
  std::vector<Deferred> deferred;
  for (const auto& observer : atom_observers_.living())
    for (Deferred& value : observer->atoms_erased(atom_ids)) deferred.push_back(std::move(value));
  return deferred;
}

KeyRef KeyRegistry::reserve_region_key(int64_t region_id, const WrappedKey& wrapped_key) {
  const std::lock_guard lock(regions_.mutex);
  return opened_or_created(regions_).reserve({region_id, wrapped_key});
}

void KeyRegistry::erase_region_key(KeyLifecycleGuard& guard, const KeyRef& key) {
  if (is_region_in_use(key.owner_id))
    throw StorageError(StorageError::RegionInUse, static_cast<uint64_t>(key.owner_id));

  const std::exception_ptr failure = try_erase(regions_, [&](RegionKeyStore& store) { store.erase(key); });
  for (Deferred& value : notify_region_changed(key.owner_id)) guard.defer(std::move(value));
  if (failure) std::rethrow_exception(failure);
}

SlotRecord KeyRegistry::read_region_key(uint32_t slot) {
  return read_file(regions_, [&](const SlotFile& file) { return file.read(slot).record; });
}

std::vector<SlotOutcome> KeyRegistry::read_region_keys(std::span<const uint32_t> slots) {
  return read_each(regions_, slots);
}

std::vector<KeyRef> KeyRegistry::scan_region_slots() {
  const std::lock_guard lock(regions_.mutex);
  return opened(regions_).file().live_keys();
}

Key32 KeyRegistry::unwrap_region_key(const WrappedKey& wrapped_key) const {
  if (!keys_) throw StorageError(StorageError::RegionKeysDisabled);
  return aes_kw_unwrap(keys_->wrap_key, wrapped_key);
}

RegionInUseGuard KeyRegistry::mark_region_in_use(int64_t region_id) {
  return regions_in_use_.mark({region_id});
}

bool KeyRegistry::is_region_in_use(int64_t region_id) const {
  return regions_in_use_.first_in_use({&region_id, 1}).has_value();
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

KeyRegistry::StoresLock KeyRegistry::hold_stores() {
  std::unique_lock regions(regions_.mutex);
  return {std::move(regions), std::unique_lock(atoms_.mutex)};
}

}  // namespace vorlane
