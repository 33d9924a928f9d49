#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "sql/value/value.h"

namespace vorlane {

class RegionView;

// An atom is live while it has a row in the region that has not expired and, in an encrypted region, its key.

std::vector<int64_t> sorted_unique_ids(std::span<const int64_t> ids);

// Those of the ids that name live atoms at that time, in ascending order and each once.
std::vector<int64_t> live_atoms_among(const RegionView& view, std::span<const int64_t> ids, int64_t now);

// Throws `AtomNotLive` for the first id that names no live atom.
void check_atoms_live(const RegionView& view, std::span<const int64_t> ids);

// The two steps of live_atoms_among(). Each row begins with its atom's id.
std::vector<Row> unexpired_atom_rows(const RegionView& view, std::span<const int64_t> ids, int64_t now);
std::vector<int64_t> live_ids_from_rows(const RegionView& view, std::span<const Row> rows);

}  // namespace vorlane
