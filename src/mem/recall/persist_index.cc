#include "mem/recall/persist_index.h"

#include "mem/engine.h"
#include "mem/error.h"
#include "mem/opened/opened_region.h"
#include "mem/opened/store_segment.h"
#include "mem/region/region_read.h"

namespace vorlane {

AnnManifest persist_ann_index(MemoryEngine& engine, std::string_view region) {
  return with_mem_errors([&] {
    const RegionHandle handle = resolve_region(engine, region);
    if (handle->encrypted()) return persist_sealed_segment(engine.database(), *handle);
    throw invalid("persist_ann_index is not supported for the plaintext region '{}'", handle->name);
  });
}

std::optional<AnnCacheStatus> ann_cache_status(MemoryEngine& engine, std::string_view region) {
  return with_mem_errors([&] {
    const RegionHandle handle = resolve_region(engine, region);
    return OpenedRegion::status(RegionRead(engine.database(), *handle));
  });
}

}  // namespace vorlane
