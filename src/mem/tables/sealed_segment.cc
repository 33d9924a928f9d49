#include "mem/tables/sealed_segment.h"

#include <algorithm>
#include <charconv>
#include <set>

#include "base/byte_order.h"
#include "mem/error.h"
#include "mem/tables/schema.h"
#include "mem/tables/statements.h"
#include "mem/tables/stored_row.h"
#include "txn/tree/cursor.h"
#include "vector/chunked_tree.h"

namespace vorlane {
namespace {

constexpr std::string_view kTreePrefix = "__annseg_r";

std::string binding_key(std::string_view field, int64_t region_id) {
  return fmt::format("annseg_{}:{}", field, region_id);
}

// The number with which a text begins; 0 when there is none.
int64_t leading_number(std::string_view text) {
  int64_t number = 0;
  std::from_chars(text.data(), text.data() + text.size(), number);
  return number;
}

bool is_sealed_atom(Connection& connection, int64_t id) {
  return std::ranges::any_of(encrypted_atom_tables(connection), [&](const std::string& table) {
    const std::string sql = fmt::format("SELECT id FROM {} WHERE id = $1", table);
    return !query_ids(connection, sql, Row{Value::integer(id)}).empty();
  });
}

bool is_live_segment_key(Connection& connection, KeyRegistry& keys, const KeyRef& key) {
  return keys.has_atom_store() && !keys.live_atom_keys({&key, 1}).empty() &&
         !is_sealed_atom(connection, key.owner_id);
}

}  // namespace

std::string segment_tree_name(RegionAtoms atoms) {
  return fmt::format("{}{}__{}", kTreePrefix, atoms.region_id, atoms.table);
}

std::optional<int64_t> region_of_segment_tree(std::string_view name) {
  const size_t separator = name.find("__", kTreePrefix.size());
  if (separator == std::string_view::npos) return std::nullopt;
  const RegionAtoms atoms{name.substr(separator + 2), leading_number(name.substr(kTreePrefix.size()))};
  if (!is_encrypted_atom_table(atoms.table) || name != segment_tree_name(atoms)) return std::nullopt;
  return atoms.region_id;
}

std::optional<uint32_t> count_segment_chunks(Txn& txn, std::string_view tree_name) {
  const std::optional<TreeInfo> tree = txn.find_tree(tree_name);
  std::string head;
  if (!tree || !txn.get(*tree, chunk_key(0), head) || head.size() != sizeof(uint32_t)) return std::nullopt;
  const auto count = load_le<uint32_t>(head.data());
  if (count == 0 || count > kMaxSegmentChunks) return std::nullopt;
  return count;
}

bool has_all_segment_chunks(Txn& txn, std::string_view tree_name) {
  try {
    const std::optional<uint32_t> count = count_segment_chunks(txn, tree_name);
    if (!count) return false;
    Cursor cursor(txn, txn.open_tree(tree_name).root);
    for (uint32_t number = 1; number <= *count; ++number)
      if (const std::string key = chunk_key(number); !cursor.seek(key) || cursor.key() != key) return false;
    return true;
  } catch (const StorageError& error) {
    if (error.kind() == StorageError::Interrupted) throw;
    return false;  // what cannot be read is missing as well
  }
}

std::optional<KeyRef> read_segment_binding(Connection& connection, int64_t region_id) {
  const auto field = [&](std::string_view name) {
    return read_meta_value(connection, binding_key(name, region_id));
  };
  const std::optional<int64_t> slot = field("slot");
  if (!slot) return std::nullopt;
  const std::optional<int64_t> generation = field("gen"), id = field("id");
  if (!generation || !id) return std::nullopt;
  if (!std::in_range<uint32_t>(*slot)) throw invalid("sealed ANN slot is out of range");
  if (*generation < 0) throw invalid("sealed ANN key generation is out of range");
  if (*id < 0) throw invalid("sealed ANN id is out of range");
  return KeyRef{*id, static_cast<uint32_t>(*slot), static_cast<uint64_t>(*generation)};
}

std::vector<int64_t> regions_with_segment_binding(Connection& connection) {
  std::set<int64_t> regions;
  for (const Row& row : connection.query_rows("SELECT key FROM memory_meta")) {
    const std::string_view key = expect_text_value(row[0]).view();
    const int64_t region_id = leading_number(key.substr(key.find(':') + 1));
    for (const std::string_view field : {"slot", "gen", "id"})
      if (key == binding_key(field, region_id)) regions.insert(region_id);
  }
  return {regions.begin(), regions.end()};
}

void write_segment_binding(Connection& connection, int64_t region_id, const KeyRef& key) {
  clear_segment_binding(connection, region_id);
  const std::pair<std::string_view, int64_t> fields[] = {
      {"slot", key.slot}, {"gen", static_cast<int64_t>(key.generation)}, {"id", key.owner_id}};
  for (const auto& [field, value] : fields)
    connection.execute("INSERT INTO memory_meta (key, value) VALUES ($1, $2)",
                       Row{Value::text(binding_key(field, region_id)), Value::integer(value)});
}

void clear_segment_binding(Connection& connection, int64_t region_id) {
  for (const std::string_view field : {"slot", "gen", "id"})
    connection.execute("DELETE FROM memory_meta WHERE key = $1",
                       Row{Value::text(binding_key(field, region_id))});
}

std::optional<KeyRef> remove_sealed_segment(Connection& connection, KeyRegistry& keys, RegionAtoms atoms) {
  const std::optional<KeyRef> key = read_segment_binding(connection, atoms.region_id);
  if (!key) return std::nullopt;
  drop_chunked_tree(*connection.txn().writer(), segment_tree_name(atoms));
  clear_segment_binding(connection, atoms.region_id);
  return is_live_segment_key(connection, keys, *key) ? key : std::nullopt;
}

}  // namespace vorlane
