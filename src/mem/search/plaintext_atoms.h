#pragma once

#include "mem/search/atom_search.h"

namespace vorlane {

class RegionView;

// Searches a plaintext region with SQL, and so through the vector index of its table.
class PlaintextAtoms final : public SearchableAtoms {
 public:
  explicit PlaintextAtoms(const RegionView& view) noexcept : view_(view) {}

  std::vector<RecallCandidate> nearest(const AtomSearch& search, uint64_t count) const override;
  std::vector<int64_t> live_among(std::span<const int64_t> ids, int64_t now) const override;

 private:
  const RegionView& view_;
};

}  // namespace vorlane
