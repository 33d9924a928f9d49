#include "core/slot_file.h"

#include <fcntl.h>
#include <fmt/format.h>

#include <algorithm>
#include <cerrno>
#include <concepts>
#include <type_traits>
#include <utility>

#include "base/byte_order.h"
#include "base/bytes.h"
#include "base/clock.h"
#include "base/utf8.h"
#include "io/directory.h"
#include "io/durable_file.h"

namespace vorlane {
namespace {

constexpr uint32_t kVersion = 1;
constexpr size_t kHeadersSize = 2 * KeyStoreHeader::kSize;
constexpr size_t kSlotSize = 2 * SlotRecord::kSize;
constexpr size_t kGenerationOffset = 12;
constexpr uint32_t kSlotsInChunk = 64;

template <class... Arguments>
StorageError corrupt(const char* pattern, const Arguments&... arguments) {
  return StorageError(StorageError::RegionStoreCorrupt, fmt::format(fmt::runtime(pattern), arguments...));
}

// Whoever restores a backup may have left the file of another database in its place.
StorageError unfit(const std::string& path, const char* reason) {
  return corrupt(reason).with_remedy(
      fmt::format("{} is damaged, or that of another database: move it aside, and put the right one in its "
                  "place if there is one",
                  to_utf8_lossy(path)));
}

uint64_t file_size(uint64_t slot_count) { return kHeadersSize + slot_count * kSlotSize; }

uint64_t offset_of(uint32_t slot, int copy) { return file_size(slot) + copy * SlotRecord::kSize; }

SlotRecord tombstone(uint64_t generation) { return {SlotState::Tombstone, 0, generation, {}}; }

// One step of them.
std::string free_slots(const SlotFileKind& kind, const HmacSha256& mac_key) {
  const SecretBytes copy = SlotRecord().encode(mac_key);
  std::string slots;
  for (uint32_t count = 0; count < 2 * kind.step; ++count) slots += view(copy);
  return slots;
}

// Puts a record together: its fields, their tag, and zeros.
class RecordWriter {
 public:
  explicit RecordWriter(size_t size) : record_(size) {}

  RecordWriter& put(std::string_view bytes) {
    std::ranges::copy(bytes, record_.data() + std::exchange(end_, end_ + bytes.size()));
    return *this;
  }

  template <std::integral T>
  RecordWriter& put(std::type_identity_t<T> value) {
    store_le<T>(record_.data() + std::exchange(end_, end_ + sizeof value), value);
    return *this;
  }

  // Ends it.
  SecretBytes seal(const HmacSha256& mac_key) {
    put(view(HmacSha256(mac_key).add(view(record_).substr(0, end_)).finish()));
    return std::move(record_);
  }

