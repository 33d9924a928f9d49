#include "mem/repair/region_keys.h"

#include <unordered_map>

namespace vorlane {

RegionKeyReport check_region_keys(KeyRegistry& keys, std::span<const RegionRow> regions) {
  std::unordered_map<int64_t, KeyRef> named;
  for (const RegionRow& row : regions)
    if (row.encrypted && row.key()) named.emplace(row.id, *row.key());

  RegionKeyReport report;
  const bool has_store = keys.has_region_store();
  for (const KeyRef& key : has_store ? keys.scan_region_slots() : std::vector<KeyRef>()) {
    const auto found = named.find(key.owner_id);
    if (found != named.end() && found->second == key)
      report.with_key.insert(key.owner_id);
    else
      report.strays.push_back(key);
  }
  for (const KeyRef& key : report.strays) named.erase(key.owner_id);
  for (const auto& [id, key] : named) {
    if (report.with_key.contains(id)) continue;
    if (has_store && was_erased(keys.read_region_keys({&key.slot, 1}).front(), key)) continue;
    report.key_elsewhere.insert(id);
    report.awaited_slots.insert(key.slot);
  }
  return report;
}

}  // namespace vorlane
