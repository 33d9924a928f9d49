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

  static AtomKeyStore open(SlotFileIdentity identity) {
    return AtomKeyStore(SlotFile::open(kKind, std::move(identity)));
  }
  static AtomKeyStore open_or_create(SlotFileIdentity identity) {
    return AtomKeyStore(SlotFile::open_or_create(kKind, std::move(identity)));
  }

  // Finishes erasures and reservations that were interrupted and finds the free slots. Opening does it too.
  void repair();

  // One slot for each key, in their order; one flush for all.
  std::vector<KeyRef> reserve(std::span<const NewKey> keys);

  // Destroys the keys. A key that is gone already gets no receipt, whether its slot was used again or not.
  // When one of them cannot be erased, none is.
  std::vector<SlotErasure> erase(std::span<const KeyRef> keys);

  const SlotFile& file() const noexcept { return file_; }

 private:
  explicit AtomKeyStore(SlotFile file) : file_(std::move(file)) { repair(); }

  void grow();
  void release(uint32_t slot);

  SlotFile file_;
  std::vector<uint32_t> free_slots_;  // the last one is taken first
  std::vector<bool> is_free_;         // by slot: whether it is in the list
};

}  // namespace vorlane
