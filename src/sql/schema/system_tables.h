#pragma once

#include <span>
#include <string_view>
#include <vector>

#include "sql/schema/catalog.h"
#include "sql/value/value.h"

namespace vorlane {

class CancelFlag;

// There is one catalog and one schema.
inline constexpr std::string_view kCatalogName = "vorlane";
inline constexpr std::string_view kSchemaName = "public";

inline Value text_or_null(const std::optional<std::string>& text) {
  return text ? Value::text(*text) : Value();
}

// A read-only table that nobody stores: each read makes its rows anew from what the session sees.
struct SystemTable {
  std::string_view name;  // lower-case
  std::span<const std::string_view> columns;
  std::vector<Row> (*make_rows)(const Catalog& catalog, const CancelFlag* cancel);
};

// Null when there is none. Letter case does not count. A table or a view of the same name hides it.
const SystemTable* find_system_table(const Catalog& catalog, std::string_view name);

}  // namespace vorlane
