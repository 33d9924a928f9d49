#include "mem/region/attach.h"

#include <utility>

#include "base/ascii.h"
#include "mem/error.h"
#include "mem/region/region_view.h"

namespace vorlane {
namespace {

bool describes(const Region& region, const RegionRow& row) {
  return region.id == row.id && region.model == row.model && region.encrypted() == row.encrypted;
}

void check_same_model(const RegionRow& row, const EmbeddingModel& wanted) {
  const EmbeddingModel& stored = row.model;
  if (stored.dim != wanted.dim) throw MemError(MemError::DimMismatch, row.name, stored.dim, wanted.dim);
  if (stored.metric != wanted.metric)
    throw MemError(MemError::MetricMismatch, row.name, metric_name(stored.metric),
                   metric_name(wanted.metric));
  if (stored.id != wanted.id) throw MemError(MemError::ModelMismatch, row.name, stored.id, wanted.id);
}

}  // namespace

RegionBinder::RegionBinder(MemoryEngine& engine, std::string_view name)
    : engine_(engine), name_(ascii_lower(name)) {}

std::optional<RegionRow> RegionBinder::find_row(Connection& connection) {
  check_cancelled(engine_.database());
  std::optional<RegionRow> row = region_row_by_name(connection, name_);
  const RegionHandle attached = engine_.regions().find(name_);
  if (attached && !(row && describes(*attached, *row))) detach(*attached);
  return row;
}

void RegionBinder::bind(const RegionRow& row, std::shared_ptr<Embedder> embedder, const EmbeddingModel& model,
                        bool encrypted) {
  DatabaseCore& database = engine_.database();
  const RegionHandle attached = engine_.regions().find(name_);
  check_same_model(row, model);
  if (encrypted != row.encrypted)
    throw attached ? invalid("region '{}' already attached with encrypted={}", name_, row.encrypted)
                   : invalid("region '{}' exists with encrypted={}, requested encrypted={}", name_,
                             row.encrypted, encrypted);
  check_cancelled(database);
  if (!attached) return engine_.regions().add(make_region(database, row, std::move(embedder)));
  if (encrypted && !has_live_key(database, row)) {
    detach(*attached);
    throw MemError(MemError::RegionForgotten, name_);
  }
}

void RegionBinder::detach(const Region& region) { removed_.push_back(engine_.regions().remove(region)); }

int64_t attach_existing_region(MemoryEngine& engine, std::string_view name,
                               std::shared_ptr<Embedder> embedder, AcceptedMark accepted) {
  return with_mem_errors([&] {
    DatabaseCore& database = engine.database();
    check_cancelled(database);
    const EmbeddingModel model = model_of(*embedder);

    RegionBinder binder(engine, name);
    const SharedKeyLifecycle lifecycle = database.keys().share_lifecycle();
    Connection connection(database.shared_from_this());
    const std::optional<RegionRow> row = binder.find_row(connection);
    if (!row) throw MemError(MemError::RegionNotFound, binder.name());
    check_reembed_mark(*row, accepted);
    if (row->encrypted) database.keys().check_enabled();
    binder.bind(*row, embedder, model, row->encrypted);
    return row->id;
  });
}

}  // namespace vorlane
