#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "core/database.h"
#include "mem/region/region.h"

namespace vorlane {

// What somebody must know of a region to choose its embedder.
struct RegionIdentity {
  std::string name;
  EmbeddingModel model;
  bool encrypted = false;
};

// Its texts are charged to the budget of the output.
RegionIdentity identity_of(const RegionRow& row);

// Nothing when there is no such region; `RegionForgotten` when its key is gone. One that is being re-embedded
// is what its row says now.
std::optional<RegionIdentity> region_identity(DatabaseCore& database, std::string_view name);

// A region without an embedder, for the frames of operations that need no model and no engine. Throws
// `Interrupted` first of all, `RegionNotFound`, `Invalid` for a re-embed mark, then `RegionForgotten`.
RegionHandle stored_region(DatabaseCore& database, std::string_view name);

}  // namespace vorlane
