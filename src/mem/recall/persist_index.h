#pragma once

#include <optional>
#include <string_view>

#include "vector/reports.h"

namespace vorlane {

class DatabaseCore;
class MemoryEngine;
struct Region;

// Builds the vector index of a region and stores it in place of the last one. That of a plaintext region is
// the index of its whole table; that of an encrypted one is sealed under a key of its own.
AnnManifest persist_ann_index(MemoryEngine& engine, std::string_view region);
AnnManifest persist_plaintext_index(DatabaseCore& database, const Region& region);

// Where the vectors come from that recall keeps of a region. Nothing before the first recall, and from a
// change other than new atoms until the next one.
std::optional<AnnCacheStatus> ann_cache_status(MemoryEngine& engine, std::string_view region);

}  // namespace vorlane
