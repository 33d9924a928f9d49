#include "sql/planner/access_path.h"

#include <algorithm>
#include <compare>
#include <span>

#include "base/ascii.h"
#include "sql/encoding/key_codec.h"
#include "sql/planner/column_condition.h"
#include "sql/planner/expression_key.h"
#include "sql/planner/inverted_lookup.h"
#include "sql/planner/key_match.h"
#include "sql/value/compare.h"

namespace vorlane {
namespace {

using Conditions = std::span<const ColumnCondition>;

// What the tree key of a row consists of. A column whose equal values can have different bytes there has
// another collation than the key, which is as good as no condition on it.
std::vector<KeyColumn> primary_key_columns(const TableSchema& table) {
  std::vector<KeyColumn> key;
  for (const ColumnPosition position : table.primary_key) {
    const TableColumn& column = table.columns[position];
    const bool is_bytewise = column.comparison_collation() == Collation::Binary;
    key.push_back({position, is_bytewise ? column.collation : Collation::Binary});
  }
  return key;
}

// The columns of an index; none when one of its keys is computed.
std::vector<KeyColumn> plain_columns(const IndexDef& index) {
  std::vector<KeyColumn> columns;
  for (const IndexKey& key : index.keys) {
    const auto* column = std::get_if<KeyColumn>(&key);
    if (column == nullptr) return {};
    columns.push_back(*column);
  }
  return columns;
}

// Empty for an index that is no B-tree over plain columns. Where entries are not unique, the key of the row
// goes on behind the columns.
std::vector<KeyColumn> entry_columns(const IndexDef& index, const std::vector<KeyColumn>& primary_key) {
  if (is_inverted(index.kind) || !has_entries(index.kind)) return {};
  std::vector<KeyColumn> columns = plain_columns(index);
  if (!columns.empty() && !index.unique)
    columns.insert(columns.end(), primary_key.begin(), primary_key.end());
  return columns;
}

// How many conditions say all that a WHERE says. Nothing: one of its parts is more than that.
std::optional<size_t> count_all_conditions(const WhereParts& parts) {
  if (parts.tests.size() != parts.conjuncts.size()) return std::nullopt;
  const auto has_two = [](const ColumnTest& test) { return test.conjunct->as<BetweenExpr>() != nullptr; };
  return parts.tests.size() + std::ranges::count_if(parts.tests, has_two);
}

bool equal_bounds(const std::vector<KeyBound>& a, const std::vector<KeyBound>& b) {
  return std::ranges::equal(a, b, [](const KeyBound& x, const KeyBound& y) {
    return x.op == y.op && values_equal(x.value, y.value);
  });
}

// How much an index narrows the search. Of equals, the first one stays.
struct IndexRank {
  size_t columns = 0;
  bool has_bounds = false;
  bool unique = false;
  auto operator<=>(const IndexRank&) const = default;
};

// Makes ranges of keys of what a WHERE says about columns. With the key (id) and an index on (a, b):
//
//   before  WHERE a IN (1, 2) AND b > 5 AND c LIKE 'x%'
//   after   of the index, what lies behind (1, 5) and begins with 1, and behind (2, 5) and begins with 2
//
// Unless the ranges say all of it, the whole WHERE is still tested on the rows that they lead to.
class AccessPlanner {
 public:
  AccessPlanner(const TableSchema& table, const WhereParts& parts, const StatementContext& context)
      : table_(table),
        where_(parts.where),
        context_(context),
        conjuncts_(parts.conjuncts),
        conditions_(find_column_conditions(parts, context)),
        all_conditions_(count_all_conditions(parts)),
        primary_key_(primary_key_columns(table)) {}

  AccessPath plan() const {
    const Conditions comparisons = conditions_up_to(ColumnCondition::Comparison);
    AccessPath path = choose(conditions_, comparisons);
    const bool reads_all = leads_to_all_rows(path);
    if (comparisons.size() < conditions_.size() && (reads_all || path.kind == AccessPath::IndexScan)) {
      if (auto better = choose_index(conditions_, rank_of(path))) {
        better->keeps_key_order =
            reads_all || (follows_key_order(path, table_) && !follows_key_order(*better, table_));
        better->known_key_columns = path.known_key_columns;
        return *std::move(better);
      }
    }
    if (reads_all) look_for_inverted_index(path);
    if (path.kind == AccessPath::IndexScan) look_for_narrower_index(path);
    return path;
  }

  AccessPath plan_described() const {
    return choose(conditions_up_to(ColumnCondition::Between), conditions_up_to(ColumnCondition::Comparison));
  }

