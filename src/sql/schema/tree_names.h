#pragma once

#include <fmt/format.h>

#include <array>
#include <cstdint>
#include <string>
#include <string_view>

namespace vorlane {

// The trees that hold the definitions, and the names of trees that belong to something else than a table.

inline constexpr const char* kSchemaTree = "_schema";
inline constexpr const char* kViewTree = "_views";
inline constexpr const char* kTriggerTree = "_triggers";
inline constexpr const char* kMatviewTree = "_matviews";
inline constexpr std::array kCatalogTrees = {kSchemaTree, kViewTree, kTriggerTree, kMatviewTree};

// The entries of an index. Different pairs of names can give the same one. Each read of an index asks for it.
inline std::string index_tree_name(std::string_view table, std::string_view index) {
  constexpr std::string_view kBeginning = "__idx_";
  std::string name;
  name.reserve(kBeginning.size() + table.size() + 1 + index.size());
  return name.append(kBeginning).append(table).append(1, '_').append(index);
}

// What a TEMP table is called outside its session. The name is in lower case.
inline std::string temp_table_name(uint64_t session, std::string_view name) {
  return fmt::format("__temp_{}_{}", session, name);
}
inline bool is_temp_table(std::string_view stored_name) { return stored_name.starts_with("__temp_"); }

// Whether nobody may give this name, in lower case, to a table.
inline bool is_reserved_name(std::string_view name) {
  for (const char* tree : kCatalogTrees)
    if (name == tree) return true;
  return is_temp_table(name) || name.starts_with("__annseg_");  // the latter hold vectors of a table
}

}  // namespace vorlane
