#include "mem/region/region_write.h"

#include <utility>

#include "mem/atoms/atom_keys.h"
#include "mem/tables/sealed_segment.h"
#include "mem/tables/statements.h"

namespace vorlane {

RegionWrite::RegionWrite(DatabaseCore& database, const Region& region, AcceptedMark accepted)
    : RegionView(database, region),
      write_(database, connection(), region.encrypted() ? LockedWrite::GraphAndKeys : LockedWrite::Graph) {
  revalidate(accepted);
  if (region.encrypted()) tables_before_.emplace_back(region.atom_table, atom_table_state());
}

void RegionWrite::note_other_table(const std::string& table) {
  if (region().encrypted()) tables_before_.emplace_back(table, table_state(connection(), table));
}

void RegionWrite::note_changed(std::span<const int64_t> ids) {
  if (region().encrypted()) changed_.insert(changed_.end(), ids.begin(), ids.end());
}

std::vector<KeyRef> RegionWrite::reserve_keys(std::span<const NewKey> keys) {
  check_atom_store_not_missing(database(), connection());
  const std::vector<KeyRef> reserved = database().keys().reserve_atom_keys(keys);
  reserved_.insert(reserved_.end(), reserved.begin(), reserved.end());
  return reserved;
}

std::vector<SlotErasure> RegionWrite::erase_keys(std::span<const KeyRef> keys) {
  database().keys().check_atoms_not_in_use(owners_of(keys));
  check_cancelled();
  write_.ignore_cancellation();
  forget_cancel_flag();

  // The segment holds the vectors of the atoms, so its key must not outlive theirs.
  end_sealed_segment();
  erase_segment_keys();
  try {
    return erase(keys);
  } catch (const StorageError&) {
    // Recall has wiped all these atoms, and must look which of them still have their keys.
    const auto& [table, before] = tables_before_.front();
    database().keys().notify_atoms_changed({table, before, before, region().id, owners_of(keys)});
    throw;
  }
}

void RegionWrite::erase_after_commit(std::span<const KeyRef> keys) {
  database().keys().check_atoms_not_in_use(owners_of(keys));
  replaced_.insert(replaced_.end(), keys.begin(), keys.end());
}

void RegionWrite::end_sealed_segment() {
  if (!region().encrypted()) return;
  if (const auto key = remove_sealed_segment(connection(), database().keys(), region().atoms()))
    segment_keys_.push_back(*key);
}

void RegionWrite::commit() {
  if (!region().encrypted()) return write_.commit();

  std::vector<AtomTableChange> changes;
  for (const auto& [table, before] : tables_before_)
    changes.push_back({table, before, table_state(connection(), table), region().id, changed_});
  write_.commit();
  reserved_.clear();
  for (const AtomTableChange& change : changes) database().keys().notify_atoms_changed(change);
  erase_segment_keys();
  if (replaced_.empty()) return;
  write_.flush_commits();
  erase(replaced_);
}

std::vector<SlotErasure> RegionWrite::erase(std::span<const KeyRef> keys) {
  return database().keys().erase_atom_keys(write_.lifecycle(), keys);
}

void RegionWrite::erase_segment_keys() { erase(std::exchange(segment_keys_, {})); }

void RegionWrite::erase_reserved_keys(const std::exception& failure) {
  if (!reserved_.empty()) write_.erase_pending("atom keys", failure, [&] { erase(reserved_); });
}

}  // namespace vorlane
