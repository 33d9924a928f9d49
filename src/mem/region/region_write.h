#pragma once

#include <cstdint>
#include <exception>
#include <span>
#include <string>
#include <type_traits>
#include <utility>
#include <vector>

#include "mem/region/locked_write.h"
#include "mem/region/region_view.h"
#include "mem/region/when_unused.h"

namespace vorlane {

// The frame of writes: what the work of `write_region` gets.
//
// The keys of an encrypted region lie in a file of their own, where one that is erased never comes back. But
// a row does, when a transaction is rolled back or the power goes. So a key is there before its row, and
// outlives it:
//
//   remember    the key is on stable storage; the row is committed
//   forget      the deletion of the row is committed, and flushed; the key is erased
class RegionWrite : public RegionView {
 public:
  // Rows of the region that are new or different: recall will read them again.
  void note_changed(std::span<const int64_t> ids);
  // Before the first change to an atom table that is not the region's, so that recall keeps what it has of
  // the regions there.
  void note_other_table(const std::string& table);

  // On stable storage at once, and erased again unless the write is committed.
  std::vector<KeyRef> reserve_keys(std::span<const NewKey> keys);

  // For the keys of atoms whose rows this write deletes. They go when no crash can bring the rows back, so a
  // failure before that leaves everything. Atoms that are in use are refused now. Returns the erasures to
  // come; a key that is gone already has none.
  std::vector<SlotErasure> erase_after_commit(std::span<const KeyRef> keys);

  // Removes the stored vector index of an encrypted region, which would no longer fit its atoms. Its key goes
  // after the commit as well.
  void end_sealed_segment();

 private:
  template <class Work>
  friend auto write_region(DatabaseCore&, const Region&, Work, AcceptedMark);

  RegionWrite(DatabaseCore& database, const Region& region, AcceptedMark accepted);

  void commit();
  void erase_reserved_keys(const std::exception& failure);

  LockedWrite write_;
  std::vector<std::pair<std::string, TreeState>> tables_before_;
  std::vector<int64_t> changed_;
  std::vector<KeyRef> reserved_;  // erased if the write fails
  DoomedKeys doomed_;             // erased once it is committed
};

// Runs `work(RegionWrite&)` in a write transaction on a region, and returns what that returns. The work may
// run more than once: while an embedder or a reranker uses what it would erase, this rolls back, waits
// without a lock and begins anew. So it moves nothing from its captures before `erase_after_commit`.
//
// Each time this takes the locks, begins, reads the region's row again, works, commits, and brings what is
// cached up to date. After a failure it rolls back and erases the keys that were reserved. The caller is in
// no other frame, and no embedder runs in it.
template <class Work>
auto write_region(DatabaseCore& database, const Region& region, Work work, AcceptedMark accepted) {
  return when_unused(database, region.id, [&] {
    RegionWrite write(database, region, accepted);
    try {
      if constexpr (std::is_void_v<decltype(work(write))>) {
        work(write);
        write.commit();
      } else {
        auto result = work(write);
        write.commit();
        return result;
      }
    } catch (const std::exception& failure) {
      write.erase_reserved_keys(failure);
      throw;
    }
  });
}

template <class Work>
auto write_region(DatabaseCore& database, const Region& region, Work work) {
  return write_region(database, region, std::move(work), AcceptedMark::None);
}

}  // namespace vorlane