 private:
  SecretBytes record_;
  size_t end_ = 0;  // of what has been put
};

// The fields, when the tag behind them is theirs.
std::optional<ByteReader> unseal(std::string_view bytes, size_t fields_size, const HmacSha256& mac_key) {
  const std::string_view fields = bytes.substr(0, fields_size);
  Digest32 tag;
  ByteReader(bytes.substr(fields_size)).take(tag);
  if (!ct_eq_32(HmacSha256(mac_key).add(fields).finish(), tag)) return std::nullopt;
  return ByteReader(fields);
}

}  // namespace

SecretBytes SlotRecord::encode(const HmacSha256& mac_key) const {
  return RecordWriter(kSize)
      .put<uint32_t>(static_cast<uint32_t>(state))
      .put<int64_t>(owner_id)
      .put<uint64_t>(generation)
      .put(view(wrapped_key))
      .seal(mac_key);
}

std::optional<SlotRecord> SlotRecord::decode(std::string_view bytes, const HmacSha256& mac_key) {
  auto fields = unseal(bytes, 60, mac_key);
  if (!fields) return std::nullopt;
  SlotRecord record;
  record.state = SlotState{fields->take<uint32_t>()};
  if (record.state > SlotState::Tombstone) return std::nullopt;
  record.owner_id = fields->take<int64_t>();
  record.generation = fields->take<uint64_t>();
  fields->take(record.wrapped_key);
  return record;
}

SecretBytes KeyStoreHeader::encode(const HmacSha256& mac_key) const {
  return RecordWriter(kSize)
      .put<uint32_t>(magic)
      .put<uint32_t>(kVersion)
      .put<uint64_t>(binding)
      .put<uint32_t>(slot_count)
      .put<uint64_t>(generation)
      .seal(mac_key);
}

std::optional<KeyStoreHeader> KeyStoreHeader::decode(std::string_view bytes, const HmacSha256& mac_key) {
  auto fields = unseal(bytes, 28, mac_key);
  if (!fields) return std::nullopt;
  KeyStoreHeader header;
  header.magic = fields->take<uint32_t>();
  if (fields->take<uint32_t>() != kVersion) return std::nullopt;
  header.binding = fields->take<uint64_t>();
  header.slot_count = fields->take<uint32_t>();
  header.generation = fields->take<uint64_t>();
  return header;
}

SlotFile SlotFile::open(const SlotFileKind& kind, SlotFileIdentity identity) {
  auto file = find_regular_file(identity.path, Access::ReadWrite);
  if (!file)
    throw StorageError(StorageError::Io,
                       IoError{ENOENT, fmt::format(fmt::runtime(kind.missing), identity.path)});
  SlotFile opened(kind, std::move(identity), std::move(*file));
  opened.write_header();
  const uint64_t size = file_size(opened.slot_count());
  if (opened.file_.size() != size) {
    opened.file_.set_size(size);
    opened.file_.sync();
  }
  return opened;
}

SlotFile SlotFile::open_or_create(const SlotFileKind& kind, SlotFileIdentity identity,
                                  const FileRights& rights) {
  if (!path_exists(identity.path)) {
    const KeyStoreHeader header{.magic = kind.magic, .binding = identity.binding, .slot_count = kind.step};
    std::string bytes;
    for (int copy = 0; copy < 2; ++copy) bytes += view(header.encode(identity.mac_key));
    bytes += free_slots(kind, identity.mac_key);
    if (const auto unflushed = atomic_write_file(identity.path, bytes, rights)) {
      remove_file(identity.path);  // keys in it could vanish with it
      throw StorageError(StorageError::Io, *unflushed);
    }
  } else {
    sync_directory(identity.path);  // it may be left from an attempt where this failed
  }
  return open(kind, std::move(identity));
}

SlotFile SlotFile::open_for_reading(const SlotFileKind& kind, SlotFileIdentity identity) {
  File file = open_regular_file(identity.path, Access::Read);
  return SlotFile(kind, std::move(identity), std::move(file));
}

// The header shares its block with the first slots. So it may be lost with them, or be that of before the
// last growth when the disk has dropped a write. Then the slots behind it tell whether they count.
SlotFile::SlotFile(const SlotFileKind& kind, SlotFileIdentity identity, File file)
    : kind_(&kind), identity_(std::move(identity)), file_(std::move(file)) {
  const uint64_t size = file_.size();
  if (size < kHeadersSize) throw unfit(identity_.path, kind_->too_short);
  const std::optional<KeyStoreHeader> header = read_header();
  header_ = header.value_or(KeyStoreHeader{.magic = kind.magic, .binding = identity_.binding});
  const uint32_t promised = header_.slot_count;
  header_.slot_count =
      static_cast<uint32_t>(std::min<uint64_t>((size - kHeadersSize) / kSlotSize, UINT32_MAX));
  if (header_.slot_count <= promised) return;

  bool goes_on = false;
  for_each(promised, [&](const Slot& slot) {
    const bool may_be_in_use = slot.remains == Remains::Unread || slot.record.state != SlotState::Free;
    goes_on |= header ? may_be_in_use : slot.is_authentic();
  });
  if (!goes_on && !header) throw unfit(identity_.path, kind_->no_header);
  if (!goes_on) header_.slot_count = promised;
}

std::optional<KeyStoreHeader> SlotFile::read_header() const {
  std::string bytes(kHeadersSize, '\0');
  if (!read_unless_lost(0, bytes)) return std::nullopt;
  std::optional<KeyStoreHeader> chosen;
  for (size_t offset = 0; offset < kHeadersSize; offset += KeyStoreHeader::kSize) {
    const auto header = KeyStoreHeader::decode(std::string_view(bytes).substr(offset), identity_.mac_key);
    if (!header) continue;
    if (header->magic != kind_->magic || header->binding != identity_.binding)
      throw unfit(identity_.path, kind_->no_header);
    if (!chosen || header->generation > chosen->generation) chosen = header;
  }
  return chosen;
}

// Into those of its places where it does not stand yet, one after the other.
void SlotFile::write_header() {
  const SecretBytes bytes = header_.encode(identity_.mac_key);
  std::string there(KeyStoreHeader::kSize, '\0');
  for (const size_t offset : {size_t{0}, KeyStoreHeader::kSize}) {
    if (!read_unless_lost(offset, there) || there == view(bytes)) continue;
    file_.write_at(offset, view(bytes));
    flush();
  }
}

// What a failed flush leaves in memory may never reach the disk, since the next flush finds nothing to write.
// An erased key would seem to be gone, and be back after a restart.
void SlotFile::flush() {
  try {
    file_.sync_contents();
  } catch (const StorageError&) {
    file_.forget_cached();
    throw;
  }
}

// False where a part of the disk is lost. That must keep nobody from the rest. But a disk that is away for a
// moment fails everywhere, and what it holds is whole: that is an error to whoever reads. So a part is lost
// only when it fails again after another one was read.
bool SlotFile::read_unless_lost(uint64_t offset, std::span<char> part) const {
  const auto try_to_read = [this](uint64_t offset, std::span<char> part) {
    try {
      if (file_.read_at(offset, part) == part.size()) return true;
    } catch (const StorageError& error) {
      if (error.io_error().code == EIO) return false;
      throw;
    }
    throw StorageError::io(fmt::format("{} became shorter while it was read", to_utf8_lossy(identity_.path)));
  };
  if (try_to_read(offset, part)) return true;
  file_.forget_cached();
  SecretBytes other(kSlotSize);
  if (!try_to_read(0, other) && !try_to_read(file_.size() - kSlotSize, other))
    throw StorageError(StorageError::Io, IoError::from_errno(EIO));
  return try_to_read(offset, part);
}

// Looks at the copy of the larger generation first: when that is authentic, the other one need not be.
SlotFile::Slot SlotFile::choose_slot_copy(uint32_t number, std::string_view copies) const {
  const std::string_view records[] = {copies.substr(0, SlotRecord::kSize), copies.substr(SlotRecord::kSize)};
  const auto generation = [&](int copy) { return load_le<uint64_t>(&records[copy][kGenerationOffset]); };
  const int newer = generation(1) > generation(0) ? 1 : 0;
  Slot slot{number, newer, {}, Remains::Damage};
  for (const int copy : {newer, 1 - newer}) {
    const auto record = SlotRecord::decode(records[copy], identity_.mac_key);
    if (!record) continue;
    slot = {number, copy, *record};
    if (record->state != SlotState::Live) {
      const auto older = SlotRecord::decode(records[1 - copy], identity_.mac_key);
      if (!older) slot.remains = Remains::TornWrite;
      if (older && older->state != record->state) slot.remains = Remains::Key;
    }
    break;
  }
  slot.is_awaited = is_awaited(number);
  return slot;
}

SlotFile::Slot SlotFile::read(uint32_t number) const {
  if (number >= slot_count()) throw corrupt(kind_->out_of_bounds, number);
  SecretBytes copies(kSlotSize);
  if (read_unless_lost(offset_of(number, 0), copies)) return choose_slot_copy(number, view(copies));
  return {number, 0, {}, Remains::Unread, is_awaited(number)};
}

SlotRecord SlotFile::read_record(uint32_t number) const {
  const Slot slot = read(number);
  if (!slot.is_authentic()) throw illegible(number);
  return slot.record;
}

StorageError SlotFile::illegible(uint32_t number) const {
  return corrupt(kind_->no_valid_copy, number)
      .with_remedy(fmt::format("a part of {} is damaged, or the disk fails to read it; once the database has "
                               "been opened again, only what needs that part fails",
                               to_utf8_lossy(identity_.path)));
}

void SlotFile::for_each(uint32_t first, const std::function<void(const Slot&)>& visit) const {
  for (uint32_t begin = first, count; begin < slot_count(); begin += count) {
    count = std::min(kSlotsInChunk, slot_count() - begin);
    SecretBytes chunk(count * kSlotSize);
    const bool is_whole = read_unless_lost(offset_of(begin, 0), chunk);
    for (uint32_t i = 0; i < count; ++i)
      visit(is_whole ? choose_slot_copy(begin + i, view(chunk).substr(i * kSlotSize, kSlotSize))
                     : read(begin + i));
  }
}

std::vector<KeyRef> SlotFile::live_keys() const {
  std::vector<KeyRef> keys;
  for_each(0, [&](const Slot& slot) {
    if (slot.record.state == SlotState::Live)
      keys.push_back({slot.record.owner_id, slot.number, slot.record.generation});
  });
  return keys;
}

void SlotFile::grow(size_t slots_wanted) {
  const uint64_t steps = (slots_wanted + kind_->step - 1) / kind_->step;
  if (steps > (UINT32_MAX - slot_count()) / kind_->step) throw corrupt(kind_->count_overflow);
  KeyStoreHeader grown = header_;
  grown.slot_count += static_cast<uint32_t>(steps * kind_->step);
  ++grown.generation;

  const std::string slots = free_slots(*kind_, identity_.mac_key);
  for (uint32_t slot = slot_count(); slot < grown.slot_count; slot += kind_->step)
    file_.write_at(file_size(slot), slots);  // over whatever an earlier attempt left there
  flush();

  header_ = grown;
  write_header();
}

std::vector<uint32_t> SlotFile::usable_slots() const {
  std::vector<uint32_t> usable;
  for_each(0, [&](const Slot& slot) {
    if (slot.is_usable()) usable.push_back(slot.number);
  });
  return usable;
}

std::vector<uint32_t> SlotFile::scrub() {
  std::vector<uint32_t> usable;
  std::vector<Change> tombstones;
  for_each(0, [&](Slot slot) {
    const bool may_be_awaited = slot.is_awaited || !identity_.awaited;
    if (slot.remains == Remains::Unread || (slot.may_hide_key() && may_be_awaited)) return;
    // A torn write may have been a key of the next generation or that key's tombstone. The slot moves past
    // both, so that whoever repeats the erasure finds it done. Where both copies are lost, it may have been
    // any.
    uint64_t& generation = slot.record.generation;
    if (slot.remains == Remains::TornWrite) generation = std::min(generation + 2, kLastGeneration);
    if (slot.remains == Remains::Damage) generation = kLastGeneration;
    if (slot.remains != Remains::Nothing)
      tombstones.push_back({slot.number, 1 - slot.copy, tombstone(generation)});
    slot.remains = Remains::Nothing;
    if (slot.is_usable()) usable.push_back(slot.number);
  });
  bury(std::move(tombstones));
  return usable;
}

std::vector<KeyRef> SlotFile::reserve(std::span<const uint32_t> slots, std::span<const NewKey> keys) {
  // While keys are awaited, the right file may come back. It may have come further in these slots, which
  // would look like the erasure of the new keys. So their generations begin where it never came.
  const uint64_t least_generation = identity_.awaited->empty() ? 0 : wall_clock_micros();
  std::vector<Change> changes;
  std::vector<KeyRef> reserved;
  for (size_t i = 0; i < keys.size(); ++i) {
    const Slot slot = read(slots[i]);
    if (!slot.is_usable()) throw illegible(slot.number);  // a part of the disk has just been lost
    const uint64_t generation = std::max(slot.record.generation + 1, least_generation);
    changes.push_back(
        {slot.number, 1 - slot.copy, {SlotState::Live, keys[i].owner_id, generation, keys[i].wrapped_key}});
    reserved.push_back({keys[i].owner_id, slot.number, generation});
  }
  try {
    write(changes, kind_->key_not_kept);
  } catch (const StorageError& failure) {
    clean_up(std::move(changes), failure);
    throw;
  }
  return reserved;
}

// Destroys keys that may or may not have reached the file.
void SlotFile::clean_up(std::vector<Change> reserved, const StorageError& failure) {
  for (Change& change : reserved) change.record = tombstone(change.record.generation + 1);
  const uint32_t first = reserved.front().slot;
  try {
    bury(std::move(reserved));
  } catch (const StorageError& second) {
    const StorageError error = corrupt(kind_->not_cleaned, failure.what(), first, second.what());
    if (failure.kind() != StorageError::Io || second.kind() != StorageError::Io) throw error;
    throw error.with_remedy("the disk takes no writes, which has damaged nothing: do it again when it does");
  }
}

SlotFile::Change SlotFile::plan_erasure(const Slot& slot, const KeyRef& key) const {
  const SlotRecord& record = slot.record;
  if (slot.remains == Remains::Unread) throw illegible(slot.number);
  if (slot.may_hide_key() && record.generation <= key.generation)
    return {slot.number, 1 - slot.copy, tombstone(key.generation + 1)};
  if (record.state == SlotState::Free) throw corrupt(kind_->no_live_key, slot.number);
  if (record.state == SlotState::Live) {
    if (record.generation != key.generation)
      throw corrupt(kind_->other_generation, slot.number, record.owner_id, record.generation, key.generation);
    return {slot.number, slot.copy, tombstone(record.generation + 1)};
  }
  if (record.generation <= key.generation)
    throw corrupt(kind_->erased_before, slot.number, record.generation, key.generation + 1);
  return {slot.number, 1 - slot.copy, record};
}

void SlotFile::bury(std::vector<Change> tombstones) {
  write(tombstones, kind_->tombstone_not_kept);
  for (Change& change : tombstones) change.copy = 1 - change.copy;
  write(tombstones, kind_->tombstone_not_kept);
}

void SlotFile::write(std::span<const Change> changes, const char* not_kept) {
  if (changes.empty()) return;
  for (const auto& [slot, copy, record] : changes)
    file_.write_at(offset_of(slot, copy), view(record.encode(identity_.mac_key)));
  flush();

  SecretBytes bytes(SlotRecord::kSize);
  for (const auto& [slot, copy, record] : changes) {
    const size_t size = file_.read_at(offset_of(slot, copy), bytes);
    if (size < bytes.size() || SlotRecord::decode(view(bytes), identity_.mac_key) != record)
      throw corrupt(not_kept, slot);
  }
}

}  // namespace vorlane
