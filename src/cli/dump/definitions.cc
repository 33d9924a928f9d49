#include "cli/dump/definitions.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <algorithm>

#include "mem/tables/schema.h"
#include "sql/fts/analyze.h"
#include "sql/parser/quote_sql.h"
#include "sql/schema/catalog.h"
#include "sql/schema/table_schema.h"

namespace vorlane {
namespace {

std::string_view collate_clause(Collation collation) {
  if (collation == Collation::NoCase) return " COLLATE NOCASE";
  return collation == Collation::Rtrim ? " COLLATE RTRIM" : "";
}

std::string key_sql(const TableSchema& table, const IndexKey& key) {
  if (const auto* computed = std::get_if<StoredExpr>(&key)) return fmt::format("({})", computed->sql);
  const auto& column = std::get<KeyColumn>(key);
  return quote_name(table.columns[column.position].name).append(collate_clause(column.collation));
}

// What stands behind USING and WITH. Both are empty for a B-tree.
struct IndexMethod {
  std::string_view name;
  std::string options;
};

IndexMethod method_of(const TableSchema& table, const IndexDef& index) {
  if (const auto* gin = std::get_if<GinKind>(&index.kind))
    return {"GIN", gin->op_class == GinOpClass::JsonbOps ? "ops = 'jsonb_ops'" : "ops = 'jsonb_path_ops'"};
  if (const auto* fts = std::get_if<FtsKind>(&index.kind))
    return {"FTS", TsConfig{fts->config_id} == TsConfig::Simple ? "config = 'simple'" : "config = 'english'"};
  const auto* ann = std::get_if<AnnKind>(&index.kind);
  if (ann == nullptr) return {};

  constexpr std::string_view kMetrics[] = {"l2", "inner", "cosine"};
  std::string options = fmt::format("metric = '{}'", kMetrics[static_cast<size_t>(ann->metric)]);
  std::vector<std::string_view> filters;
  for (const ColumnPosition position : index.ann_filter_cols) filters.push_back(table.columns[position].name);
  if (!filters.empty()) options += ", filters = " + quote_sql(fmt::to_string(fmt::join(filters, ",")), '\'');
  return {"ANN", options};
}

std::string create_index_sql(const TableSchema& table, std::string_view table_name, const IndexDef& index,
                             std::string_view index_name) {
  const IndexMethod method = method_of(table, index);
  std::vector<std::string> keys;
  for (const IndexKey& key : index.keys) keys.push_back(key_sql(table, key));

  std::string sql = fmt::format("CREATE {}INDEX {} ON {}", index.unique ? "UNIQUE " : "",
                                quote_name(index_name), quote_name(table_name));
  if (!method.name.empty()) sql += fmt::format(" USING {}", method.name);
  sql += fmt::format(" ({})", fmt::join(keys, ", "));
  if (!method.options.empty()) sql += fmt::format(" WITH ({})", method.options);
  if (index.predicate) sql += " WHERE " + index.predicate->sql;
  return sql + ";\n";
}

// A table with an INTERVAL in its key is created with such an index, which finds the equal ones.
bool comes_with_table(const TableSchema& table, const IndexDef& index) {
  return index.name.starts_with("__pk_") && index.unique && index.is_plain_over(table.primary_key) &&
         std::ranges::count(index.key_collations(), Collation::IntervalLength) > 0;
}

bool names_collation(const IndexDef& index) {
  return std::ranges::any_of(index.key_collations(),
                             [](Collation key) { return !collate_clause(key).empty(); });
}

}  // namespace

std::string create_table_sql(const TableSchema& table, std::string_view name) {
  std::vector<std::string> lines, key;
  for (const TableColumn& column : table.columns)
    lines.push_back(fmt::format("{} {}{}", quote_name(column.name), column.data_type.to_string(),
                                column.nullable ? "" : " NOT NULL"));
  for (const ColumnPosition position : table.primary_key)
    key.push_back(quote_name(table.columns[position].name));
  if (!key.empty()) lines.push_back(fmt::format("PRIMARY KEY ({})", fmt::join(key, ", ")));
  return fmt::format("CREATE TABLE {} (\n  {}\n);\n", quote_name(name), fmt::join(lines, ",\n  "));
}

std::string create_index_sql(const TableSchema& table, std::string_view name, const IndexDef& index) {
  if (!comes_with_table(table, index)) return create_index_sql(table, name, index, index.name);
  if (!names_collation(index)) return "";
  // The one that comes has taken the name, but knows no collations.
  return create_index_sql(table, name, index, "__collated" + index.name);
}

std::vector<std::string> find_left_out(const TableSchema& table, const Catalog& catalog) {
  bool has_defaults = false, has_checks = !table.check_constraints.empty();
  bool computes = false, collates = false;
  for (const TableColumn& column : table.columns) {
    has_defaults |= column.default_value.has_value();
    has_checks |= column.check.has_value();
    computes |= column.generated.has_value();
    collates |= !collate_clause(column.collation).empty();
  }
  std::vector<std::string> kinds;
  if (has_defaults) kinds.emplace_back("defaults");
  if (has_checks) kinds.emplace_back("CHECKs");
  if (!table.foreign_keys.empty()) kinds.emplace_back("foreign keys");
  if (computes) kinds.emplace_back("expressions of generated columns");
  if (collates) kinds.emplace_back("collations");
  if (table.strict) kinds.emplace_back("STRICT");
  if (catalog.find_matview(table.name)) kinds.emplace_back("query of the materialized view");
  if (is_encrypted_atom_table(table.name)) kinds.emplace_back("keys of encrypted memories");
  return kinds;
}

}  // namespace vorlane
