#include "mem/recall/persist_index.h"

#include <functional>

#include "mem/engine.h"
#include "mem/error.h"
#include "mem/opened/opened_region.h"
#include "mem/opened/store_segment.h"
#include "mem/region/locked_write.h"
#include "mem/region/region_read.h"

namespace vorlane {

// Atoms that come while it is built change the table. Then it is built again, and the next ones wait.
AnnManifest persist_plaintext_index(DatabaseCore& database, const Region& region) {
  Connection connection(database.shared_from_this());
  const std::function<AnnManifest()> store = connection.build_ann_index(region.atom_table, "embedding");
  const MemoryGraphLock no_memory_writes = database.lock_memory_graph();
  try {
    return store();
  } catch (const SqlError& error) {
    check_cancelled(database);
    if (is_writer_busy(error)) throw;
    return connection.persist_ann_index(region.atom_table, "embedding");
  }
}

AnnManifest persist_ann_index(MemoryEngine& engine, std::string_view region) {
  return with_mem_errors([&] {
    const RegionHandle handle = resolve_region(engine, region);
    if (handle->encrypted()) return persist_sealed_segment(engine.database(), *handle);
    const RegionInUseGuard in_use = pin_region(engine.database(), *handle);
    return persist_plaintext_index(engine.database(), *handle);
  });
}

std::optional<AnnCacheStatus> ann_cache_status(MemoryEngine& engine, std::string_view region) {
  return with_mem_errors(
      [&] { return OpenedRegion::status(engine.database(), *resolve_region(engine, region)); });
}

}  // namespace vorlane
