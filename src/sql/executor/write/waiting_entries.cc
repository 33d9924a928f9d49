#include "sql/executor/write/waiting_entries.h"

#include <utility>

#include "sql/executor/write/index_entries.h"

namespace vorlane {

WaitingEntries::WaitingEntries(std::span<OpenIndex* const> indexes) {
  for (OpenIndex* const index : indexes) index->collect_in(&indexes_.emplace_back(index).changes);
}

WaitingEntries::~WaitingEntries() {
  for (const OfIndex& waiting : indexes_) waiting.index->collect_in(nullptr);
}

void WaitingEntries::write_beyond(size_t most_bytes) {
  size_t bytes = 0;
  for (const auto& [index, changes] : indexes_) bytes += changes.removed.bytes() + changes.inserted.bytes();
  if (bytes > most_bytes) write();
}

void WaitingEntries::write() {
  for (auto& [index, changes] : indexes_) index->write(std::exchange(changes, {}));
}

}  // namespace vorlane
