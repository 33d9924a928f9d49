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

  static RegionKeyStore open(const SlotFileIdentity& identity) {
    return RegionKeyStore(identity, SlotFile::open(kKind, identity));
  }
  static RegionKeyStore open_or_create(const SlotFileIdentity& identity) {
    return RegionKeyStore(identity, SlotFile::open_or_create(kKind, identity));
  }

  // Takes the lowest free slot.
  KeyRef reserve(const NewKey& key);

  // Destroys the key; a key that is gone already stays gone.
  void erase(const KeyRef& key);

  SlotFile file() const { return SlotFile::open_for_reading(kKind, identity_); }

 private:
  RegionKeyStore(const SlotFileIdentity& identity, SlotFile file) : identity_(identity) { file.scrub(); }

  SlotFileIdentity identity_;
};

}  // namespace vorlane
