#pragma once

#include <list>
#include <mutex>
#include <vector>

#include "core/database.h"

namespace vorlane {

// The keys of what a write deletes.
struct DoomedKeys {
  std::vector<KeyRef> regions = {};
  std::vector<KeyRef> atoms = {};   // and of stored segments
  std::vector<KeyRef> unused = {};  // of atoms that were never committed; their ids may be in use again

  bool empty() const noexcept { return regions.empty() && atoms.empty() && unused.empty(); }
};

// The keys of one open database whose rows are gone for good, until they are erased. When that fails, nothing
// but this knows of them: whoever repeats the call finds no row, and would take the keys for erased. The next
// opening of the memories finds them without it.
//
// Any thread may ask whether there are any. All else needs a share in the life cycle of keys, and whoever
// works with the keys has it alone.
class LeftKeys {
 public:
  using List = std::list<DoomedKeys>;  // whose nodes change hands without new memory

  static LeftKeys& of(DatabaseCore& database) { return database.attachments().get<LeftKeys>(); }

  bool empty() const;
  List::iterator add(List one) noexcept;
  List::iterator first() noexcept { return keys_.begin(); }
  void remove(List::iterator erased) noexcept;
  void clear() noexcept;

 private:
  mutable std::mutex mutex_;
  List keys_;
};

}  // namespace vorlane
