#pragma once

#include <cstdint>
#include <span>

#include "base/cancel.h"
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

}  // namespace vorlane
