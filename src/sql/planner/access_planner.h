#pragma once

#include <optional>
#include <span>
#include <vector>

#include "sql/planner/access_path.h"
#include "sql/planner/key_match.h"
#include "sql/planner/known_column.h"

namespace vorlane {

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
  AccessPlanner(const WhereParts& where, const StatementContext& context);

  const TableSchema& table() const noexcept { return table_; }
  const WhereParts& where() const noexcept { return where_; }

  // These two are `plan_table_access` and `plan_described_access`.
  AccessPath plan() const;
  AccessPath plan_described() const;

  // How many values lists have that may lead to keys.
  size_t count_listed() const;
  // From now on, lists with more members than these lead to no keys.
  void forget_longer_lists(size_t members);

  // Of a part of the WHERE, what is tested before that which may fail.
  std::optional<Expr> find_safe_part_of(const Expr& part) const;

  // The path of a part of an OR.
  AccessPath plan_part(const Expr& part) const;

  AccessPath through_table() const;
  AccessPath through_index(const IndexDef& index) const;
  // By the whole keys of its entries, be it all of them. Nothing unless it is a B-tree that has all rows
  // which satisfy the WHERE.
  std::optional<AccessPath> through_entries(const IndexDef& index) const;
  // By the postings that a part of the WHERE asks for, as far as their rows have keys that satisfy the rest.
  // Nothing when it is no search, or no index answers it.
  std::optional<AccessPath> through_postings(const Expr& conjunct) const;

 private:
  using Conditions = std::span<const ColumnCondition>;
  struct IndexRank;
  struct Choice;

  // What AND joins in the WHERE.
  struct Part {
    const Expr& written;
    Expr condition;  // the same with the constants of this run
    bool is_safe;    // so it is tested before what may fail
  };

  // What one case of the WHERE says, beside the conditions that hold in all.
  struct Case {
    std::vector<ColumnCondition> conditions;
    bool says_all = true;
  };

  std::vector<Case> find_cases() const;
  Conditions conditions_up_to(ColumnCondition::Form form) const;
  bool is_described() const;
  const std::vector<Part>& parts() const;
  bool says_all(size_t conditions, size_t others) const;
  bool says_all(const IndexDef& index, const KeyMatch& match) const;
  AccessPath make_path(Choice choice) const;
  void ask_inverted_index(AccessPath& path, size_t conditions) const;
  AccessPath leave_to_cases(AccessPath path) const;
  AccessPath choose(Conditions for_table) const;
  AccessPath choose_by_form() const;
  using MatchIndex = std::optional<KeyMatch> (AccessPlanner::*)(const IndexDef& index) const;
  std::optional<Choice> choose_index(MatchIndex match_index, IndexRank least,
                                     const std::vector<KeyBound>* key_bounds = nullptr) const;
  std::optional<KeyMatch> match_as_described(const IndexDef& index) const;
  std::optional<KeyMatch> match_index(const IndexDef& index) const;
  bool orders_by_key(const IndexDef& index, const KeyMatch& match, const std::vector<KeyBound>& bounds) const;
  bool has_all_hits(const IndexDef& index) const;
  void look_for_narrower_index(AccessPath& path) const;
  void take_described_order(AccessPath& path) const;

  const TableSchema& table_;
  const TreeKeys& keys_;
  const WhereParts& where_;
  const StatementContext& context_;
  std::vector<ColumnCondition> conditions_;
  std::vector<Case> cases_;  // one of them holds, unless the WHERE has none

  // Found when somebody asks.
  mutable std::optional<std::vector<Part>> parts_;
};

}  // namespace vorlane
