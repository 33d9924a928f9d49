#include "sql/schema/index_check.h"

#include <fmt/format.h>

namespace vorlane {
namespace {

std::optional<std::string> find_type_problem(const IndexKind& kind, DataType type) {
  if (std::holds_alternative<GinKind>(kind)) {
    if (type.tag == ValueTag::Json || type.tag == ValueTag::Jsonb) return std::nullopt;
    return "GIN index requires a JSON or JSONB column";
  }
  if (std::holds_alternative<FtsKind>(kind)) {
    if (type.tag == ValueTag::Text || type.tag == ValueTag::TsVector) return std::nullopt;
    return fmt::format("FTS index requires a TEXT or TSVECTOR column, got {}", type.to_string());
  }
  if (type.tag == ValueTag::Vector) return std::nullopt;
  return fmt::format("ANN index requires a VECTOR column, got {}", type.to_string());
}

}  // namespace

std::optional<std::string> find_index_problem(const TableSchema& table, const IndexDef& index) {
  if (!is_inverted(index.kind)) return std::nullopt;
  const auto* column = index.keys.size() == 1 ? std::get_if<KeyColumn>(&index.keys.front()) : nullptr;
  if (column == nullptr) return "inverted index requires exactly one column key";
  if (auto problem = find_type_problem(index.kind, table.columns[column->position].data_type)) return problem;
  if (index.unique) return "UNIQUE not supported on inverted indexes";
  return std::nullopt;
}

}  // namespace vorlane
