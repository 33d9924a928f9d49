#include "mem/repair/sealed_damage.h"

#include <algorithm>
#include <mutex>
#include <set>
#include <unordered_map>
#include <utility>

#include "mem/error.h"
#include "mem/tables/reembed_mark.h"
#include "mem/tables/schema.h"
#include "mem/tables/sealed_segment.h"
#include "mem/tables/statements.h"
#include "mem/tables/stored_row.h"
#include "sql/encoding/decode_plan.h"
#include "sql/value/statement_context.h"
#include "txn/read_txn.h"
#include "vector/chunked_tree.h"
#include "vector/tree_pieces.h"

namespace vorlane {
namespace {

// What a decoder gives, or nothing when it refuses the stored values.
template <class Decode>
std::optional<KeyRef> key_unless_damaged(Decode decode) {
  try {
    return decode();
  } catch (const MemError&) {
    return std::nullopt;
  }
}

struct SealedRow {
  int64_t id;
  int64_t region_id;
  std::optional<KeyRef> key;  // nothing: its columns name none
};

// In any order. Every page of the table is decrypted for this, which is most of an opening: all cores do it.
std::vector<SealedRow> read_sealed_rows(Connection& connection, const std::string& table) {
  const TablePtr schema = connection.table_schema(table);
  const ColumnPosition id = schema->resolve_column("id"), region_id = schema->resolve_column("region_id"),
                       slot = schema->resolve_column("key_slot"),
                       generation = schema->resolve_column("key_gen");
  const DecodePlan plan(*schema, {id, region_id, slot, generation});
  const StatementContext context;

  Txn& txn = connection.txn();
  std::vector<SealedRow> rows;
  std::mutex mutex;
  TreePieces(txn, txn.open_tree(schema->name)).read([&](size_t, TreePieces::Entries& entries) {
    std::vector<SealedRow> piece;
    for (Row row(schema->columns.size()); entries.next();) {
      plan.decode_row(entries.key(), entries.row(), row, context);
      const int64_t atom_id = expect_integer_value(row[id]);
      piece.push_back({atom_id, expect_integer_value(row[region_id]), key_unless_damaged([&] {
                         return decode_atom_key_ref(atom_id, row[slot], row[generation]);
                       })});
    }
    const std::lock_guard lock(mutex);
    rows.insert(rows.end(), piece.begin(), piece.end());
  });
  return rows;
}

AwaitedSlots all_named_slots(Connection& connection) {
  AwaitedSlots slots;
  for (const std::string& table : encrypted_atom_tables(connection))
    for (const SealedRow& row : read_sealed_rows(connection, table))
      if (row.key) slots.insert(row.key->slot);
  return slots;
}

// The live keys of the atom key store, and which of them somebody needs.
class LiveKeys {
 public:
  explicit LiveKeys(std::vector<KeyRef> in_slot_order)
      : keys_(std::move(in_slot_order)), claimed_(keys_.size()) {}

  bool is_unclaimed(const KeyRef& key) const {
    const std::optional<size_t> at = find(key);
    return at && !claimed_[*at];
  }

  // False when the key is not there.
  bool claim(const KeyRef& key) {
    const std::optional<size_t> at = find(key);
    if (at) claimed_[*at] = true;
    return at.has_value();
  }

  std::vector<KeyRef> unclaimed() const {
    std::vector<KeyRef> keys;
    for (size_t i = 0; i < keys_.size(); ++i)
      if (!claimed_[i]) keys.push_back(keys_[i]);
    return keys;
  }

 private:
  std::optional<size_t> find(const KeyRef& key) const {
    const auto found = std::ranges::lower_bound(keys_, key.slot, {}, &KeyRef::slot);
    if (found == keys_.end() || *found != key) return std::nullopt;
    return found - keys_.begin();
  }

  const std::vector<KeyRef> keys_;
  std::vector<bool> claimed_;
};

// Rows claim their keys first, then segments. What is left over is damage.
class DamageSearch {
 public:
  DamageSearch(KeyRegistry& keys, Connection& connection, const RegionKeyReport& region_keys)
      : keys_(keys), connection_(connection), region_keys_(region_keys), live_keys_(keys.scan_atom_slots()) {}

  SealedDamage run(std::span<const RegionRow> regions) && {
    for (const RegionRow& row : regions)
      if (region_keys_.with_key.contains(row.id)) note_region(row);
    for (const std::string& table : encrypted_atom_tables(connection_)) check_rows(table);
    find_lost_atoms();
    check_segments();
    damage_.stray_keys = live_keys_.unclaimed();
    return std::move(damage_);
  }

 private:
  struct KeyedRegion {
    std::vector<std::string> tables;
    std::string segment_tree;
    bool has_orphans = false;
  };

