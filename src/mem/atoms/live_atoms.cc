#include "mem/atoms/live_atoms.h"

#include <algorithm>

#include "base/clock.h"
#include "mem/atoms/atom_keys.h"
#include "mem/error.h"
#include "mem/region/region_view.h"
#include "mem/tables/statements.h"
#include "mem/tables/stored_row.h"

namespace vorlane {

std::vector<int64_t> sorted_unique_ids(std::span<const int64_t> ids) {
  std::vector<int64_t> sorted(ids.begin(), ids.end());
  std::ranges::sort(sorted);
  sorted.erase(std::unique(sorted.begin(), sorted.end()), sorted.end());
  return sorted;
}

std::vector<int64_t> live_atoms_among(const RegionView& view, std::span<const int64_t> ids, int64_t now) {
  return live_ids_from_rows(view, unexpired_atom_rows(view, sorted_unique_ids(ids), now));
}

void check_atoms_live(const RegionView& view, std::span<const int64_t> ids) {
  const std::vector<int64_t> live = live_atoms_among(view, ids, wall_clock_micros());
  for (const int64_t id : ids)
    if (!std::ranges::binary_search(live, id)) throw MemError(MemError::AtomNotLive, id, view.region().name);
}

std::vector<Row> unexpired_atom_rows(const RegionView& view, std::span<const int64_t> ids, int64_t now) {
  if (ids.empty()) return {};
  const Region& region = view.region();
  std::vector<Value> parameters{Value::integer(region.id), Value::timestamp(now)};
  const std::string sql =
      fmt::format("SELECT {} FROM {} WHERE {} AND (expires_at IS NULL OR expires_at > $2)",
                  region.encrypted() ? "id, key_slot, key_gen" : "id", region.atom_table,
                  atoms_of_region("$1", bind_id_list(ids, parameters)));
  return view.connection().query_rows(sql, parameters);
}

std::vector<int64_t> live_ids_from_rows(const RegionView& view, std::span<const Row> rows) {
  std::vector<int64_t> ids;
  if (view.region().encrypted()) {
    const std::vector<KeyRef> keys = decode_atom_key_rows(rows, 1);
    const auto wrapped_keys = read_atom_key_records(view.database(), keys);
    for (size_t i = 0; i < keys.size(); ++i)
      if (wrapped_keys[i]) ids.push_back(keys[i].owner_id);
  } else {
    for (const Row& row : rows) ids.push_back(expect_integer_value(row[0]));
  }
  view.check_cancelled();
  std::ranges::sort(ids);
  return ids;
}

}  // namespace vorlane
