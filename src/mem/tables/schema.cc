#include "mem/tables/schema.h"

#include <algorithm>
#include <charconv>
#include <functional>

#include "mem/error.h"
#include "mem/tables/statements.h"
#include "sql/schema/table_schema.h"

namespace vorlane {
namespace {

constexpr std::string_view kAtomTablePrefix = "memory_atoms_d";
constexpr std::string_view kEncryptedSuffix = "_enc";

struct FixedTable {
  std::string_view name;
  std::string_view columns;
};

constexpr FixedTable kFixedTables[] = {
    {"memory_meta", "key TEXT PRIMARY KEY, value INTEGER NOT NULL"},
    {"memory_regions",
     "id INTEGER PRIMARY KEY, name TEXT UNIQUE NOT NULL, embedding_dim INTEGER NOT NULL, "
     "embedding_metric TEXT NOT NULL, model_id TEXT NOT NULL, encrypted INTEGER NOT NULL DEFAULT 0, "
     "rsk_slot INTEGER, rsk_gen INTEGER, created_at TIMESTAMP NOT NULL, metadata JSONB"},
    {"memory_edges",
     "src_id INTEGER NOT NULL, dst_id INTEGER NOT NULL, kind TEXT NOT NULL, weight REAL DEFAULT 1.0, "
     "evidence_ref JSONB, PRIMARY KEY (src_id, dst_id, kind)"},
    {"memory_similarity_policies",
     "region_id INTEGER NOT NULL, src_id INTEGER PRIMARY KEY, neighbors INTEGER NOT NULL, "
     "max_distance REAL NOT NULL, kinds JSONB NOT NULL"},
    {"memory_similarity_edges",
     "src_id INTEGER NOT NULL, dst_id INTEGER NOT NULL, PRIMARY KEY (src_id, dst_id)"},
    {"memory_idempotency",
     "region_id INTEGER NOT NULL, kind TEXT NOT NULL, key_mac TEXT NOT NULL, request_mac TEXT NOT NULL, "
     "atom_id INTEGER NOT NULL, PRIMARY KEY (region_id, kind, key_mac)"},
};

// An index is named after its table.
struct Index {
  std::string_view table;
  std::string_view suffix;
  std::string_view definition;
  bool unique = false;

