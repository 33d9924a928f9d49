#pragma once

#include <cstdint>
#include <string>

#include "core/slot_file.h"

namespace vorlane {

// The keys of encrypted memory regions, one slot each. A free slot is searched in the file. Its owner lets
// one thread at a time call it.
class RegionKeyStore {
 public:
  static const SlotFileKind kKind;
  static std::string path_beside(const std::string& key_path);

  static RegionKeyStore open(const SlotFileIdentity& identity);
  static RegionKeyStore open_or_create(const SlotFileIdentity& identity,
                                       const FileRights& rights = File::kForAll);

  // Takes the lowest free slot.
  KeyRef reserve(const NewKey& key);

  // Destroys the key; a key that is gone already stays gone.
  void erase(const KeyRef& key);

  SlotFile file() const;

 private:
  RegionKeyStore(const SlotFileIdentity& identity, SlotFile file);

  SlotFileIdentity identity_;
  // No slot before it is free, but in a file that was put there since: then they wait for the next opening.
  uint32_t first_free_ = 0;
};

}  // namespace vorlane
