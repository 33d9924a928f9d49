#pragma once

#include <optional>
#include <span>
#include <vector>

#include "sql/planner/access_path.h"
#include "sql/planner/key_match.h"

namespace vorlane {

// The columns by which the trees of a table lie. Made once and kept with the schema.
struct TreeKeys {
  struct OfIndex {
    // Those of the index, and behind them those of the primary key. None when one of its keys is computed.
    std::vector<KeyColumn> columns;
    size_t own = 0;       // so many are the index's
    size_t in_entry = 0;  // so many stand in the key of each entry: none but in a B-tree

    std::span<const KeyColumn> own_columns() const noexcept { return {columns.data(), own}; }
    std::span<const KeyColumn> entry_columns() const noexcept { return {columns.data(), in_entry}; }
  };

  explicit TreeKeys(const TableSchema& table);
  static const TreeKeys& of(const TableSchema& table);

  // A column whose equal values can have different bytes there has another collation than the key, which is
  // as good as no condition on it.
  std::vector<KeyColumn> primary;
  std::vector<OfIndex> indexes;  // in the order of the table's
};

// Makes ranges of keys of what a WHERE says about columns in one run. With the key (id) and an index on
// (a, b):
//
//   before  WHERE a IN (1, 2) AND b > 5 AND c LIKE 'x%'
//   after   of the index, what lies behind (1, 5) and begins with 1, and behind (2, 5) and begins with 2
//
//   before  WHERE a < 5 OR (a = 5 AND b < 7)
//   after   of the index, what lies before (5, 7)
//
// Unless the ranges say all of it, the whole WHERE is still tested on the rows that they lead to. What it is
// given outlives it.
class AccessPlanner {
 public:
  AccessPlanner(const TableSchema& table, const TreeKeys& keys, const WhereParts& where,
                const StatementContext& context);

  const TableSchema& table() const noexcept { return table_; }
  const WhereParts& where() const noexcept { return where_; }

  // These two are `plan_table_access` and `plan_described_access`.
  AccessPath plan() const;
  AccessPath plan_described() const;

  // From now on, lists with more members than these lead to no keys.
  void forget_longer_lists(size_t members);

  // Whether the WHERE may fail for some row, with the constants of this run.
  bool may_fail() const;
  // Of a part of it, what is tested before that which may.
  std::optional<Expr> find_safe_part_of(const Expr& part) const;

  // The path of a part of an OR.
  AccessPath plan_part(const Expr& part) const;

  AccessPath through_table() const;
  AccessPath through_index(const IndexDef& index) const;
  // By the whole keys of its entries, be it all of them. Nothing unless it is a B-tree over plain columns
  // that has all rows which satisfy the WHERE.
  std::optional<AccessPath> through_entries(const IndexDef& index) const;
  // By the postings that a part of the WHERE asks for, as far as their rows have keys that satisfy the rest.
  // Nothing when it is no search, or no index answers it.
  std::optional<AccessPath> through_postings(const Expr& conjunct) const;

 private:
  using Conditions = std::span<const ColumnCondition>;
  struct IndexRank;
  struct Choice;

  // What one case of the WHERE says, beside the conditions that hold in all.
  struct Case {
    std::vector<ColumnCondition> conditions;
    bool says_all = true;
  };

  std::vector<Case> find_cases() const;
  const TreeKeys::OfIndex& keys_of(const IndexDef& index) const noexcept;
  Conditions conditions_up_to(ColumnCondition::Form form) const;
  bool says_all(size_t conditions, size_t others) const;
  AccessPath make_path(Choice choice) const;
  void ask_inverted_index(AccessPath& path, size_t conditions) const;
  AccessPath leave_to_cases(AccessPath path) const;
  AccessPath choose(Conditions for_table, Conditions for_indexes) const;
  AccessPath choose_by_form() const;
  std::optional<Choice> choose_index(Conditions conditions, IndexRank least,
                                     const std::vector<KeyBound>* key_bounds = nullptr) const;
  KeyMatch match_index(const IndexDef& index, Conditions conditions) const;
  bool orders_by_key(const IndexDef& index, const KeyMatch& match, const std::vector<KeyBound>& bounds) const;
  bool covers_all_rows(const IndexDef& index) const;
  void look_for_narrower_index(AccessPath& path) const;
  void take_described_order(AccessPath& path) const;

  const TableSchema& table_;
  const TreeKeys& keys_;
  const WhereParts& where_;
  const StatementContext& context_;
  std::vector<ColumnCondition> conditions_;
  std::vector<Case> cases_;  // one of them holds, unless the WHERE has none
};

}  // namespace vorlane
