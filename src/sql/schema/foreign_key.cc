#include "sql/schema/foreign_key.h"

#include <fmt/format.h>

#include <algorithm>

namespace vorlane {
namespace {

Collation key_collation(const IndexDef& index, size_t i) {
  return std::get<KeyColumn>(index.keys[i]).collation;
}

// Whether equal values meet in the index wherever they need a collation to be equal.
bool has_collations(const IndexDef& index, std::span<const Collation> collations) {
  for (size_t i = 0; i < collations.size(); ++i)
    if (collations[i] != Collation::Binary && collations[i] != key_collation(index, i)) return false;
  return true;
}

// Null stands for the parent's own tree.
Result<const IndexDef*, SqlError> find_backing_index(const TableSchema& parent,
                                                     const ResolvedForeignKey& key) {
  const char* problem = "no compatible unique index backs the referenced columns in '{}'";
  if (key.columns == parent.primary_key) {
    if (!needs_primary_key_index(parent)) return nullptr;
    for (const IndexDef& index : parent.indexes)
      if (index_backs_primary_key(parent, index)) return &index;
    problem = "no equality index backs the primary key in '{}'";
  } else {
    for (const IndexDef& index : parent.indexes)
      if (index.unique && index.is_plain_over(key.columns) && has_collations(index, key.collations))
        return &index;
  }
  return SqlError(SqlError::ForeignKeyViolation, fmt::format(fmt::runtime(problem), parent.name));
}

Result<ResolvedForeignKey, SqlError> find_referenced_columns(const TableSchema& parent,
                                                             const TableForeignKey& foreign_key) {
  ResolvedForeignKey resolved;
  for (const std::string& name : foreign_key.referred_columns) {
    const auto position = parent.find_column(name);
    if (!position) return SqlError(SqlError::ColumnNotFound, name);
    resolved.columns.push_back(*position);
    resolved.collations.push_back(parent.columns[*position].comparison_collation());
  }
  if (resolved.columns.size() != foreign_key.columns.size())
    return SqlError(SqlError::ForeignKeyViolation, "foreign key column count mismatch");
  return resolved;
}

ResolvedForeignKey value_or_throw(Result<ResolvedForeignKey, SqlError> resolved) {
  if (!resolved) throw SqlError(resolved.failure());
  return *std::move(resolved);
}

}  // namespace

Result<ResolvedForeignKey, SqlError> try_resolve_foreign_key(const TableSchema& parent,
                                                             const TableForeignKey& foreign_key) {
  auto resolved = find_referenced_columns(parent, foreign_key);
  if (!resolved) return resolved;
  const auto backing_index = find_backing_index(parent, *resolved);
  if (!backing_index) return backing_index.failure();
  resolved->backing_index = *backing_index;
  return resolved;
}

ResolvedForeignKey resolve_foreign_key(const TableSchema& parent, const TableForeignKey& foreign_key) {
  return value_or_throw(try_resolve_foreign_key(parent, foreign_key));
}

ResolvedForeignKey resolve_referenced_columns(const TableSchema& parent, const TableForeignKey& foreign_key) {
  return value_or_throw(find_referenced_columns(parent, foreign_key));
}

bool needs_primary_key_index(const TableSchema& table) {
  return std::any_of(table.primary_key.begin(), table.primary_key.end(), [&](ColumnPosition position) {
    return table.columns[position].comparison_collation() != Collation::Binary;
  });
}

bool index_backs_primary_key(const TableSchema& table, const IndexDef& index) {
  if (!needs_primary_key_index(table) || !index.unique || !index.is_plain_over(table.primary_key))
    return false;
  for (size_t i = 0; i < table.primary_key.size(); ++i) {
    const TableColumn& column = table.columns[table.primary_key[i]];
    const Collation collation = key_collation(index, i);
    if (column.data_type.tag == ValueTag::Text && collation != column.collation) return false;
    if (column.data_type.tag == ValueTag::Interval &&
        (collation == Collation::IntervalLength) != (column.collation == Collation::IntervalLength))
      return false;
  }
  return true;
}

bool lacks_primary_key_index(const TableSchema& table) {
  return needs_primary_key_index(table) &&
         std::none_of(table.indexes.begin(), table.indexes.end(),
                      [&](const IndexDef& index) { return index_backs_primary_key(table, index); });
}

const IndexDef* find_child_index(const TableSchema& child, const TableForeignKey& foreign_key,
                                 std::span<const Collation> referenced_collations) {
  for (const IndexDef& index : child.indexes)
    if (index.is_plain_over(foreign_key.columns) && has_collations(index, referenced_collations))
      return &index;
  return nullptr;
}

}  // namespace vorlane
