#include "mem/reembed/reembed.h"

#include <optional>
#include <utility>

#include "ann/parameters.h"
#include "base/ascii.h"
#include "mem/error.h"
#include "mem/recall/persist_index.h"
#include "mem/reembed/vectors_phase.h"
#include "mem/region/attach.h"
#include "mem/region/when_unused.h"
#include "mem/similarity/reweave.h"
#include "mem/tables/stored_row.h"
#include "vector/reports.h"

namespace vorlane {
namespace {

// The row once nobody uses the region.
RegionRow idle_region_row(DatabaseCore& database, const std::string& name) {
  Connection connection(database.shared_from_this());
  return when_unused(database, existing_region_row(connection, name).id, [&] {
    RegionRow row = existing_region_row(connection, name);
    database.keys().check_region_not_in_use(row.id);
    return row;
  });
}

void check_mark_allows(const RegionRow& row, const EmbeddingModel& target) {
  check_repair_mark(row);
  const std::optional<ReembedMark> mark = read_reembed_mark(row);
  if (!mark || mark->phase != ReembedMark::Vectors) return;
  if (mark->target != target)
    throw invalid(
        "region '{}' is part-way through a re-embed to model '{}' ({} dim, {}); finish that one before "
        "starting another",
        row.name, mark->target.id, mark->target.dim, metric_name(mark->target.metric));
  if (row.model == target)
    throw invalid(
        "memory region {} has a vectors-phase re-embed mark but already records its target provenance",
        row.id);
}

// The index is one of the whole table, so the atoms of other regions count, too.
bool needs_graph(DatabaseCore& database, const Region& region) {
  const std::vector<Row> count = Connection(database.shared_from_this())
                                     .query_rows(fmt::format("SELECT COUNT(*) FROM {}", region.atom_table));
  const FennoxParams params{.metric = to_ann_metric(region.model.metric)};
  return params.is_graph_index(static_cast<size_t>(expect_integer_value(count.at(0).at(0))));
}

// Recall does without a stored index. So it is worth neither a failure, unless that is a cancellation, nor
// the minutes that a graph may take, for which the next memories may have to wait.
bool try_persist_index(DatabaseCore& database, const Region& region) {
  if (region.encrypted() || needs_graph(database, region)) return false;
  try {
    persist_plaintext_index(database, region);
    return true;
  } catch (const SqlError&) {
    check_cancelled(database);
    return false;
  }
}

// The frame refuses every mark but that of this very repair.
void end_repair(RegionWrite& write) {
  clear_reembed_mark(write.connection(), region_row_by_id(write.connection(), write.region().id).value());
}

}  // namespace

ReembedReport reembed_region(MemoryEngine& engine, std::string_view name,
                             std::shared_ptr<Embedder> embedder) {
  return with_mem_errors([&] {
    DatabaseCore& database = engine.database();
    check_cancelled(database);
    const EmbeddingModel target = model_of(*embedder);
    const RegionRow row = idle_region_row(database, ascii_lower(name));
    check_mark_allows(row, target);

    ReembedReport report{.model_id = target.id};
    if (row.model != target)
      report.atoms_migrated = VectorsPhase(database, row, *embedder, target).run();
    else if (!read_reembed_mark(row))
      return report;

    const RegionInUseGuard in_use = database.keys().mark_region_in_use(row.id);
    attach_existing_region(engine, name, embedder, AcceptedMark::Repair);
    const RegionHandle region = resolve_region(engine, name);
    report.ann_rebuilt = try_persist_index(database, *region);
    const ReweaveCounts edges = reweave_similarity(database, *region);
    report.similarity_edges_rewoven = edges.rewoven;
    report.similarity_edges_cleared = edges.cleared;
    write_region(database, *region, end_repair, AcceptedMark::Repair);
    return report;
  });
}

}  // namespace vorlane
