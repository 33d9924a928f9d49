#pragma once

#include <algorithm>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "core/slot_file.h"
#include "mem/opened/opened_atoms.h"
#include "mem/region/ann_slot.h"
#include "txn/txn.h"
#include "vector/reports.h"

namespace vorlane {

class RegionRead;
struct Region;

// The atoms of a region in one state of its table, where recall searches them.
//
// A recall measures every vector of its region. Among 100,000 atoms that takes milliseconds, but to read and
// decrypt them takes seconds. So that is done once, and the next states share what has not changed:
//
//   the first recall          reads all; one layer of 100,000
//   300 atoms are new         writers tell their ids, see `AtomHistory`
//   a recall                  reads these; layers of 100,000 and 300
//   50 more, then a recall    100,000, 300 and 50
//   60 more, then a recall    100,000, 300 and 110: a layer that is no larger than all behind it joins them
//   atom 7 changes            it is hidden from its layer, and the next recall has it in another
//   a sealed atom is erased   it is wiped in its layer before `forget` returns
//
// After a change of which nobody has told, such as one by plain SQL, everything is read anew.
//
// The newest one lies in the region's `ann_slot`. It never changes, but that sealed atoms are wiped: whoever
// does that has the life cycle of keys alone, and no recall is looking.
class OpenedRegion final : public RegionAnnState {
 public:
  // The region as this read sees it. The caller lets go of it before the read ends.
  static std::shared_ptr<const OpenedRegion> of(const RegionRead& read);

  // The same, but null where that would mean to read all atoms, or to wait for somebody who does.
  static std::shared_ptr<const OpenedRegion> find(const RegionRead& read);

  // Nothing unless the region is opened, has atoms, and none of them has changed or gone since the last
  // search. Searches have no use for a stored index, so only this tries whether it fits; a sealed one that
  // does not is removed. The caller is in no frame.
  static std::optional<AnnCacheStatus> status(DatabaseCore& database, const Region& region);

  explicit OpenedRegion(const RegionRead& read);
  OpenedRegion(const OpenedRegion& other, std::span<const int64_t> changed, const RegionRead& read);

  // The `count` nearest in the order of `is_nearer`; fewer only when there are no more. It has their texts.
  std::vector<RecallCandidate> nearest(const AtomSearch& search, uint64_t count) const;

  // Those of the ids that name live atoms, in ascending order and each once.
  std::vector<int64_t> live_among(std::span<const int64_t> ids, int64_t now) const;

  // All live atoms, in the order of their ids.
  std::vector<OpenedAtoms::Ref> live_atoms(int64_t now) const;

  void wipe(std::span<const int64_t> atom_ids) override;

 private:
  struct Layer {
    size_t size() const noexcept { return atoms->size() - hidden.size(); }
    bool hides(int64_t id) const noexcept { return std::ranges::binary_search(hidden, id); }
    void hide(std::span<const int64_t> ids);

    std::shared_ptr<OpenedAtoms> atoms;
    // Ascending: those of a plaintext region that have changed since. Sealed ones are wiped by then.
    std::vector<int64_t> hidden;
  };

  static std::shared_ptr<const OpenedRegion> find_locked(const RegionRead& read);

  bool still_has_all(const RegionRead& read) const;
  bool has_had(std::span<const int64_t> ids) const;
  void read_layer(const RegionRead& read, std::span<const int64_t> atom_ids);
  void merge_layers(const RegionRead& read);
  uint64_t memory_size() const noexcept;

  TreeState table_;
  uint64_t generation_;  // of a commit that left the table in this state

  // No atom is seen in two of them. Each holds more than all behind it, so there are few, and an atom is
  // seldom copied.
  std::vector<Layer> layers_;

  // Guarded by the region's `ann_lock`.
  AnnCacheStatus source_;
  std::optional<KeyRef> untried_segment_;  // nothing unless there was one at the opening
};

}  // namespace vorlane
