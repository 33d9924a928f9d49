#include "sql/schema/schema_faults.h"

#include <fmt/format.h>

#include <algorithm>

#include "sql/schema/foreign_key.h"
#include "sql/tree/expr_traits.h"

namespace vorlane {
namespace {

bool is_backed(const SchemaObjects& objects, const TableSchema& child, const TableForeignKey& foreign_key) {
  const auto found = objects.tables.find(foreign_key.foreign_table);
  if (found == objects.tables.end()) return false;
  const auto resolved = try_resolve_foreign_key(*found->second, foreign_key);
  return resolved && find_child_index(child, foreign_key, resolved->collations) != nullptr;
}

bool has_unbacked_foreign_key(const SchemaObjects& objects, const TableSchema& table) {
  return std::any_of(table.foreign_keys.begin(), table.foreign_keys.end(),
                     [&](const TableForeignKey& key) { return !is_backed(objects, table, key); });
}

std::optional<std::string> find_volatile_definition(const TableSchema& table) {
  const auto found = find_stored_reader(table, Reads::ZoneRules);
  if (!found) return std::nullopt;
  return fmt::format("{} calls volatile function {}()", found->definition,
                     found->reader.as<FunctionExpr>()->call->name.view());
}

void note_faults(SchemaObjects& objects, const TableSchema& table) {
  if (!objects.recovery_reason) objects.recovery_reason = find_volatile_definition(table);
  if (!objects.pk_index_gap && lacks_primary_key_index(table)) objects.pk_index_gap = table.name;
  if (!objects.fk_index_gap && has_unbacked_foreign_key(objects, table)) objects.fk_index_gap = table.name;
  if (!objects.outdated_index && std::ranges::any_of(table.indexes, &IndexDef::is_outdated))
    objects.outdated_index = table.name;
}

const TableSchema* find_stored(const SchemaObjects& objects, std::string_view name) {
  const auto found = objects.tables.find(name);
  return found != objects.tables.end() ? found->second.get() : nullptr;
}

}  // namespace

std::optional<StoredReader> find_stored_reader(const TableSchema& table, Reads least) {
  const Expr* reader = nullptr;
  const auto reads = [&](const StoredExpr& stored) {
    reader = find_reader(stored.expr, least);
    return reader != nullptr;
  };
  for (const TableColumn& column : table.columns)
    if (column.generated && reads(*column.generated))
      return StoredReader{fmt::format(R"(generated column "{}.{}")", table.name, column.name), *reader};
  for (const IndexDef& index : table.indexes) {
    for (const IndexKey& key : index.keys)
      if (const auto* computed = std::get_if<StoredExpr>(&key); computed != nullptr && reads(*computed))
        return StoredReader{
            fmt::format(R"(expression key of index "{}" on table "{}")", index.name, table.name), *reader};
    if (index.predicate && reads(*index.predicate))
      return StoredReader{
          fmt::format(R"(predicate of partial index "{}" on table "{}")", index.name, table.name), *reader};
  }
  return std::nullopt;
}

void find_schema_faults(SchemaObjects& objects) {
  objects.recovery_reason.reset();
  objects.pk_index_gap.reset();
  objects.fk_index_gap.reset();
  objects.outdated_index.reset();
  for (const auto& [name, table] : objects.tables) note_faults(objects, *table);
}

void update_schema_faults(SchemaObjects& objects, const SchemaObjects& before) {
  // Only the first fault of a kind is noted, and others may stand behind it.
  if (before.recovery_reason || before.pk_index_gap || before.fk_index_gap || before.outdated_index)
    return find_schema_faults(objects);
  const auto has_new_parent = [&](const TableForeignKey& key) {
    return find_stored(objects, key.foreign_table) != find_stored(before, key.foreign_table);
  };
  for (const auto& [name, table] : objects.tables)
    if (table.get() != find_stored(before, name) || std::ranges::any_of(table->foreign_keys, has_new_parent))
      note_faults(objects, *table);
}

}  // namespace vorlane
