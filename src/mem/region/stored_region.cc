#include "mem/region/stored_region.h"

#include "base/ascii.h"
#include "mem/error.h"
#include "mem/read_limits.h"
#include "mem/region/region_view.h"

namespace vorlane {
namespace {

// Calls `use` with the row of that name, if there is one, while no key can be erased.
template <class Use>
auto with_region_row(DatabaseCore& database, std::string_view name, Use use) {
  check_cancelled(database);
  const SharedKeyLifecycle lifecycle = database.keys().share_lifecycle();
  Connection connection(database.shared_from_this());
  auto result = use(region_row_by_name(connection, ascii_lower(name)));
  check_cancelled(database);
  return result;
}

}  // namespace

RegionIdentity identity_of(const RegionRow& row) {
  charge_read_budget(ReadLimit::Output, row.name.size());
  charge_read_budget(ReadLimit::Output, row.model.id.size());
  return {row.name, row.model, row.encrypted};
}

std::optional<RegionIdentity> region_identity(DatabaseCore& database, std::string_view name) {
  return with_mem_errors([&] {
    return with_region_row(database, name,
                           [&](std::optional<RegionRow> row) -> std::optional<RegionIdentity> {
                             if (!row) return std::nullopt;
                             check_not_forgotten(database, *row);
                             return identity_of(*row);
                           });
  });
}

RegionHandle stored_region(DatabaseCore& database, std::string_view name) {
  return with_region_row(database, name, [&](std::optional<RegionRow> row) {
    if (!row) throw MemError(MemError::RegionNotFound, ascii_lower(name));
    check_reembed_mark(*row, AcceptedMark::None);
    return make_region(database, *row, nullptr);
  });
}

}  // namespace vorlane
