#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "core/slot_file.h"
#include "mem/region/ann_slot.h"
#include "mem/search/atom_search.h"
#include "vector/reports.h"

namespace vorlane {

class OpenedAtoms;
class RegionRead;
struct Region;

// The atoms of an encrypted region, decrypted, where recall searches them.
//
// A recall measures every vector of its region. Among 100,000 atoms that takes milliseconds, but to decrypt
// them takes seconds. So they are decrypted once, and writers tell what they change:
//
//   the first recall          decrypts all; one layer of 100,000
//   300 atoms are new         their ids are noted as unread
//   a recall                  decrypts these; layers of 100,000 and 300
//   50 more, then a recall    100,000, 300 and 50
//   60 more, then a recall    100,000, 300 and 110: a layer that is no larger than all behind it joins them
//   an atom is forgotten      it is wiped in its layer before `forget` returns
//
// It always stands for one state of the table, and each live atom is in one layer or unread. After a change
// of which nobody has told, such as one by plain SQL, everything is decrypted anew.
//
// It lies in the region's `ann_slot`. Writers have the life cycle of keys alone, and each reader who comes
// after them passes the region's `ann_lock`. So the first of these brings it up to date while nobody else is
// looking, and searches need no lock.
class OpenedRegion final : public RegionAnnState, public SearchableAtoms {
 public:
  // The region as this read sees it. The caller lets go of it before the read ends.
  static std::shared_ptr<const OpenedRegion> of(const RegionRead& read);

  // Nothing unless the region is opened, has atoms, and none of them has changed or gone since the last
  // search. Searches have no use for the stored segment, so only this tries whether it fits, and removes it
  // if it does not. The caller is in no frame.
  static std::optional<AnnCacheStatus> status(DatabaseCore& database, const Region& region);

  explicit OpenedRegion(const RegionRead& read);
  ~OpenedRegion() override;

  std::vector<RecallCandidate> nearest(const AtomSearch& search, uint64_t count) const override;
  std::vector<int64_t> live_among(std::span<const int64_t> ids, int64_t now) const override;

  void table_changed(TreeState before, TreeState after, std::span<const int64_t> atom_ids) override;
  void atoms_erased(std::span<const int64_t> atom_ids) override;

 private:
  void catch_up(const RegionRead& read);
  void read_layer(const RegionRead& read, std::span<const int64_t> atom_ids);
  void merge_layers(const RegionRead& read);
  uint64_t memory_size() const noexcept;

  std::optional<TreeState> table_;  // nothing: it has missed a change, and is of no use any more

  // No atom is in two of them. Each holds more than all behind it, so there are few, and an atom is seldom
  // copied.
  std::vector<std::unique_ptr<OpenedAtoms>> layers_;
  std::vector<int64_t> unread_;  // new or changed rows, ascending; they are in no layer
  bool is_revised_ = false;      // since the last search, atoms have changed or gone

  AnnCacheStatus source_;
  std::optional<KeyRef> untried_segment_;  // nothing unless there was one at the opening
};

}  // namespace vorlane
