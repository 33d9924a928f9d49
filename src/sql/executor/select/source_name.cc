#include "sql/executor/select/source_name.h"

#include <algorithm>
#include <string>
#include <vector>

#include "base/ascii.h"
#include "sql/planner/join_plan.h"
#include "sql/schema/system_tables.h"
#include "sql/value/sql_error.h"

namespace vorlane {

std::optional<NamedSource> look_up_source(const Catalog& catalog, std::string_view name) {
  if (const NameMap<std::string>& temp_names = catalog.temp_names(); !temp_names.empty())
    if (const auto temp = temp_names.find(ascii_lower(name)); temp != temp_names.end())
      return catalog.get_table(temp->second);
  if (ViewPtr view = catalog.find_view(name)) return view;
  if (TablePtr table = catalog.find_table(name)) return table;
  if (const SystemTable* table = find_system_table(catalog, name)) return table;
  return std::nullopt;
}

NamedSource find_source(const QueryContext& queries, std::string_view name) {
  if (RelationPtr entry = find_source_entry(queries, name)) return entry;
  return find_source(queries.catalog, name);
}

NamedSource find_source(const Catalog& catalog, std::string_view name) {
  if (auto source = look_up_source(catalog, name)) return *std::move(source);
  throw SqlError(SqlError::TableNotFound, name);
}

TablePtr find_source_table(const QueryContext& queries, std::string_view name) {
  return find_source_entry(queries, name) != nullptr ? nullptr : find_source_table(queries.catalog, name);
}

TablePtr find_source_table(const Catalog& catalog, std::string_view name) {
  auto source = look_up_source(catalog, name);
  TablePtr* const table = source ? std::get_if<TablePtr>(&*source) : nullptr;
  return table != nullptr ? std::move(*table) : nullptr;
}

RelationPtr find_source_entry(const QueryContext& queries, std::string_view name) {
  return queries.ctes.empty() ? nullptr : queries.ctes.find(ascii_lower(name));
}

ViewPtr find_source_view(const QueryContext& queries, std::string_view name) {
  auto source =
      find_source_entry(queries, name) == nullptr ? look_up_source(queries.catalog, name) : std::nullopt;
  ViewPtr* const view = source ? std::get_if<ViewPtr>(&*source) : nullptr;
  return view != nullptr ? std::move(*view) : nullptr;
}

bool reads_only_tables(const QueryContext& queries, const SelectStmt& block) {
  for (size_t source = 0; source <= block.joins.size(); ++source)
    if (const FromItem& item = from_item(block, source);
        !item.is_named() || find_source_table(queries, item.name) == nullptr)
      return false;
  return true;
}

bool has_clear_names(const SelectStmt& block, SuppliedRows supplied) {
  std::vector<std::string> names;
  for (size_t source = 0; source <= block.joins.size(); ++source) {
    names.push_back(ascii_lower(from_item(block, source).qualifier()));
    if (supplied.have(QualifiedColumnExpr{names.back(), ""})) return false;
  }
  std::ranges::sort(names);
  return std::ranges::adjacent_find(names) == names.end();
}

StoredTextCatalog::StoredTextCatalog(const Catalog& catalog) : catalog_(catalog) {
  if (catalog.temp_names().empty()) return;
  copy_.emplace(catalog.session()).install(catalog.share_objects());
  for (const auto& [name, stored_name] : catalog.temp_names())
    if (!look_up_source(*copy_, name)) copy_->add_temp_name(name, stored_name);
}

}  // namespace vorlane
