#pragma once

#include <cstdint>
#include <functional>
#include <span>

#include "mem/atoms/stored_atom.h"

namespace vorlane {

// Visits the rows of a region that have these ids, which ascend, in that order and on this thread. Expired
// atoms are among them, and those without a key; all other sealed ones come opened. All cores read and open
// them. No read budget bounds it, since a request pays only for the atoms that it gets. A write must not have
// changed the table yet.
void scan_atoms(const RegionView& view, std::span<const int64_t> ids,
                const std::function<void(StoredAtom&)>& visit);

// The same ids for all rows of the region.
std::vector<int64_t> ids_to_scan(const RegionView& view);

}  // namespace vorlane
