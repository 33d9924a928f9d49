#include "sql/planner/other_paths.h"

#include <algorithm>
#include <span>
#include <tuple>
#include <utility>

#include "sql/encoding/key_codec.h"
#include "sql/planner/access_planner.h"
#include "sql/planner/indexed_search.h"

namespace vorlane {
namespace {

// Nothing unless each part of the OR has a path.
std::optional<PathUnion> find_union(const AccessPlanner& planner, const Expr& disjunction) {
  PathUnion parts;
  for (const Expr* part : split_disjuncts(disjunction)) {
    if (leads_to_all_rows(parts.emplace_back(planner.plan_part(*part)))) return std::nullopt;
  }
  const auto is_answered = [](const AccessPath& path) { return path.answered.is_all(); };
  auto safe_part = std::ranges::all_of(parts, is_answered) ? planner.find_safe_part_of(disjunction)
                                                           : std::optional<Expr>();
  if (!safe_part)
    parts.front().answered = {};
  else if (planner.where().conjuncts.size() > 1)
    parts.front().answered = Answered(*std::move(safe_part));
  return parts;
}

// The path through an index that has all rows which satisfy the WHERE, if there is one.
std::optional<AccessPath> through_entries(const IndexDef& index, const AccessPlanner* planner) {
  if (planner != nullptr) return planner->through_entries(index);
  if (is_inverted(index.kind) || index.predicate || !index.is_current()) return std::nullopt;
  return AccessPath{.kind = AccessPath::IndexScan, .index = &index, .answered = Answered::all()};
}

// How far the entries on a path follow an order.
struct OrderMatch {
  size_t parts;          // of the entries, the known ones included
  bool is_whole = true;  // these say all that the order's columns say
};

OrderMatch match_order(const TreeKeys& keys, std::span<const ColumnPosition> columns, size_t known,
                       const ColumnOrder& order) {
  size_t parts = known;
  for (const ColumnPosition position : order.columns) {
    if (std::ranges::count(columns.first(parts), position) > 0) continue;
    const TableColumn& column = keys.column(position);
    if (parts == columns.size() || columns[parts] != position || !sorts_as_stored(column))
      return {parts, false};
    ++parts;
    if (column.data_type.tag == ValueTag::Real) return {parts, false};
  }
  return {parts};
}

void leave_out_nulls(AccessPath& path) {
  const std::string first_value = encode_key_tuple(path.equal) + '\x01';
  for (KeyRange& range : path.ranges) range.begin = std::max(range.begin, first_value);
}

// For a path through the index whose first `parts` values say all that the order's columns say.
OrderedPath::Ties find_ties(const TreeKeys& keys, const IndexDef& index, size_t parts,
                            const AccessPath& first, const ColumnOrder& order) {
  const TableSchema& table = keys.table();
  if (order.use == ColumnOrder::Loose || order.use == ColumnOrder::Extreme) {
    const bool are_alike = keys.column(order.columns.front()).comparison_collation() == Collation::Binary;
    return are_alike ? OrderedPath::InOrder : OrderedPath::Mixed;
  }
  if (parts == index.keys.size() + table.primary_key.size()) return OrderedPath::InOrder;  // there are none
  if (order.use == ColumnOrder::Beginning) return OrderedPath::Mixed;
  const IndexDef* const visible = find_visible_order(first, table);
  if (visible == nullptr ? parts >= index.keys.size() : visible->keys == index.keys)
    return order.direction == ScanDirection::Forward ? OrderedPath::InOrder : OrderedPath::Reversed;
  const auto is_stored = [&](ColumnPosition column) {
    return keys.is_of_table(column) && !table.columns[column].is_virtual();
  };
  const bool have_values =
      visible == nullptr && std::ranges::all_of(keys.of_index(index).entry_columns().first(parts), is_stored);
  return have_values ? OrderedPath::ByKey : OrderedPath::Mixed;
}

std::optional<OrderedPath> order_by_index(const TreeKeys& keys, AccessPath path, const AccessPath& first,
                                          const ColumnOrder& order) {
  const std::span<const ColumnPosition> columns = keys.of_index(*path.index).columns;
  const OrderMatch match = match_order(keys, columns, path.equal.size(), order);
  // Of a unique index only the entries with a NULL go on with the key of the row.
  if (match.parts == path.equal.size() ||
      (path.index->unique && path.equal.size() == path.index->keys.size()))
    return std::nullopt;

  const bool is_first_known = std::ranges::count(columns.first(path.equal.size()), order.columns.front()) > 0;
  if (order.use == ColumnOrder::Extreme || (order.nulls_last && !is_first_known)) leave_out_nulls(path);
  const auto ties =
      match.is_whole ? find_ties(keys, *path.index, match.parts, first, order) : OrderedPath::Mixed;
  return OrderedPath{std::move(path), match.parts, ties};
}

bool is_better(const OrderedPath& a, const OrderedPath& b) {
  const auto rank = [](const OrderedPath& ordered) {
    return std::tuple(ordered.path.equal.size(), ordered.ties < OrderedPath::ByKey, ordered.ordering_parts,
                      ordered.path.index->predicate.has_value());
  };
  return rank(a) > rank(b);
}

}  // namespace

bool may_have_other_paths(const AccessPlanner& planner, const AccessPath& first) {
  if (planner.table().indexes.empty() || (first.kind == AccessPath::PkLookup && first.ranges.size() <= 1))
    return false;
  return !leads_to_hits_only(first) || first.ordering_index != nullptr || has_beginning(first.terms);
}

std::vector<PathUnion> find_other_paths(const AccessPlanner& planner, const AccessPath& first) {
  const TableSchema& table = planner.table();
  const WhereParts& where = planner.where();
  std::vector<PathUnion> others;
  const IndexDef* const order = find_visible_order(first, table);
  const auto offer = [&](AccessPath path) {
    const bool is_first =
        path.index == first.index && path.ranges == first.ranges && path.terms == first.terms;
    if (is_first || leads_to_all_rows(path)) return;
    if (order == nullptr)
      path.keeps_key_order = !follows_key_order(path, table);
    else if (!lies_like(path, *order))
      path.ordering_index = order;
    others.emplace_back().push_back(std::move(path));
  };
  for (const Expr* conjunct : where.conjuncts)
    if (auto search = planner.through_postings(*conjunct)) offer(*std::move(search));
  // Nearly all rows may have a word that begins like this, and then the first of them are soon found in the
  // table.
  if (has_beginning(first.terms)) others.emplace_back().push_back(planner.through_table());
  if (first.index != nullptr) offer(planner.through_table());
  for (const IndexDef& index : table.indexes)
    if (auto path = planner.through_entries(index)) offer(*std::move(path));
  for (const Expr* conjunct : where.conjuncts)
    if (is_disjunction(*conjunct))
      if (auto parts = find_union(planner, *conjunct)) others.push_back(*std::move(parts));
  return others;
}

std::optional<OrderedPath> find_ordered_path(const TableSchema& table, const AccessPlanner* planner,
                                             const AccessPath& first, const ColumnOrder& order) {
  const TreeKeys& keys = TreeKeys::of(table);
  std::optional<OrderedPath> best;
  for (const IndexDef& index : table.indexes) {
    std::optional<AccessPath> path = through_entries(index, planner);
    if (!path) continue;
    auto ordered = order_by_index(keys, *std::move(path), first, order);
    if (ordered && (!best || is_better(*ordered, *best))) best = std::move(ordered);
  }
  return best;
}

}  // namespace vorlane
