#include "python/memory/maintenance.h"

#include "mem/erase/forget.h"
#include "mem/read/count.h"
#include "mem/read/fetch.h"
#include "mem/read/list_regions.h"
#include "mem/read/verify.h"
#include "python/json.h"
#include "python/memory/records.h"

namespace vorlane {
namespace {

using Ids = std::vector<int64_t>;

PyRef list_regions(const MemoryMaintenance& self) {
  return make_list(self.run(stored_regions),
                   [](RegionIdentity& region) { return to_python(MemoryRegionInfo{std::move(region)}); });
}

std::vector<RegionInventory> take_inventory(const MemoryMaintenance& self) {
  return self.run(region_inventory);
}

uint64_t count_atoms(const MemoryMaintenance& self, std::string_view region) {
  return self.run([&](DatabaseCore& database) { return count_without_model(database, region); });
}

std::vector<AtomHit> fetch_page(const MemoryMaintenance& self, std::string_view region,
                                std::optional<std::string> kind, std::optional<JsonValue> payload_filter,
                                uint64_t limit, bool newest, std::optional<int64_t> after_id) {
  const FetchQuery query{.kind = std::move(kind),
                         .payload_filter = std::move(payload_filter),
                         .after_id = after_id,
                         .limit = limit,
                         .newest = newest};
  return self.run([&](DatabaseCore& database) { return fetch_without_model(database, region, query); });
}

std::vector<std::optional<AtomHit>> fetch_ids(const MemoryMaintenance& self, std::string_view region,
                                              Ids ids) {
  return self.run([&](DatabaseCore& database) { return fetch_by_ids_without_model(database, region, ids); });
}

std::vector<AtomAttestation> verify_atoms(const MemoryMaintenance& self, std::string_view region, Ids ids) {
  return self.run([&](DatabaseCore& database) { return verify_without_model(database, region, ids); });
}

ErasureReceipt forget_atoms(const MemoryMaintenance& self, std::string_view region, Ids ids, bool force) {
  return self.run(
      [&](DatabaseCore& database) { return forget_without_model(database, region, ids, Force{force}); });
}

}  // namespace

ClassDefinition describe_memory_maintenance() {
  return {
      .name = "MemoryMaintenance",
      .doc = "Model-free inventory, verification, and erasure over existing memory data.",
      .methods = {
          define_method<list_regions>(
              "regions($self)",
              "Persisted region inventory. A row can remain after its content key was erased."),
          define_method<take_inventory>(
              "inventory($self)",
              "Region metadata and counts from one key-lifecycle-guarded inventory pass;\n"
              "unreadable rows carry an error."),
          define_method<count_atoms>("count($self, region)", "Count every live, unexpired atom in a region."),
          define_method<fetch_page>("fetch($self, region, kind=None, *, payload_filter=None, limit=100, "
                                    "newest=False, after_id=None)",
                                    "Deterministic, non-semantic fetch without attaching an embedder."),
          define_method<fetch_ids>("fetch_by_ids($self, region, ids)",
                                   "Fetch requested atoms in input order without loading an embedder."),
          define_method<verify_atoms>("verify($self, region, ids)",
                                      "Re-authenticate requested atoms from stored bytes."),
          define_method<forget_atoms>("forget($self, region, ids, force=False)",
                                      "Forget atoms without loading the model that produced their vectors."),
      }};
}

}  // namespace vorlane
