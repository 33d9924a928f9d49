#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <set>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/storage_error.h"
#include "crypto/hmac.h"
#include "crypto/key_wrap.h"
#include "io/file.h"

namespace vorlane {

enum class SlotState : uint32_t { Free, Live, Tombstone };

// What a slot says. Each of its two copies holds such a record.
struct SlotRecord {
  static constexpr size_t kSize = 512;

  SlotState state = SlotState::Free;
  int64_t owner_id = 0;         // of a live slot; else 0
  uint64_t generation = 0;      // grows with every change of state
  WrappedKey wrapped_key = {};  // of a live slot; else zeros

  bool operator==(const SlotRecord&) const = default;

  SecretBytes encode(const HmacSha256& mac_key) const;

  // Nothing when the bytes are no authentic record.
  static std::optional<SlotRecord> decode(std::string_view bytes, const HmacSha256& mac_key);
};

// Begins a file of slots, twice.
struct KeyStoreHeader {
  static constexpr size_t kSize = 512;

  uint32_t magic = 0;
  uint64_t binding = 0;  // the file_id of the database
  uint32_t slot_count = 0;
  uint64_t generation = 1;  // grows with the file

  SecretBytes encode(const HmacSha256& mac_key) const;
  static std::optional<KeyStoreHeader> decode(std::string_view bytes, const HmacSha256& mac_key);
};

// Names one key. The slot alone does not, since it is used again when its key is gone.
struct KeyRef {
  int64_t owner_id;
  uint32_t slot;
  uint64_t generation;

  bool operator==(const KeyRef&) const = default;
};

struct NewKey {
  int64_t owner_id;
  WrappedKey wrapped_key;
};

// What tells the two kinds of files apart.
struct SlotFileKind {
  uint32_t magic;
  uint32_t step;  // how many slots a new file has, and by how many it grows

  // The texts of its errors, as fmt patterns.
  const char* missing;
  const char* too_short;
  const char* no_header;
  const char* no_valid_copy;
  const char* out_of_bounds;
  const char* count_overflow;
  const char* no_live_key;
  const char* other_generation;
  const char* erased_before;
  const char* key_not_kept;
  const char* tombstone_not_kept;
  const char* not_cleaned;
};

// Slots that the database names although their keys are not there: the file is older or damaged, and the
// right one may come back. They are left as they are. Another key there would end one day, which would look
// like the erasure of the one that is awaited.
using AwaitedSlots = std::set<uint32_t>;

struct SlotFileIdentity {
  std::string path;
  uint64_t binding;
  HmacSha256 mac_key;
  // Null until somebody has compared the file with the database. Then any slot may be one of them, and no key
  // can be reserved.
  std::shared_ptr<const AwaitedSlots> awaited = std::make_shared<AwaitedSlots>();
};

// A file of numbered slots with wrapped keys. Its header and its records exist twice, and of two copies only
// one is written at a time: the authentic one of the larger generation counts, so a write that a crash tears
// changes nothing.
//
// It is open for one operation, on one thread. A restore or a synchronised folder may put another file under
// its name, and the next operation must meet that one.
class SlotFile {
 public:
  // Callers store generations as signed numbers. A slot that has come this far is not used again.
  static constexpr uint64_t kLastGeneration = INT64_MAX;

  // Cuts off what a crash left of a growth, and restores a damaged header.
  static SlotFile open(const SlotFileKind& kind, SlotFileIdentity identity);
  static SlotFile open_or_create(const SlotFileKind& kind, SlotFileIdentity identity,
                                 const FileRights& rights);

  // Changes nothing.
  static SlotFile open_for_reading(const SlotFileKind& kind, SlotFileIdentity identity);

  // What a slot without a key still holds. The two copies tell:
  //
  //   both say that there is no key           Nothing     a new key may come here
  //   one does, the other has another state   Key         an erasure or a reservation was interrupted
  //   one does, the other is not authentic    TornWrite   the same, or the disk has damaged a key
  //   neither is authentic                    Damage      the disk has lost both
  //   the disk fails to read them             Unread      anything, also a key that is whole
  //
  // None of the last three passes for an erasure: where a key may lie that the database names, the slot stays
  // as it is, and what was not read is never overwritten.
  enum class Remains : uint8_t { Nothing, Key, TornWrite, Damage, Unread };

  struct Slot {
    uint32_t number;
    int copy;           // which one counts
    SlotRecord record;  // empty when there is none
    Remains remains = Remains::Nothing;
    bool is_awaited = false;

    bool is_authentic() const { return remains < Remains::Damage; }
    bool may_hide_key() const { return remains >= Remains::TornWrite; }

    // Whether it can take a new key. Not while an erasure is half done, which its caller may repeat.
    bool is_usable() const {
      return record.state != SlotState::Live && remains == Remains::Nothing && !is_awaited &&
             record.generation < kLastGeneration;
    }
  };

  // All that reads fails with `Io` while the disk is away.
  Slot read(uint32_t number) const;
  SlotRecord read_record(uint32_t number) const;  // throws when no authentic copy can be read
  bool is_awaited(uint32_t number) const { return identity_.awaited && identity_.awaited->contains(number); }
  std::vector<KeyRef> live_keys() const;
  StorageError illegible(uint32_t number) const;  // for whoever needs a key that may lie there

  uint32_t slot_count() const noexcept { return header_.slot_count; }

  // Adds free slots at the end: as many steps at once as it takes to get so many.
  void grow(size_t slots_wanted);

  // For the first opening after the comparison with the database. Destroys what is left of keys whose erasure
  // or reservation was interrupted, and what is damaged where nobody awaits a key. Returns the usable slots.
  std::vector<uint32_t> scrub();

  std::vector<uint32_t> usable_slots() const;  // the lowest first

  // Puts one key into each of the slots, which must be usable. All are on stable storage when it returns, and
  // none can be read after a failure.
  std::vector<KeyRef> reserve(std::span<const uint32_t> slots, std::span<const NewKey> keys);

  // A record and the copy of the slot that takes it first.
  struct Change {
    uint32_t slot;
    int copy;
    SlotRecord record;
  };

  // What destroys the key that the slot holds or held, or may hold where it is damaged. An erasure is
  // repeated in full, since an earlier one may have failed on the way to the disk. Throws when the slot never
  // got as far as this key.
  Change plan_erasure(const Slot& slot, const KeyRef& key) const;

  // Writes each record into both copies, one after the other. The keys are gone for good when it returns.
  void bury(std::vector<Change> tombstones);

 private:
  SlotFile(const SlotFileKind& kind, SlotFileIdentity identity, File file);

  std::optional<KeyStoreHeader> read_header() const;
  void write_header();
  void flush();
  bool read_unless_lost(uint64_t offset, std::span<char> part) const;
  Slot choose_slot_copy(uint32_t number, std::string_view copies) const;
  void for_each(uint32_t first, const std::function<void(const Slot&)>& visit) const;
  void write(std::span<const Change> changes, const char* not_kept);
  void clean_up(std::vector<Change> reserved, const StorageError& failure);

  const SlotFileKind* kind_;
  SlotFileIdentity identity_;
  File file_;
  KeyStoreHeader header_;
};

}  // namespace vorlane