  bool is_spared(int64_t region_id) const { return region_keys_.key_elsewhere.contains(region_id); }

  KeyedRegion* find_region(int64_t id) {
    const auto found = regions_.find(id);
    return found == regions_.end() ? nullptr : &found->second;
  }

  void note_region(const RegionRow& row) {
    check_repair_mark(row);
    regions_[row.id] = {region_atom_tables(connection_, row), segment_tree_name({row.atom_table(), row.id})};
  }

  void check_rows(const std::string& table) {
    std::vector<SealedRow> keyless;
    for (const SealedRow& row : read_sealed_rows(connection_, table)) {
      const KeyedRegion* const region = find_region(row.region_id);
      const bool belongs_here = region != nullptr && std::ranges::count(region->tables, table) > 0;
      const bool has_key =
          (belongs_here || is_spared(row.region_id)) && row.key && live_keys_.claim(*row.key);
      if (!has_key && is_spared(row.region_id) && row.key) damage_.awaited_slots.insert(row.key->slot);
      if (has_key || is_spared(row.region_id))
        kept_atoms_.push_back(row.id);
      else if (belongs_here && row.key)
        keyless.push_back(row);
      else
        note_orphan(table, row);
    }
    check_keyless_rows(table, keyless);
  }

  void check_keyless_rows(const std::string& table, std::span<const SealedRow> rows) {
    std::vector<uint32_t> slots;
    for (const SealedRow& row : rows) slots.push_back(row.key->slot);
    const std::vector<SlotOutcome> outcomes = keys_.read_atom_slot_records(slots);
    for (size_t i = 0; i < rows.size(); ++i) {
      if (was_erased(outcomes[i], *rows[i].key)) {
        note_orphan(table, rows[i]);
      } else {
        kept_atoms_.push_back(rows[i].id);
        damage_.awaited_slots.insert(rows[i].key->slot);
        ++damage_.keyless_atoms;
      }
    }
  }

  void note_orphan(const std::string& table, const SealedRow& row) {
    damage_.orphans[table].push_back(row.id);
    if (KeyedRegion* const region = find_region(row.region_id)) region->has_orphans = true;
  }

  void find_lost_atoms() {
    if (damage_.orphans.empty()) return;
    std::ranges::sort(kept_atoms_);
    for (const auto& [table, ids] : damage_.orphans)
      for (const int64_t id : ids)
        if (!std::ranges::binary_search(kept_atoms_, id)) damage_.lost_atoms.push_back(id);
  }

  void check_segments() {
    std::set<std::string> good_trees;
    for (const int64_t region_id : regions_with_segment_binding(connection_)) {
      const auto key = key_unless_damaged([&] { return read_segment_binding(connection_, region_id); });
      const KeyedRegion* const region = find_region(region_id);
      if (is_spared(region_id)) {
        if (key) live_keys_.claim(*key);
      } else if (region != nullptr && key && has_good_segment(*region, *key)) {
        live_keys_.claim(*key);
        good_trees.insert(region->segment_tree);
      } else {
        damage_.stale_bindings.push_back(region_id);
      }
    }
    for (std::string& tree : connection_.txn().reader()->table_names()) {
      const std::optional<int64_t> region_id = region_of_segment_tree(tree);
      if (region_id && !is_spared(*region_id) && !good_trees.contains(tree))
        damage_.stale_trees.push_back(std::move(tree));
    }
  }

  bool has_good_segment(const KeyedRegion& region, const KeyRef& key) const {
    return !region.has_orphans && live_keys_.is_unclaimed(key) &&
           has_all_segment_chunks(connection_.txn(), region.segment_tree);
  }

  KeyRegistry& keys_;
  Connection& connection_;
  const RegionKeyReport& region_keys_;
  LiveKeys live_keys_;
  std::unordered_map<int64_t, KeyedRegion> regions_;  // those that have their key
  std::vector<int64_t> kept_atoms_;
  SealedDamage damage_;
};

}  // namespace

SealedDamage find_sealed_damage(KeyRegistry& keys, Connection& connection, std::span<const RegionRow> regions,
                                const RegionKeyReport& region_keys) {
  if (!keys.region_keys_enabled()) return {};
  if (!keys.has_atom_store()) return {.awaited_slots = all_named_slots(connection)};
  return DamageSearch(keys, connection, region_keys).run(regions);
}

void delete_damaged(Connection& connection, const SealedDamage& damage) {
  for (const std::string& tree : damage.stale_trees) drop_chunked_tree(*connection.txn().writer(), tree);
  for (const int64_t region_id : damage.stale_bindings) clear_segment_binding(connection, region_id);
  delete_atom_dependents(connection, damage.lost_atoms);
  for (const auto& [table, ids] : damage.orphans) delete_where_in(connection, {table, "id"}, ids);
}

}  // namespace vorlane