  std::vector<AccessPath> plan_all() const {
    std::vector<AccessPath> paths;
    paths.push_back(make_table_path(match_key(table_, primary_key_, conditions_)));
    for (const IndexDef& index : table_.indexes) {
      const std::vector<KeyColumn> columns = entry_columns(index, primary_key_);
      if (!columns.empty() && covers_all_rows(index))
        paths.push_back(make_path(AccessPath::IndexScan, &index, match_key(table_, columns, conditions_)));
    }
    return paths;
  }

 private:
  AccessPath make_path(AccessPath::Kind kind, const IndexDef* index, KeyMatch match) const {
    return {.kind = kind,
            .index = index,
            .equal = std::move(match.equal),
            .bounds = std::move(match.bounds),
            .ranges = std::move(match.ranges),
            .answers_where = match.conditions == all_conditions_};
  }

  AccessPath make_table_path(KeyMatch key) const {
    AccessPath::Kind kind = key.columns > 0 ? AccessPath::PkPrefix : AccessPath::FullScan;
    if (primary_key_.size() == 1 && !key.bounds.empty()) kind = AccessPath::PkRange;
    if (key.columns == primary_key_.size()) kind = AccessPath::PkLookup;
    return make_path(kind, nullptr, std::move(key));
  }

  Conditions conditions_up_to(ColumnCondition::Form form) const {
    const auto end = std::ranges::upper_bound(conditions_, form, {}, &ColumnCondition::form);
    return {conditions_.begin(), end};
  }

  AccessPath choose(Conditions for_table, Conditions for_indexes) const {
    KeyMatch key = match_key(table_, primary_key_, for_table);
    const size_t known_key_columns = key.equal.size();
    AccessPath path = choose_tree(std::move(key), for_indexes);
    path.known_key_columns = known_key_columns;
    return path;
  }

  // `key` is what is known of the primary key.
  AccessPath choose_tree(KeyMatch key, Conditions for_indexes) const {
    std::optional<AccessPath> path;
    if (primary_key_.size() == 1 && !key.bounds.empty())
      path = choose_index(for_indexes, {}, &key.bounds);
    else if (key.columns == 0 || (key.columns != primary_key_.size() && key.columns != conjuncts_.size()))
      path = choose_index(for_indexes, {});
    return path ? *std::move(path) : make_table_path(std::move(key));
  }

  // The index that narrows the search most, if it does so more than `least`. `key_bounds` are those of the
  // primary key's only column: then it must narrow the search by them as well, behind other columns.
  std::optional<AccessPath> choose_index(Conditions conditions, IndexRank least,
                                         const std::vector<KeyBound>* key_bounds = nullptr) const {
    std::optional<AccessPath> best;
    for (const IndexDef& index : table_.indexes) {
      if (is_inverted(index.kind) || !covers_all_rows(index)) continue;
      KeyMatch match = match_index(index, conditions);
      const IndexRank rank{match.columns, !match.bounds.empty(), index.unique};
      if (!match.narrows() || rank <= least) continue;
      if (key_bounds != nullptr && !orders_by_key(index, match, *key_bounds)) continue;
      least = rank;
      best = make_path(AccessPath::IndexScan, &index, std::move(match));
    }
    return best;
  }

  static IndexRank rank_of(const AccessPath& path) {
    if (path.index == nullptr) return {};
    return {path.equal.size(), !path.bounds.empty(), path.index->unique};
  }

  KeyMatch match_index(const IndexDef& index, Conditions conditions) const {
    const auto* computed = std::get_if<StoredExpr>(&index.keys.front());
    if (computed == nullptr) return match_key(table_, plain_columns(index), conditions);
    KeyMatch match;
    if (auto value = find_expression_key(computed->expr, conjuncts_, table_, context_)) {
      match.columns = 1;
      match.ranges = {KeyRange::starting_with(encode_key_tuple({&*value, 1}))};
      match.equal.push_back(*std::move(value));
    }
    return match;
  }

  bool orders_by_key(const IndexDef& index, const KeyMatch& match,
                     const std::vector<KeyBound>& bounds) const {
    if (match.columns == 0 || match.columns >= index.keys.size()) return false;
    const auto* next = std::get_if<KeyColumn>(&index.keys[match.columns]);
    return next != nullptr && next->position == table_.primary_key.front() &&
           equal_bounds(match.bounds, bounds);
  }

