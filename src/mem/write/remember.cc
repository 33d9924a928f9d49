#include "mem/write/remember.h"

#include "mem/engine.h"
#include "mem/error.h"
#include "mem/region/region_read.h"
#include "mem/region/region_write.h"
#include "mem/write/insert_atoms.h"

namespace vorlane {

int64_t remember(MemoryEngine& engine, std::string_view region_name, const NewAtom& atom,
                 const Provenance& provenance) {
  return with_mem_errors([&] {
    DatabaseCore& database = engine.database();
    const RegionHandle region = resolve_region(engine, region_name);
    const RegionInUseGuard pin = pin_region(database, *region);
    const PreparedAtom prepared = prepare_atom(database, *region, atom);
    return write_region(database, *region,
                        [&](RegionWrite& write) { return insert_atom(write, prepared, provenance); });
  });
}

std::vector<int64_t> remember_batch(MemoryEngine& engine, std::string_view region_name,
                                    std::span<const NewAtom> atoms) {
  return with_mem_errors([&]() -> std::vector<int64_t> {
    DatabaseCore& database = engine.database();
    check_cancelled(database);
    if (atoms.empty()) return {};
    const RegionHandle region = resolve_region(engine, region_name);
    const RegionInUseGuard pin = pin_region(database, *region);

    std::vector<const NewAtom*> pointers;
    for (const NewAtom& atom : atoms) pointers.push_back(&atom);
    const std::vector<PreparedAtom> prepared = prepare_atoms(database, *region, pointers);
    return write_region(database, *region, [&](RegionWrite& write) { return insert_atoms(write, prepared); });
  });
}

}  // namespace vorlane
