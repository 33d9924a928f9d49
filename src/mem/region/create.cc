#include "mem/region/create.h"

#include "base/random.h"
#include "mem/error.h"
#include "mem/region/attach.h"
#include "mem/region/locked_write.h"
#include "mem/region/region_view.h"
#include "mem/tables/schema.h"

namespace vorlane {
namespace {

void store_region(LockedWrite& write, Connection& connection, const RegionRow& row) {
  insert_region_row(connection, row);
  ensure_atom_table(connection, row.model, row.encrypted);
  write.commit();
}

// The id is committed first, so that a key which is left without its row never meets another region.
void store_region_with_key(KeyRegistry& keys, LockedWrite& write, Connection& connection, RegionRow& row) {
  write.commit();
  write.begin_again();

  Key32 secret;
  fill_random(secret);
  const KeyRef key = keys.reserve_region_key(row.id, secret);
  row.key_slot = key.slot;
  row.key_generation = key.generation;
  try {
    store_region(write, connection, row);
  } catch (const std::exception& failure) {
    write.erase_pending("region key", failure, {.regions = {key}});
    throw;
  }
}

int64_t ensure_region(MemoryEngine& engine, std::string_view name, const std::shared_ptr<Embedder>& embedder,
                      bool encrypted) {
  DatabaseCore& database = engine.database();
  check_cancelled(database);
  if (encrypted) database.keys().check_enabled();
  const EmbeddingModel model = model_of(*embedder);

  RegionBinder binder(engine, name);
  Connection connection(database.shared_from_this());
  const auto attach_stored = [&]() -> std::optional<int64_t> {
    const std::optional<RegionRow> row = binder.find_row(connection);
    if (!row) return std::nullopt;
    check_reembed_mark(*row, AcceptedMark::None);
    binder.bind(*row, embedder, model, encrypted);
    return row->id;
  };

  // A region that exists needs no writer.
  {
    const SharedKeyLifecycle lifecycle = database.keys().share_lifecycle();
    if (const auto id = attach_stored()) return *id;
  }
  LockedWrite write(database, connection, LockedWrite::GraphAndKeys);
  if (const auto created_meanwhile = attach_stored()) return *created_meanwhile;

  RegionRow row{.name = binder.name(),
                .id = allocate_ids(connection, kNextRegionId, 1),
                .model = model,
                .encrypted = encrypted};
  if (encrypted)
    store_region_with_key(database.keys(), write, connection, row);
  else
    store_region(write, connection, row);
  engine.regions().add(make_region(database, row, embedder));
  return row.id;
}

}  // namespace

int64_t create_region(MemoryEngine& engine, std::string_view name, std::shared_ptr<Embedder> embedder) {
  return with_mem_errors([&] { return ensure_region(engine, name, embedder, false); });
}

int64_t create_encrypted_region(MemoryEngine& engine, std::string_view name,
                                std::shared_ptr<Embedder> embedder) {
  return with_mem_errors([&] { return ensure_region(engine, name, embedder, true); });
}

}  // namespace vorlane