  // Whether all rows that satisfy the WHERE are in a partial index.
  bool covers_all_rows(const IndexDef& index) const {
    if (!index.predicate) return true;
    const Expr& predicate = index.predicate->expr;
    const auto implies = [&](const Expr* conjunct) {
      return *conjunct == predicate || implies_not_null(*conjunct, predicate);
    };
    return where_ == predicate || std::ranges::any_of(conjuncts_, implies);
  }

  // A comparison is only true where no operand is NULL.
  static bool implies_not_null(const Expr& conjunct, const Expr& predicate) {
    const auto* not_null = predicate.as<IsNotNullExpr>();
    const auto* column = not_null != nullptr ? not_null->operand->as<ColumnExpr>() : nullptr;
    if (column == nullptr) return false;
    const auto is_column = [&](const Expr& expr) { return expr == *not_null->operand; };
    if (const auto* same = conjunct.as<IsNotNullExpr>()) return is_column(*same->operand);
    const auto* comparison = conjunct.as<BinaryExpr>();
    return comparison != nullptr && is_comparison(comparison->op) &&
           (is_column(*comparison->left) || is_column(*comparison->right));
  }

  // For a path between bounds of the primary key. The entries of an index that is not unique end with that
  // key, so one whose columns are all known serves the same bounds, in the same order.
  void look_for_narrower_index(AccessPath& path) const {
    if (primary_key_.size() != 1 || path.bounds.empty() || !follows_key_order(path, table_)) return;
    for (const IndexDef& index : table_.indexes) {
      if (is_inverted(index.kind) || index.unique || !covers_all_rows(index)) continue;
      std::vector<KeyColumn> columns = plain_columns(index);
      if (columns.size() <= path.equal.size()) continue;
      columns.push_back(primary_key_.front());
      KeyMatch match = match_key(table_, columns, conditions_);
      if (match.equal.size() == index.keys.size() && !match.bounds.empty())
        path = make_path(AccessPath::IndexScan, &index, std::move(match));
    }
  }

  void look_for_inverted_index(AccessPath& path) const {
    for (const Expr* conjunct : conjuncts_) {
      auto lookup = find_inverted_lookup(*conjunct, table_, context_);
      if (!lookup) continue;
      path.kind = AccessPath::InvertedScan;
      path.index = lookup->index;
      path.terms = std::move(lookup->terms);
      path.positional_query = std::move(lookup->positional_query);
      path.answers_where = lookup->is_exact && conjuncts_.size() == 1;
      return;
    }
  }

  const TableSchema& table_;
  const Expr& where_;
  const StatementContext& context_;
  const std::vector<const Expr*>& conjuncts_;
  const std::vector<ColumnCondition> conditions_;
  const std::optional<size_t> all_conditions_;
  const std::vector<KeyColumn> primary_key_;
};

}  // namespace

AccessPath plan_table_access(const TableSchema& table, const Expr* where, const StatementContext& context) {
  if (where == nullptr) return {};
  return plan_table_access(table, WhereParts(*where, table, SuppliedRows::of(context)), context);
}

AccessPath plan_table_access(const TableSchema& table, const WhereParts& where,
                             const StatementContext& context) {
  return AccessPlanner(table, where, context).plan();
}

std::vector<AccessPath> plan_all_paths(const TableSchema& table, const WhereParts* where,
                                       const StatementContext& context) {
  if (where != nullptr) return AccessPlanner(table, *where, context).plan_all();
  std::vector<AccessPath> paths(1);
  for (const IndexDef& index : table.indexes)
    if (index.is_plain())
      paths.push_back({.kind = AccessPath::IndexScan, .index = &index, .answers_where = true});
  return paths;
}

bool leads_to_all_rows(const AccessPath& path) {
  return path.kind == AccessPath::FullScan && path.bounds.empty();
}

bool follows_key_order(const AccessPath& path, const TableSchema& table) {
  if (path.kind != AccessPath::IndexScan || path.keeps_key_order) return true;
  if (path.ranges.size() > 1) return false;
  // Among equal entries of an index the rows' keys decide. Before them, only the columns of these keys may.
  const std::vector<IndexKey>& keys = path.index->keys;
  size_t next = 0;
  for (size_t i = path.equal.size(); i < keys.size() && next < table.primary_key.size(); ++i, ++next)
    if (keys[i] != IndexKey(KeyColumn{table.primary_key[next], Collation::Binary})) return false;
  return true;
}

AccessPath plan_described_access(const TableSchema& table, const Expr* where,
                                 const StatementContext& context) {
  if (where == nullptr) return {};
  const WhereParts parts(*where, table, SuppliedRows::of(context));
  return AccessPlanner(table, parts, context).plan_described();
}

}  // namespace vorlane
