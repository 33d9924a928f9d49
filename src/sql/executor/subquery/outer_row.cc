#include "sql/executor/subquery/outer_row.h"

#include <algorithm>
#include <utility>

#include "base/ascii.h"

namespace vorlane {
namespace {

struct Source {
  std::string qualifier;
  std::string name;  // of its table; the qualifier again for a derived one
};

Source make_source(const FromItem& item) { return {ascii_lower(item.qualifier()), ascii_lower(item.name)}; }

std::vector<Source> sources_of(const SelectStmt& select) {
  std::vector<Source> sources = {make_source(select.from)};
  for (const JoinClause& join : select.joins) sources.push_back(make_source(join.source));
  return sources;
}

}  // namespace

OuterRow::OuterRow(const ColumnScope& columns, std::string_view qualifier, std::string_view name,
                   std::vector<KnownColumn> known)
    : columns_(&columns), known_(std::move(known)) {
  const std::string in_scope = ascii_lower(qualifier);
  qualifiers_.push_back({in_scope, in_scope});
  if (!equals_ignore_case(qualifier, name)) qualifiers_.push_back({ascii_lower(name), in_scope});
}

// A table that has an alias goes by its own name as well, unless another source could be meant.
OuterRow::OuterRow(const ColumnScope& columns, const SelectStmt& select, std::vector<KnownColumn> known)
    : OuterRow(columns, select.from.qualifier(), select.from.name, std::move(known)) {
  if (select.joins.empty()) return;
  qualifiers_.clear();
  const std::vector<Source> sources = sources_of(select);
  for (const Source& source : sources) {
    if (!columns.knows_qualifier(source.qualifier)) continue;
    qualifiers_.push_back({source.qualifier, source.qualifier});
    const auto is_called_so = [&](const Source& other) {  // the tables of a view all have its names
      return other.qualifier == source.name ||
             (other.qualifier != source.qualifier && other.name == source.name);
    };
    if (std::ranges::none_of(sources, is_called_so)) qualifiers_.push_back({source.name, source.qualifier});
  }
}

std::optional<uint32_t> OuterRow::find(std::string_view name) const {
  if (columns_->find(name) == ColumnScope::kMissing) return std::nullopt;
  return columns_->resolve(name);
}

std::optional<uint32_t> OuterRow::find_qualified(std::string_view qualifier, std::string_view name) const {
  const auto known = std::ranges::find(qualifiers_, qualifier, &Qualifier::name);
  if (known == qualifiers_.end()) return std::nullopt;
  return columns_->resolve_qualified(known->in_scope, name);
}

bool is_of_other_source(const Expr& name, const FromItem& source) noexcept {
  const auto* column = name.as<QualifiedColumnExpr>();
  return column != nullptr && !equals_ignore_case(column->table, source.qualifier());
}

}  // namespace vorlane
