#include "mem/repair/region_keys.h"

#include <unordered_map>

namespace vorlane {

RegionKeyReport check_region_keys(KeyRegistry& keys, std::span<const RegionRow> regions) {
  std::unordered_map<int64_t, KeyRef> named;
  for (const RegionRow& row : regions)
    if (row.encrypted && row.key()) named.emplace(row.id, *row.key());

  RegionKeyReport report;
  std::unordered_set<int64_t> misnamed;  // the store has another key for them than their row names
  const bool has_store = keys.has_region_store();
  for (const KeyRef& key : has_store ? keys.scan_region_slots() : std::vector<KeyRef>()) {
    const auto found = named.find(key.owner_id);
    if (found == named.end())
      report.strays.push_back(key);
    else
      (found->second == key ? report.with_key : misnamed).insert(key.owner_id);
  }
  for (const auto& [id, key] : named) {
    if (report.with_key.contains(id)) continue;
    const bool may_be_erased = has_store && !misnamed.contains(id);
    if (may_be_erased && was_erased(keys.read_region_keys({&key.slot, 1}).front(), key)) continue;
    report.key_elsewhere.insert(id);
    report.awaited_slots.insert(key.slot);
  }
  return report;
}

}  // namespace vorlane
