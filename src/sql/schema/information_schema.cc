#include "sql/schema/information_schema.h"

#include <fmt/format.h>

#include <string>

#include "base/cancel.h"
#include "base/sort.h"

namespace vorlane {
namespace {

// --- Parts of rows.

// A name as the standard writes it, in three columns.
Row full_name(std::string_view name) {
  return {Value::text(kCatalogName), Value::text(kSchemaName), Value::text(name)};
}

Row constraint_row(std::string_view constraint, std::string_view table) {
  Row row = full_name(constraint);
  for (Value& value : full_name(table)) row.push_back(std::move(value));
  return row;
}

template <class... Values>
Row extended(Row row, Values... values) {
  (row.push_back(std::move(values)), ...);
  return row;
}

// --- What is described.

// A table under the name that this session has for it.
struct NamedTable {
  std::string name;
  TablePtr schema;

  std::string primary_key_name() const { return name + "_pkey"; }
  std::string name_of(const TableForeignKey& key) const { return key.name.value_or(name + "_fkey"); }
  std::string name_of(const TableCheckConstraint& check) const {
    return check.name.value_or(name + "_check");
  }
  std::string check_name_of(const TableColumn& column) const {
    return column.check_name.value_or(fmt::format("{}_{}_check", name, column.name));
  }
};

// All tables in the order of their names, those behind materialised views too. Of the TEMP tables only the
// session's own.
std::vector<NamedTable> list_tables(const Catalog& catalog, const CancelFlag* cancel) {
  std::vector<NamedTable> tables;
  for (const auto& [name, table] : catalog.objects().tables)
    if (!is_temp_table(name)) tables.push_back({table->name, table});
  for (const auto& [name, stored_name] : catalog.temp_names())
    tables.push_back({name, catalog.get_table(stored_name)});
  stable_sort_by_moving(
      tables, [](const NamedTable& a, const NamedTable& b) { return a.name < b.name; }, cancel);
  return tables;
}

// --- information_schema.tables

constexpr std::string_view kTableColumns[] = {"table_catalog", "table_schema", "table_name", "table_type"};

std::vector<Row> make_tables(const Catalog& catalog, const CancelFlag* cancel) {
  struct Relation {
    std::string_view name;
    const char* type;
  };
  const std::vector<NamedTable> tables = list_tables(catalog, cancel);
  const SchemaObjects& objects = catalog.objects();
  std::vector<Relation> relations;
  for (const NamedTable& table : tables)
    if (!objects.matviews.contains(table.name)) relations.push_back({table.name, "BASE TABLE"});
  for (const auto& [name, view] : objects.views) relations.push_back({name, "VIEW"});
  for (const auto& [name, view] : objects.matviews) relations.push_back({name, "MATERIALIZED VIEW"});
  stable_sort(relations, [](const Relation& a, const Relation& b) { return a.name < b.name; }, cancel);

  std::vector<Row> rows;
  for (const Relation& relation : relations)
    rows.push_back(extended(full_name(relation.name), Value::text(relation.type)));
  return rows;
}

// --- information_schema.columns

constexpr std::string_view kColumnColumns[] = {"table_catalog", "table_schema",     "table_name",
                                               "column_name",   "ordinal_position", "column_default",
                                               "is_nullable",   "data_type"};

std::vector<Row> make_columns(const Catalog& catalog, const CancelFlag* cancel) {
  std::vector<Row> rows;
  CancelTicker ticker(cancel);
  for (const NamedTable& table : list_tables(catalog, cancel))
    for (const TableColumn& column : table.schema->columns) {
      ticker.tick();
      rows.push_back(
          extended(full_name(table.name), Value::text(column.name), Value::integer(column.position + 1),
                   column.default_value ? Value::text(column.default_value->sql) : Value(),
                   Value::text(column.nullable ? "YES" : "NO"), Value::text(tag_name(column.data_type.tag))));
    }
  return rows;
}

// --- information_schema.table_constraints

constexpr std::string_view kConstraintColumns[] = {
    "constraint_catalog", "constraint_schema", "constraint_name", "table_catalog",
    "table_schema",       "table_name",        "constraint_type"};

std::vector<Row> make_constraints(const Catalog& catalog, const CancelFlag* cancel) {
  std::vector<Row> rows;
  CancelTicker ticker(cancel);
  for (const NamedTable& table : list_tables(catalog, cancel)) {
    const auto add = [&](std::string_view name, const char* type) {
      ticker.tick();
      rows.push_back(extended(constraint_row(name, table.name), Value::text(type)));
    };
    const TableSchema& schema = *table.schema;
    if (!schema.primary_key.empty()) add(table.primary_key_name(), "PRIMARY KEY");
    for (const TableForeignKey& key : schema.foreign_keys) add(table.name_of(key), "FOREIGN KEY");
    for (const TableCheckConstraint& check : schema.check_constraints) add(table.name_of(check), "CHECK");
    for (const TableColumn& column : schema.columns)
      if (column.check) add(table.check_name_of(column), "CHECK");
    for (const IndexDef& index : schema.indexes)
      if (index.unique) add(index.name, "UNIQUE");
  }
  return rows;
}

// --- information_schema.key_column_usage

constexpr std::string_view kKeyColumns[] = {"constraint_catalog",    "constraint_schema",
                                            "constraint_name",       "table_catalog",
                                            "table_schema",          "table_name",
                                            "column_name",           "ordinal_position",
                                            "referenced_table_name", "referenced_column_name"};

std::vector<Row> make_key_columns(const Catalog& catalog, const CancelFlag* cancel) {
  std::vector<Row> rows;
  CancelTicker ticker(cancel);
  for (const NamedTable& table : list_tables(catalog, cancel)) {
    const auto add = [&](const std::string& constraint, std::span<const ColumnPosition> key, size_t i,
                         Value referenced_table, Value referenced_column) {
      ticker.tick();
      rows.push_back(extended(constraint_row(constraint, table.name),
                              Value::text(table.schema->columns.at(key[i]).name),
                              Value::integer(static_cast<int64_t>(i) + 1), std::move(referenced_table),
                              std::move(referenced_column)));
    };
    const std::vector<ColumnPosition>& primary_key = table.schema->primary_key;
    for (size_t i = 0; i < primary_key.size(); ++i)
      add(table.primary_key_name(), primary_key, i, Value(), Value());
    for (const TableForeignKey& key : table.schema->foreign_keys)
      for (size_t i = 0; i < key.columns.size(); ++i)
        add(table.name_of(key), key.columns, i, Value::text(key.foreign_table),
            Value::text(i < key.referred_columns.size() ? key.referred_columns[i] : std::string()));
  }
  return rows;
}

constexpr SystemTable kTables[] = {
    {"information_schema.tables", kTableColumns, make_tables},
    {"information_schema.columns", kColumnColumns, make_columns},
    {"information_schema.table_constraints", kConstraintColumns, make_constraints},
    {"information_schema.key_column_usage", kKeyColumns, make_key_columns},
};

}  // namespace

std::span<const SystemTable> information_schema_tables() noexcept { return kTables; }

}  // namespace vorlane
