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
    const RegionInUseGuard in_use = pin_region(engine.database(), *handle);
    return Connection(engine.database().shared_from_this())
        .persist_ann_index(handle->atom_table, "embedding");
  });
}

std::optional<AnnCacheStatus> ann_cache_status(MemoryEngine& engine, std::string_view region) {
  return with_mem_errors([&] {
    const RegionHandle handle = resolve_region(engine, region);
    const RegionRead read(engine.database(), *handle);
    if (handle->encrypted()) return OpenedRegion::status(read);
    return read.connection().ann_cache_status(handle->atom_table, "embedding");
  });
}

}  // namespace vorlane
