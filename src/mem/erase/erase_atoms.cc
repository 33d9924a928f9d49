#include "mem/erase/erase_atoms.h"

#include <array>
#include <tuple>
#include <utility>

#include "mem/access_log.h"
#include "mem/region/region_read.h"
#include "mem/region/region_write.h"
#include "mem/tables/statements.h"

namespace vorlane {
namespace {

std::array<TreeState, 2> states_of_atoms_and_edges(const RegionView& view) {
  return {view.atom_table_state(), table_state(view.connection(), "memory_edges")};
}

}  // namespace

Erased erase_atoms(RegionWrite& write, std::span<const int64_t> ids) {
  if (ids.empty()) return {};
  const RegionAtoms atoms = write.region().atoms();
  Erased erased;
  if (write.region().encrypted())
    erased.keys = write.erase_after_commit(atom_key_refs_by_ids(write.connection(), atoms, ids));
  erased.rows = delete_atoms(write.connection(), atoms, ids);
  write.note_changed(ids);
  return erased;
}

Erased erase_selected(DatabaseCore& database, const Region& region,
                      const std::function<Selection(const RegionView&)>& choose) {
  const auto choose_with_states = [&](const RegionView& view) {
    return std::pair(states_of_atoms_and_edges(view), choose(view));
  };
  auto [states, selection] = read_region(database, region, choose_with_states);
  Erased erased{.spared = selection.spared};
  if (!selection.ids.empty())
    erased = write_region(database, region, [&](RegionWrite& write) {
      if (states_of_atoms_and_edges(write) != states) std::tie(states, selection) = choose_with_states(write);
      Erased erased = erase_atoms(write, selection.ids);
      erased.spared = selection.spared;
      return erased;
    });
  AccessLog::of(database).forget(region.id, selection.ids);
  erase_left_keys(database);
  return erased;
}

}  // namespace vorlane
