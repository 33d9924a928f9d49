#include "mem/region/reclassify.h"

#include "base/ascii.h"
#include "mem/engine.h"
#include "mem/error.h"
#include "mem/region/locked_write.h"
#include "mem/region/region_view.h"
#include "mem/region/when_unused.h"

namespace vorlane {
namespace {

RegionRow row_to_relabel(DatabaseCore& database, Connection& connection, const std::string& name) {
  RegionRow row = existing_region_row(connection, name);
  database.keys().check_region_not_in_use(row.id);
  if (const auto mark = read_reembed_mark(row))
    throw invalid(
        "region '{}' is part-way through a re-embed to '{}'; finish or resume that with reembed_region "
        "before relabelling it",
        name, mark->target.id);
  return row;
}

}  // namespace

// It has the life cycle of keys alone, so that nobody attaches the region by its old label meanwhile.
void reclassify_region(MemoryEngine& engine, std::string_view name, std::string_view model_id) {
  with_mem_errors([&] {
    DatabaseCore& database = engine.database();
    check_cancelled(database);
    const std::string label = validate_model_id(model_id), folded_name = ascii_lower(name);

    Connection connection(database.shared_from_this());
    when_unused(database, existing_region_row(connection, folded_name).id, [&] {
      LockedWrite write(database, connection, LockedWrite::GraphAndKeys);
      const RegionRow row = row_to_relabel(database, connection, folded_name);
      if (row.model.id == label) return;
      connection.execute("UPDATE memory_regions SET model_id = $1 WHERE id = $2",
                         Row{Value::text(label), Value::integer(row.id)});
      write.commit();
      write.lifecycle().defer(database.keys().notify_region_changed(row.id));
    });
  });
}

}  // namespace vorlane
