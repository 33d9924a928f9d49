#include "mem/region/region_write.h"

#include <utility>

#include "mem/atoms/atom_keys.h"
#include "mem/region/atom_history.h"
#include "mem/tables/sealed_segment.h"
#include "mem/tables/statements.h"

namespace vorlane {

RegionWrite::RegionWrite(DatabaseCore& database, const Region& region, AcceptedMark accepted)
    : RegionView(database, region),
      write_(database, connection(), region.encrypted() ? LockedWrite::GraphAndKeys : LockedWrite::Graph) {
  revalidate(accepted);
  note_other_table(region.atom_table);
}

void RegionWrite::note_other_table(const std::string& table) {
  tables_before_.emplace_back(table, table_state(connection(), table));
}

void RegionWrite::note_changed(std::span<const int64_t> ids) {
  changed_.insert(changed_.end(), ids.begin(), ids.end());
}

std::vector<KeyRef> RegionWrite::reserve_keys(std::span<const NewKey> keys) {
  check_atom_store_not_missing(database(), connection());
  const std::vector<KeyRef> reserved = database().keys().reserve_atom_keys(keys);
  reserved_.insert(reserved_.end(), reserved.begin(), reserved.end());
  return reserved;
}

std::vector<SlotErasure> RegionWrite::erase_after_commit(std::span<const KeyRef> keys) {
  const std::vector<int64_t> atom_ids = owners_of(keys);
  database().keys().check_atoms_not_in_use(atom_ids);

  // The store refuses all keys for the sake of one that it does not have, and by then the rows are gone.
  const std::vector<KeyRef> live = database().keys().live_atom_keys(keys);
  doomed_.atoms.insert(doomed_.atoms.end(), live.begin(), live.end());
  end_sealed_segment();  // it has the vectors of the atoms

  std::vector<SlotErasure> erasures;
  for (const KeyRef& key : live)
    erasures.push_back({key.slot, key.owner_id, key.generation, key.generation + 1});
  return erasures;
}

void RegionWrite::end_sealed_segment() {
  if (!region().encrypted()) return;
  if (const auto key = remove_sealed_segment(connection(), database().keys(), region().atoms()))
    doomed_.atoms.push_back(*key);
}

void RegionWrite::commit() {
  for (const auto& [table, before] : tables_before_)
    AtomHistory::of(database(), table).add({before, table_state(connection(), table), region().id, changed_});
  if (!region().encrypted()) return write_.commit();
  write_.commit_and_erase(std::move(doomed_), [&] {
    reserved_.clear();
    database().keys().notify_atoms_changed(changed_);
  });
}

void RegionWrite::erase_reserved_keys(const std::exception& failure) {
  if (!reserved_.empty()) write_.erase_pending("atom keys", failure, {.unused = std::move(reserved_)});
}

}  // namespace vorlane
