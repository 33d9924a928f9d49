#pragma once

#include <cstdint>
#include <string>

#include "core/slot_file.h"

namespace vorlane {

// The keys of encrypted memory regions, one slot each. There are few, so a free slot is searched in the file.
// Its owner lets one thread at a time call it.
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
};

}  // namespace vorlane
