#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "core/slot_file.h"

namespace vorlane {

// The receipt of one erased key.
struct SlotErasure {
  uint32_t slot;
  int64_t atom_id;
  uint64_t old_gen;
  uint64_t new_gen;

  bool operator==(const SlotErasure&) const = default;
};

// The keys of single atoms of encrypted regions, one slot each. It knows the free slots, so that taking one
// does not search the file. Its owner lets one thread at a time call it.
class AtomKeyStore {
 public:
  static const SlotFileKind kKind;
  static std::string path_beside(const std::string& key_path);

  static AtomKeyStore open(const SlotFileIdentity& identity);
  static AtomKeyStore open_or_create(const SlotFileIdentity& identity,
                                     const FileRights& rights = File::kForAll);

  // One slot for each key, in their order; one flush for all.
  std::vector<KeyRef> reserve(std::span<const NewKey> keys);

  // Destroys the keys. A key that is gone already gets no receipt, whether its slot was used again or not.
  // When one of them was never there, none is. One that the disk fails to read stays, which is an error once
  // the others are gone.
  std::vector<SlotErasure> erase(std::span<const KeyRef> keys);

  SlotFile file() const;

 private:
  // Finishes erasures and reservations that were interrupted, and finds the free slots.
  AtomKeyStore(const SlotFileIdentity& identity, SlotFile file);

  SlotFile open_file(size_t slots_wanted);
  void set_free_slots(const SlotFile& file, std::vector<uint32_t> slots);
  void grow(SlotFile& file, size_t slots_wanted);
  void release(const SlotFile& file, uint32_t slot);

  SlotFileIdentity identity_;
  std::vector<uint32_t> free_slots_;  // the last one is taken first
  std::vector<bool> is_free_;         // by slot: whether it is in the list
};

}  // namespace vorlane
