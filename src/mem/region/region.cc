#include "mem/region/region.h"

#include <utility>

#include "core/database.h"
#include "mem/error.h"

namespace vorlane {
namespace {

std::optional<WrappedKey> find_live_key(KeyRegistry& keys, const RegionRow& row) {
  keys.check_enabled();
  const std::optional<KeyRef> key = row.key();
  if (!key || !keys.has_region_store()) return std::nullopt;
  return keys.find_region_key(*key);
}

RegionKeys load_keys(KeyRegistry& keys, const RegionRow& row) {
  const std::optional<WrappedKey> wrapped = find_live_key(keys, row);
  if (!wrapped) throw MemError(MemError::RegionForgotten, row.name);
  const Key32 key = keys.unwrap_region_key(*wrapped);
  return {derive_atom_wrap_key(key), derive_identity_mac_key(key)};
}

}  // namespace

bool has_live_key(DatabaseCore& database, const RegionRow& row) {
  return find_live_key(database.keys(), row).has_value();
}

bool is_forgotten(DatabaseCore& database, const RegionRow& row) {
  if (!row.encrypted) return false;
  KeyRegistry& keys = database.keys();
  keys.check_enabled();
  const std::optional<KeyRef> key = row.key();
  return !key || !keys.has_region_store() || !keys.may_have_region_key(*key);
}

void check_not_forgotten(DatabaseCore& database, const RegionRow& row) {
  if (is_forgotten(database, row)) throw MemError(MemError::RegionForgotten, row.name);
}

RegionHandle make_region(DatabaseCore& database, const RegionRow& row, std::shared_ptr<Embedder> embedder) {
  return RegionHandle(new Region{
      .name = row.name,
      .atom_table = row.atom_table(),
      .id = row.id,
      .model = row.model,
      .embedder = std::move(embedder),
      .keys = row.encrypted ? std::optional(load_keys(database.keys(), row)) : std::nullopt,
      .ann_slot = AnnSlot(kept_memory(database)),
  });
}

}  // namespace vorlane