  std::string name() const { return fmt::format("{}_{}", table, suffix); }
};

constexpr Index kFixedIndexes[] = {
    {"memory_edges", "dst", "(dst_id, kind)"},
    {"memory_similarity_policies", "region", "(region_id, src_id)"},
    {"memory_similarity_edges", "dst", "(dst_id)"},
    {"memory_idempotency", "atom", "(atom_id)", true},
};

// Gives the atoms of a region in the order of their ids.
Index cursor_index(std::string_view atom_table) { return {atom_table, "ri", "(region_id, id)"}; }

bool exists(const Connection& connection, const Index& index) {
  const TablePtr table = connection.table_schema(index.table);
  return table != nullptr && table->find_index(index.name()) != nullptr;
}

void create_index(Connection& connection, const Index& index) {
  connection.execute(fmt::format("CREATE {}INDEX IF NOT EXISTS {} ON {} {}", index.unique ? "UNIQUE " : "",
                                 index.name(), index.table, index.definition));
}

bool is_plaintext_atom_table(std::string_view name) {
  if (!name.starts_with(kAtomTablePrefix)) return false;
  uint16_t dim = 0;
  std::from_chars(name.data() + kAtomTablePrefix.size(), name.data() + name.size(), dim);
  const std::optional<EmbeddingMetric> metric = find_embedding_metric(name.substr(name.rfind('_') + 1));
  return metric && name == atom_table_name({.dim = dim, .metric = *metric}, false);
}

std::vector<std::string> all_atom_tables(const Connection& connection) {
  std::vector<std::string> tables = connection.tables();
  std::erase_if(tables, [](const std::string& name) {
    return !is_plaintext_atom_table(name) && !is_encrypted_atom_table(name);
  });
  return tables;
}

void check_cursor_index(const TableSchema& table) {
  const std::string name = cursor_index(table.name).name();
  const IndexDef* index = table.find_index(name);
  const std::optional<ColumnPosition> region_id = table.find_column("region_id"),
                                      id = table.find_column("id");
  if (index == nullptr || !region_id || !id || !index->is_plain_over({{*region_id, *id}}) ||
      index->key_collations() != std::vector(2, Collation::Binary))
    throw invalid("atom cursor index '{}' must cover (region_id, id) without a predicate", name);
}

void create_atom_table(Connection& connection, const std::string& table, std::string_view content_columns) {
  connection.execute(fmt::format(
      "CREATE TABLE {} (id INTEGER PRIMARY KEY, region_id INTEGER NOT NULL, kind TEXT NOT NULL, {}, "
      "score REAL DEFAULT 0, confidence REAL DEFAULT 1, access_count INTEGER DEFAULT 0, "
      "immutable INTEGER DEFAULT 0, created_at TIMESTAMP NOT NULL, accessed_at TIMESTAMP NOT NULL, "
      "expires_at TIMESTAMP)",
      table, content_columns));
}

void ensure_plaintext_table(Connection& connection, const std::string& table, const EmbeddingModel& model) {
  if (connection.table_schema(table)) return;
  create_atom_table(
      connection, table,
      fmt::format("embedding VECTOR({}) NOT NULL, payload JSONB NOT NULL, text_content TEXT", model.dim));
  create_index(connection,
               {table, "ann",
                fmt::format("USING ann (embedding) WITH (metric = '{}', filters = 'region_id,kind')",
                            metric_name(model.metric))});
  create_index(connection, {table, "rk", "(region_id, kind)"});
  create_index(connection, {table, "jsonb", "USING gin (payload) WITH (ops = 'jsonb_path_ops')"});
  create_index(connection, cursor_index(table));
}

void ensure_encrypted_table(Connection& connection, const std::string& table) {
  if (const TablePtr schema = connection.table_schema(table); schema == nullptr) {
    create_atom_table(connection, table,
                      "sealed BLOB NOT NULL, key_slot INTEGER NOT NULL, key_gen INTEGER NOT NULL");
    create_index(connection, {table, "rk", "(region_id, kind)"});
  } else if (!schema->find_column("key_slot") || !schema->find_column("key_gen")) {
    throw invalid(
        "encrypted atoms table '{}' is missing key_slot/key_gen columns (pre-per-atom-erasure schema); "
        "recreate the database",
        table);
  }
  create_index(connection, cursor_index(table));
  check_cursor_index(*connection.table_schema(table));
}

}  // namespace

bool has_memory_schema(Connection& connection) {
  connection.refresh_catalog();
  const auto has_table = [&](const FixedTable& table) {
    return connection.table_schema(table.name) != nullptr;
  };
  const auto has_index = [&](const Index& index) { return exists(connection, index); };
  return std::ranges::all_of(kFixedTables, has_table) && std::ranges::all_of(kFixedIndexes, has_index) &&
         std::ranges::all_of(all_atom_tables(connection), has_index, cursor_index) &&
         read_meta_value(connection, kNextRegionId) && read_meta_value(connection, kNextAtomId);
}

void create_memory_schema(Connection& connection) {
  for (const FixedTable& table : kFixedTables)
    connection.execute(fmt::format("CREATE TABLE IF NOT EXISTS {} ({})", table.name, table.columns));
  for (const Index& index : kFixedIndexes) create_index(connection, index);
  for (const std::string& table : all_atom_tables(connection)) create_index(connection, cursor_index(table));
  for (const std::string_view counter : {kNextRegionId, kNextAtomId})
    connection.execute("INSERT INTO memory_meta (key, value) VALUES ($1, 1) ON CONFLICT (key) DO NOTHING",
                       Row{Value::text(counter)});
}

void check_memory_schema(const Connection& connection) {
  const TablePtr regions = connection.table_schema("memory_regions");
  if (regions == nullptr || !regions->find_column("encrypted"))
    throw invalid(
        "incompatible memory schema (pre-region-erasure): recreate the database or export and reimport its "
        "memories");
  for (const std::string& table : encrypted_atom_tables(connection))
    check_cursor_index(*connection.table_schema(table));
}

std::string atom_table_name(const EmbeddingModel& model, bool encrypted) {
  return fmt::format("{}{}_{}{}", kAtomTablePrefix, model.dim, metric_name(model.metric),
                     encrypted ? kEncryptedSuffix : "");
}

bool is_encrypted_atom_table(std::string_view name) {
  return name.ends_with(kEncryptedSuffix) &&
         is_plaintext_atom_table(name.substr(0, name.size() - kEncryptedSuffix.size()));
}

std::vector<std::string> encrypted_atom_tables(const Connection& connection) {
  std::vector<std::string> tables = connection.tables();
  std::erase_if(tables, std::not_fn(is_encrypted_atom_table));
  return tables;
}

void ensure_atom_table(Connection& connection, const EmbeddingModel& model, bool encrypted) {
  const std::string table = atom_table_name(model, encrypted);
  if (encrypted) return ensure_encrypted_table(connection, table);
  ensure_plaintext_table(connection, table, model);
}

std::optional<int64_t> read_meta_value(Connection& connection, std::string_view key) {
  const std::vector<int64_t> found =
      query_ids(connection, "SELECT value FROM memory_meta WHERE key = $1", Row{Value::text(key)});
  return found.empty() ? std::nullopt : std::optional(found.front());
}

int64_t allocate_ids(Connection& connection, std::string_view counter, int64_t count) {
  const std::optional<int64_t> first = read_meta_value(connection, counter);
  if (!first) throw invalid("memory_meta missing key '{}'", counter);
  if (*first < 0) throw invalid("memory_meta key '{}' contains negative next id {}", counter, *first);
  if (count > INT64_MAX - *first) throw invalid("memory_meta key '{}' id sequence overflowed", counter);
  connection.execute("UPDATE memory_meta SET value = $1 WHERE key = $2",
                     Row{Value::integer(*first + count), Value::text(counter)});
  return *first;
}

}  // namespace vorlane
