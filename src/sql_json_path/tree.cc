#include "sql_json_path/tree.h"

#include <algorithm>
#include <array>

namespace vorlane {

std::string_view ItemMethod::name() const noexcept {
  static constexpr std::array<std::string_view, kItemMethodCount> kNames = {
      "type",     "size",         "double",    "ceiling", "floor", "abs",  "keyvalue",
      "datetime", "timestamp_tz", "timestamp", "time_tz", "time",  "date", "decimal",
      "bigint",   "boolean",      "integer",   "number",  "string"};
  return kNames[kind];
}

// A reading that the parser gave up has the same methods as the one it kept: nothing else in a path has
// parentheses behind a name.
bool depends_on_time_zone(const CompiledJsonPath& path) noexcept {
  return std::any_of(path.exprs.begin(), path.exprs.end(), [](const JsonPathExpr& expr) {
    const auto* access = std::get_if<PathAccess>(&expr.node);
    const auto* method = access != nullptr ? std::get_if<ItemMethod>(&access->accessor) : nullptr;
    return method != nullptr && method->kind == ItemMethod::TimeTz;
  });
}

}  // namespace vorlane
