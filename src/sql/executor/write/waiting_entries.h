#pragma once

#include <cstddef>
#include <deque>
#include <span>

#include "base/eager.h"
#include "sql/eval/shortcuts.h"
#include "sql/executor/write/index_build.h"

namespace vorlane {

class OpenIndex;

// What a statement changes in an index. One row may get the entry that another gave up, never the other way
// round, so of two with the same key the one that goes can go first.
struct EntryChanges {
  EntryRun removed;  // behind each, the key of its row instead of a value
  EntryRun inserted;
};

// The entries of a statement that changes many rows. One by one, each row would come back to a leaf in every
// index that has long left the memory. So they wait here, and then go through one index after the other in
// its order.
//
// Nobody may look at the entries meanwhile.
class WaitingEntries {
 public:
  // With fewer, a statement is done sooner without.
  static bool are_worth_it(size_t rows) noexcept {
    return rows >= unless_eager(1000, 2) && Shortcuts::ordered_entries;
  }

  // From here on the indexes put their entries here. They outlive this object.
  explicit WaitingEntries(std::span<OpenIndex* const> indexes);
  WaitingEntries(const WaitingEntries&) = delete;
  WaitingEntries& operator=(const WaitingEntries&) = delete;
  ~WaitingEntries();

  // Both between two rows; the second one at the end, too.
  void write_beyond(size_t most_bytes);
  void write();

 private:
  struct OfIndex {
    OpenIndex* index;
    EntryChanges changes;
  };

  std::deque<OfIndex> indexes_;
};

}  // namespace vorlane
