#include "mem/read/count.h"

#include <algorithm>

#include "base/clock.h"
#include "mem/atoms/atom_pages.h"
#include "mem/engine.h"
#include "mem/error.h"
#include "mem/opened/opened_region.h"
#include "mem/region/region_read.h"
#include "mem/region/stored_region.h"

namespace vorlane {
namespace {

uint64_t count_in(DatabaseCore& database, const Region& region, std::optional<std::string_view> kind) {
  return read_region(database, region, [&](const RegionRead& read) -> uint64_t {
    const auto opened = OpenedRegion::find(read);
    if (opened == nullptr) return count_live_atoms(read, kind);
    const auto atoms = opened->live_atoms(wall_clock_micros());
    return kind ? std::ranges::count(atoms, *kind, &OpenedAtoms::Ref::kind) : atoms.size();
  });
}

}  // namespace

uint64_t count(MemoryEngine& engine, std::string_view region, std::optional<std::string_view> kind) {
  return with_mem_errors([&] { return count_in(engine.database(), *resolve_region(engine, region), kind); });
}

uint64_t count_without_model(DatabaseCore& database, std::string_view region) {
  return with_mem_errors([&] { return count_in(database, *stored_region(database, region), {}); });
}

uint64_t count_live_atoms(const RegionView& view, std::optional<std::string_view> kind) {
  uint64_t count = 0;
  for_each_atom(view, {.unexpired_at = wall_clock_micros(), .kind = kind}, AtomDetail::Facts,
                [&](const StoredAtom&) { ++count; });
  return count;
}

}  // namespace vorlane
