#include "txn/commit/slot_tables.h"

#include <algorithm>

namespace vorlane {
namespace {

// Whether the directory lacks the state that the slot has of a table. Legacy slots do not tell.
bool is_stale(const CommitSlot& slot, const NamedTableEntry& entry) {
  return slot.format == SlotFormat::Legacy || entry.stale;
}

bool is_stale(const CommitSlot& base, const TouchedTable& table) {
  if (table.change != TouchedTable::None) return table.change == TouchedTable::Unrecorded;
  const auto old = std::find_if(base.named_tables.begin(), base.named_tables.end(),
                                [&](const auto& entry) { return entry.name_hash == table.entry.name_hash; });
  return old != base.named_tables.end() && is_stale(base, *old);
}

}  // namespace

std::vector<NamedTableEntry> list_slot_tables(const CommitSlot& base, std::span<const TouchedTable> touched,
                                              std::span<const uint32_t> gone) {
  std::vector<NamedTableEntry> tables;
  for (const TouchedTable& table : touched) {
    tables.push_back(table.entry);
    tables.back().stale = is_stale(base, table);
  }
  const auto is_touched = [&](uint32_t hash) {
    return std::any_of(touched.begin(), touched.end(),
                       [&](const auto& table) { return table.entry.name_hash == hash; });
  };
  for (const NamedTableEntry& old : base.named_tables) {
    if (is_touched(old.name_hash) || std::find(gone.begin(), gone.end(), old.name_hash) != gone.end())
      continue;
    tables.push_back(old);
    tables.back().stale = is_stale(base, old);
  }
  const auto recorded = std::stable_partition(tables.begin(), tables.end(),
                                              [](const NamedTableEntry& table) { return table.stale; });
  const size_t stale = recorded - tables.begin();
  tables.resize(std::min(tables.size(), std::max(stale, CommitSlot::kMaxTables)));
  return tables;
}

}  // namespace vorlane
