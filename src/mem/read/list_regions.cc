#include "mem/read/list_regions.h"

#include "mem/error.h"
#include "mem/read/count.h"
#include "mem/read_limits.h"
#include "mem/region/region_read.h"
#include "sql/schema/table_schema.h"

namespace vorlane {
namespace {

constexpr std::string_view kRegionColumns[] = {"id",       "name",      "embedding_dim", "embedding_metric",
                                               "model_id", "encrypted", "rsk_slot",      "rsk_gen",
                                               "metadata"};

// What `describe(const Row&)` makes of the row of each region.
template <class Describe>
auto list_regions(DatabaseCore& database, Describe describe) {
  const std::vector<Row> stored =
      Connection(database.shared_from_this()).query_rows(fmt::format("{} ORDER BY name", kSelectRegionRows));
  std::vector<decltype(describe(Row()))> entries;
  for (const Row& row : stored) {
    check_cancelled(database);
    entries.push_back(describe(row));
  }
  check_cancelled(database);
  return entries;
}

uint64_t count_atoms_of(DatabaseCore& database, const RegionRow& row) {
  check_reembed_mark(row, AcceptedMark::None);
  const RegionHandle region = make_region(database, row, nullptr);
  CoveredRead read(database, *region);
  read.revalidate(AcceptedMark::None);
  return count_live_atoms(read);
}

RegionInventory take_stock(DatabaseCore& database, const Row& row) {
  RegionInventory entry{identity_of(decode_region_row_without_key(row))};
  try {
    entry.live_atoms = with_mem_errors([&] { return count_atoms_of(database, decode_region_row(row)); });
  } catch (const MemError& error) {  // a cancellation too, which the listing then finds for itself
    entry.unavailable = error.what();
    charge_read_budget(ReadLimit::Output, entry.unavailable->size());
  }
  return entry;
}

}  // namespace

void check_region_table(DatabaseCore& database) {
  with_mem_errors([&] {
    check_cancelled(database);
    const Connection connection(database.shared_from_this());
    const auto table = connection.table_schema("memory_regions");
    if (!table) throw invalid("memory schema is not present");
    for (const std::string_view column : kRegionColumns)
      if (!table->find_column(column))
        throw invalid("incompatible memory schema: memory_regions lacks '{}'", column);
  });
}

std::vector<RegionIdentity> operational_regions(DatabaseCore& database) {
  return with_mem_errors([&] {
    check_cancelled(database);
    const SharedKeyLifecycle lifecycle = database.keys().share_lifecycle();
    return list_regions(database, [&](const Row& stored) {
      const RegionRow row = decode_region_row(stored);
      check_not_forgotten(database, row);
      return identity_of(row);
    });
  });
}

std::vector<RegionIdentity> stored_regions(DatabaseCore& database) {
  return with_mem_errors([&] {
    check_cancelled(database);
    return list_regions(database, [](const Row& row) { return identity_of(decode_region_row(row)); });
  });
}

std::vector<RegionInventory> region_inventory(DatabaseCore& database) {
  return with_mem_errors([&] {
    check_cancelled(database);
    const SharedKeyLifecycle lifecycle = database.keys().share_lifecycle();
    return list_regions(database, [&](const Row& row) { return take_stock(database, row); });
  });
}

}  // namespace vorlane
