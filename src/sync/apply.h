#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "sync/message.h"
#include "sync/patch.h"

namespace vorlane {

class DatabaseCore;

struct ApplyOutcome {
  PatchCounts counts;
  uint64_t generation;  // of the database afterwards
};

// Applies a patch in one transaction, all of it or nothing, and creates the table if need be. Gives nothing,
// and changes nothing, when there was a commit since `generation`.
//
// Definitions that would leave the database unusable, or give its rows another meaning, are refused with a
// StorageError of the kind `Sync`.
std::optional<ApplyOutcome> apply_patch(DatabaseCore& database, std::string_view table, const Patch& patch,
                                        uint64_t generation);

}  // namespace vorlane
