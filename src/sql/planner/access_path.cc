#include "sql/planner/access_path.h"

#include <algorithm>
#include <span>

#include "sql/encoding/key_codec.h"
#include "sql/planner/access_planner.h"

namespace vorlane {

AccessPath plan_table_access(const TableSchema& table, const Expr* where, const StatementContext& context) {
  if (where == nullptr) return {};
  const WhereParts parts(*where, table, SuppliedRows::of(context));
  return AccessPlanner(parts, context).plan();
}

bool leads_to_all_rows(const AccessPath& path) {
  return path.kind != AccessPath::InvertedScan && path.ranges.size() == 1 &&
         path.ranges.front() == KeyRange() && (path.index == nullptr || !path.index->predicate);
}

bool lies_within(const AccessPath& path, const AccessPath& other, const TableSchema& table) {
  if (path.index == other.index || leads_to_all_rows(other)) return true;
  if (other.index != nullptr && other.index->predicate) return false;
  const TreeKeys& keys = TreeKeys::of(table);
  const auto columns_of = [&](const AccessPath& of) -> std::span<const ColumnPosition> {
    return of.index != nullptr ? keys.of_index(*of.index).entry_columns() : keys.primary();
  };
  const auto known = columns_of(path).first(path.equal.size());
  const auto is_known = [&](ColumnPosition column) { return std::ranges::count(known, column) > 0; };
  KeyMatch gone_by{.equal = other.equal, .bounds = other.bounds};
  if (!other.bounds.empty()) {
    const ColumnPosition bounded = columns_of(other)[other.equal.size()];
    if (path.bounds.empty() || columns_of(path)[path.equal.size()] != bounded) return false;
    gone_by.bounded_type = keys.column(bounded).data_type.tag;
  }
  return other.ranges == gone_by.ranges(nullptr) &&
         std::ranges::all_of(columns_of(other).first(other.equal.size()), is_known);
}

bool leads_to_hits_only(const AccessPath& path) {
  return path.answered.is_all() && path.inverted_index == nullptr;
}

bool has_tree_by(const TableSchema& table, ColumnPosition column) {
  const KeyColumn key{column, table.columns[column].comparison_collation()};
  const auto lies_by_key = [&](const IndexDef& index) {
    return index.is_plain() && index.is_current() && index.keys.front() == IndexKey(key);
  };
  return (table.primary_key.front() == column && key.collation == Collation::Binary) ||
         std::ranges::any_of(table.indexes, lies_by_key);
}

bool follows_key_order(const AccessPath& path, const TableSchema& table) {
  if (path.ordering_index != nullptr) return false;
  if (path.kind != AccessPath::IndexScan || path.keeps_key_order) return true;
  // Among equal entries of an index the rows' keys decide. Before them, only the columns of these keys may.
  const std::vector<IndexKey>& keys = path.index->keys;
  size_t next = path.known_key_columns;
  for (size_t i = path.equal.size(); i < keys.size() && next < table.primary_key.size(); ++i, ++next)
    if (keys[i] != IndexKey(KeyColumn{table.primary_key[next], Collation::Binary})) return false;
  return true;
}

const IndexDef* find_visible_order(const AccessPath& path, const TableSchema& table) {
  if (follows_key_order(path, table)) return nullptr;
  return path.ordering_index != nullptr ? path.ordering_index : path.index;
}

bool lies_like(const AccessPath& path, const IndexDef& index) {
  return path.kind == AccessPath::IndexScan && path.index->keys == index.keys;
}

AccessPath plan_described_access(const TableSchema& table, const Expr* where,
                                 const StatementContext& context) {
  if (where == nullptr) return {};
  const WhereParts parts(*where, table, SuppliedRows::of(context));
  return AccessPlanner(parts, context).plan_described();
}

}  // namespace vorlane
