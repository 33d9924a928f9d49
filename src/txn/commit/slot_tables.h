#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "txn/commit/commit_slot.h"

namespace vorlane {

// A named table that a write transaction has opened, as it leaves it.
struct TouchedTable {
  enum Change : uint8_t {
    None,
    Recorded,    // its new state stands in the directory
    Unrecorded,  // its new state must stand in the commit slot
  };

  NamedTableEntry entry;
  Change change;
};

// The named tables for the slot of the next commit. First come those that the directory does not know as they
// are, all of them, then others while there is room. `gone` are the hashes of names that no table has any
// more.
std::vector<NamedTableEntry> list_slot_tables(const CommitSlot& base, std::span<const TouchedTable> touched,
                                              std::span<const uint32_t> gone);

}  // namespace vorlane
