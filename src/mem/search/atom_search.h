#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "base/cancel.h"
#include "mem/search/candidate.h"
#include "mem/search/recall_query.h"

namespace vorlane {

// The atoms that are live at `now`, of the query's kinds and with its payload, as seen from a vector.
struct AtomSearch {
  const RecallQuery& query;
  std::span<const float> vector;
  int64_t now;
  const CancelFlag* cancel;
  std::span<const int64_t> hidden = {};  // atoms that do not count, in ascending order
};

// The atoms of one region, where a search finds them: in their table or, decrypted, in memory. It serves
// within one frame.
class SearchableAtoms {
 public:
  // The `count` nearest in the order of `is_nearer`; fewer only when there are no more.
  virtual std::vector<RecallCandidate> nearest(const AtomSearch& search, uint64_t count) const = 0;

  // Those of the ids that name live atoms, in ascending order and each once.
  virtual std::vector<int64_t> live_among(std::span<const int64_t> ids, int64_t now) const = 0;

 protected:
  ~SearchableAtoms() = default;
};

}  // namespace vorlane
