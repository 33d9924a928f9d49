#include "sql/planner/access_planner.h"

#include <algorithm>
#include <compare>
#include <functional>
#include <iterator>

#include "base/sort.h"
#include "sql/planner/expression_key.h"
#include "sql/planner/indexed_search.h"
#include "sql/planner/safe_condition.h"
#include "sql/planner/simple_condition.h"
#include "sql/planner/table_columns.h"
#include "sql/value/compare.h"

namespace vorlane {
namespace {

// How many conditions the tests make, if all their constants can be worked out.
size_t count_conditions(std::span<const ColumnTest> tests) {
  const auto has_two = [](const ColumnTest& test) { return test.conjunct->as<BetweenExpr>() != nullptr; };
  return tests.size() + std::ranges::count_if(tests, has_two);
}

bool are_about(std::span<const KeyColumn> columns, std::span<const ColumnCondition> conditions) {
  return std::ranges::any_of(conditions, [&](const ColumnCondition& condition) {
    return std::ranges::count(columns, condition.column, &KeyColumn::position) > 0;
  });
}

// The ranges without overlaps, ascending.
std::vector<KeyRange> unite(std::vector<KeyRange> ranges, const CancelFlag* cancel) {
  stable_sort_by_moving(
      ranges, [](const KeyRange& a, const KeyRange& b) { return a.begin < b.begin; }, cancel);
  std::vector<KeyRange> united;
  for (KeyRange& range : ranges) {
    if (united.empty() || (!united.back().end.empty() && united.back().end < range.begin)) {
      united.push_back(std::move(range));
      continue;
    }
    std::string& end = united.back().end;
    if (!end.empty() && (range.end.empty() || range.end > end)) end = std::move(range.end);
  }
  return united;
}

bool equal_bounds(const std::vector<KeyBound>& a, const std::vector<KeyBound>& b) {
  return std::ranges::equal(a, b, [](const KeyBound& x, const KeyBound& y) {
    return x.op == y.op && values_equal(x.value, y.value);
  });
}

// A comparison is only true where no operand is NULL.
bool implies_not_null(const Expr& conjunct, const Expr& predicate) {
  const auto* not_null = predicate.as<IsNotNullExpr>();
  const auto* column = not_null != nullptr ? not_null->operand->as<ColumnExpr>() : nullptr;
  if (column == nullptr) return false;
  const auto is_column = [&](const Expr& expr) { return expr == *not_null->operand; };
  if (const auto* same = conjunct.as<IsNotNullExpr>()) return is_column(*same->operand);
  const auto* comparison = conjunct.as<BinaryExpr>();
  return comparison != nullptr && is_comparison(comparison->op) &&
         (is_column(*comparison->left) || is_column(*comparison->right));
}

}  // namespace

TreeKeys::TreeKeys(const TableSchema& table) {
  for (const ColumnPosition position : table.primary_key) {
    const TableColumn& column = table.columns[position];
    const bool is_bytewise = column.comparison_collation() == Collation::Binary;
    primary.push_back({position, is_bytewise ? column.collation : Collation::Binary});
  }
  for (const IndexDef& index : table.indexes) {
    OfIndex& keys = indexes.emplace_back();
    const auto is_computed = [](const IndexKey& key) { return std::holds_alternative<StoredExpr>(key); };
    if (std::ranges::any_of(index.keys, is_computed)) continue;
    for (const IndexKey& key : index.keys) keys.columns.push_back(std::get<KeyColumn>(key));
    keys.own = keys.columns.size();
    keys.columns.insert(keys.columns.end(), primary.begin(), primary.end());
    if (!is_inverted(index.kind) && has_entries(index.kind))
      keys.in_entry = index.unique ? keys.own : keys.columns.size();
  }
}

const TreeKeys& TreeKeys::of(const TableSchema& table) { return table.attachments.get<TreeKeys>(table); }

// How much an index narrows the search. Of equals, the first one stays.
struct AccessPlanner::IndexRank {
  size_t columns = 0;
  bool has_bounds = false;
  bool unique = false;
  auto operator<=>(const IndexRank&) const = default;
};

// A path whose keys are not yet encoded.
struct AccessPlanner::Choice {
  const IndexDef* index;  // null: the table
  KeyMatch match;
};

AccessPlanner::AccessPlanner(const TableSchema& table, const TreeKeys& keys, const WhereParts& where,
                             const StatementContext& context)
    : table_(table),
      keys_(keys),
      where_(where),
      context_(context),
      conditions_(find_column_conditions(where.tests, table, context)),
      cases_(find_cases()) {}

std::vector<AccessPlanner::Case> AccessPlanner::find_cases() const {
  std::vector<Case> cases;
  for (const WhereCase& one : where_.cases) {
    std::vector<ColumnCondition> conditions = find_column_conditions(one.tests, table_, context_);
    const bool says_all = one.says_all && conditions.size() == count_conditions(one.tests);
    cases.push_back({std::move(conditions), says_all});
  }
  return cases;
}

void AccessPlanner::forget_longer_lists(size_t members) {
  std::erase_if(conditions_,
                [&](const ColumnCondition& condition) { return condition.values().size() > members; });
}

AccessPath AccessPlanner::plan() const {
  if (std::ranges::any_of(conditions_, &ColumnCondition::is_never_true) ||
      let_none_pass(where_.constants, context_))
    return {.kind = AccessPath::PkLookup, .ranges = {}, .answered = Answered::all()};
  AccessPath path = choose_by_form();
  for (size_t i = 0; i < where_.conjuncts.size() && leads_to_all_rows(path); ++i)
    if (auto search = through_postings(*where_.conjuncts[i])) path = *std::move(search);
  if (path.kind == AccessPath::IndexScan) look_for_narrower_index(path);
  path = leave_to_cases(std::move(path));
  const bool is_described = conditions_.empty() || conditions_.back().form == ColumnCondition::Comparison;
  if (!is_described && !table_.indexes.empty()) take_described_order(path);
  return path;
}

AccessPath AccessPlanner::plan_described() const {
  return choose(conditions_up_to(ColumnCondition::Between), conditions_up_to(ColumnCondition::Comparison));
}

bool AccessPlanner::may_fail() const {
  return where_.may_fail &&
         !is_safe_condition(bind_to_run(where_.where, table_, context_), known_columns(table_));
}

std::optional<Expr> AccessPlanner::find_safe_part_of(const Expr& part) const {
  return find_safe_part(bind_to_run(part, table_, context_), known_columns(table_));
}

AccessPath AccessPlanner::plan_part(const Expr& part) const {
  const WhereParts parts(part, table_, SuppliedRows::of(context_));
  return AccessPlanner(table_, keys_, parts, context_).plan();
}

AccessPath AccessPlanner::through_table() const {
  return leave_to_cases(make_path({nullptr, match_key(table_, keys_.primary, conditions_, context_.cancel)}));
}

AccessPath AccessPlanner::through_index(const IndexDef& index) const {
  return make_path({&index, match_index(index, conditions_)});
}

std::optional<AccessPath> AccessPlanner::through_entries(const IndexDef& index) const {
  const std::span<const KeyColumn> columns = keys_of(index).entry_columns();
  if (columns.empty() || !covers_all_rows(index)) return std::nullopt;
  return leave_to_cases(make_path({&index, match_key(table_, columns, conditions_, context_.cancel)}));
}

std::optional<AccessPath> AccessPlanner::through_postings(const Expr& conjunct) const {
  auto path = plan_search(conjunct, table_, context_);
  if (!path) return std::nullopt;
  const KeyMatch match = match_key(table_, keys_.primary, conditions_, context_.cancel);
  path->ranges = match.ranges(context_.cancel);
  if (answers_searches(*path->index) && says_all(match.conditions, 1)) path->answered = Answered::all();
  return path;
}

const TreeKeys::OfIndex& AccessPlanner::keys_of(const IndexDef& index) const noexcept {
  return keys_.indexes[&index - table_.indexes.data()];
}

AccessPlanner::Conditions AccessPlanner::conditions_up_to(ColumnCondition::Form form) const {
  return {conditions_.begin(), std::ranges::upper_bound(conditions_, form, {}, &ColumnCondition::form)};
}

// Whether so many conditions and so many other parts are all that the WHERE says.
bool AccessPlanner::says_all(size_t conditions, size_t others) const {
  return where_.tests.size() + others == where_.conjuncts.size() &&
         conditions == count_conditions(where_.tests);
}

AccessPath AccessPlanner::make_path(Choice choice) const {
  KeyMatch& match = choice.match;
  AccessPath::Kind kind = match.columns() > 0 ? AccessPath::PkPrefix : AccessPath::FullScan;
  if (keys_.primary.size() == 1 && !match.bounds.empty()) kind = AccessPath::PkRange;
  if (match.columns() == keys_.primary.size()) kind = AccessPath::PkLookup;
  std::vector<KeyRange> ranges = match.ranges(context_.cancel);
  AccessPath path{.kind = choice.index != nullptr ? AccessPath::IndexScan : kind,
                  .index = choice.index,
                  .equal = std::move(match.equal),
                  .bounds = std::move(match.bounds),
                  .ranges = std::move(ranges),
                  .answered = says_all(match.conditions, 0) ? Answered::all() : Answered()};
  if (path.kind == AccessPath::IndexScan) ask_inverted_index(path, match.conditions);
  return path;
}

// An inverted index tells which rows on the path a search can find. It is asked for each of them, so it must
// not begin with sorting.
void AccessPlanner::ask_inverted_index(AccessPath& path, size_t conditions) const {
  for (const Expr* conjunct : where_.conjuncts) {
    auto search = plan_search(*conjunct, table_, context_);
    if (!search || !search->comes_first || has_beginning(search->terms)) continue;
    path.inverted_index = search->index;
    path.terms = std::move(search->terms);
    const bool is_all = answers_searches(*search->index) && says_all(conditions, 1);
    path.answered = is_all ? Answered::all() : std::move(search->answered);
    return;
  }
}

// Of the keys on a path, only those for which one of the cases can be true. The path stays as it is where
// they tell nothing of its tree.
AccessPath AccessPlanner::leave_to_cases(AccessPath path) const {
  if (cases_.empty() || path.answered.is_all() || path.kind == AccessPath::InvertedScan) return path;
  const std::span<const KeyColumn> columns =
      path.index != nullptr ? keys_of(*path.index).entry_columns() : keys_.primary;
  std::vector<KeyRange> ranges;
  bool are_keys = path.index == nullptr, say_all = conditions_.size() == count_conditions(where_.tests);
  for (const Case& one : cases_) {
    if (std::ranges::any_of(one.conditions, &ColumnCondition::is_never_true)) continue;
    if (!are_about(columns, one.conditions)) return path;
    std::vector<ColumnCondition> conditions = conditions_;
    conditions.insert(conditions.end(), one.conditions.begin(), one.conditions.end());
    const KeyMatch match = match_key(table_, columns, conditions, context_.cancel);
    std::vector<KeyRange> own = match.ranges(context_.cancel);
    if (own == path.ranges || ranges.size() + own.size() > cases_.size() + kMostCombinedKeys) return path;
    std::ranges::move(own, std::back_inserter(ranges));
    are_keys &= match.columns() == columns.size();
    say_all &= one.says_all && match.conditions == conditions.size();
  }
  if (are_keys) path.kind = AccessPath::PkLookup;
  path.ranges = unite(std::move(ranges), context_.cancel);
  if (say_all) path.answered = Answered::all();
  return path;
}

AccessPath AccessPlanner::choose(Conditions for_table, Conditions for_indexes) const {
  KeyMatch key = match_key(table_, keys_.primary, for_table, context_.cancel);
  const size_t columns = key.columns(), known_key_columns = key.equal.size();
  std::optional<Choice> index;
  if (keys_.primary.size() == 1 && !key.bounds.empty())
    index = choose_index(for_indexes, {}, &key.bounds);
  else if (columns == 0 || (columns != keys_.primary.size() && columns != where_.conjuncts.size()))
    index = choose_index(for_indexes, {});
  AccessPath path = make_path(index ? *std::move(index) : Choice{nullptr, std::move(key)});
  path.known_key_columns = known_key_columns;
  return path;
}

// An index is chosen by its comparisons, and gives way to one that other conditions narrow more.
AccessPath AccessPlanner::choose_by_form() const {
  const Conditions comparisons = conditions_up_to(ColumnCondition::Comparison);
  AccessPath path = choose(conditions_, comparisons);
  if (comparisons.size() == conditions_.size() || (path.index == nullptr && !leads_to_all_rows(path)))
    return path;
  const IndexRank rank{path.equal.size(), !path.bounds.empty(), path.index != nullptr && path.index->unique};
  std::optional<Choice> better = choose_index(conditions_, rank);
  if (!better) return path;
  AccessPath narrower = make_path(*std::move(better));
  narrower.known_key_columns = path.known_key_columns;
  return narrower;
}

// The index that narrows the search most, if it does so more than `least`. `key_bounds` are those of the
// primary key's only column: then it must narrow the search by them as well, behind other columns.
std::optional<AccessPlanner::Choice> AccessPlanner::choose_index(
    Conditions conditions, IndexRank least, const std::vector<KeyBound>* key_bounds) const {
  std::optional<Choice> best;
  for (const IndexDef& index : table_.indexes) {
    if (is_inverted(index.kind) || (key_bounds != nullptr && index.keys.size() < 2) ||
        !covers_all_rows(index))
      continue;
    KeyMatch match = match_index(index, conditions);
    const IndexRank rank{match.columns(), !match.bounds.empty(), index.unique};
    if (!match.narrows() || rank <= least) continue;
    if (key_bounds != nullptr && !orders_by_key(index, match, *key_bounds)) continue;
    least = rank;
    best = Choice{&index, std::move(match)};
  }
  return best;
}

KeyMatch AccessPlanner::match_index(const IndexDef& index, Conditions conditions) const {
  const auto* computed = std::get_if<StoredExpr>(&index.keys.front());
  if (computed == nullptr)
    return match_key(table_, keys_of(index).own_columns(), conditions, context_.cancel);
  KeyMatch match;
  if (auto value = find_expression_key(computed->expr, where_.conjuncts, table_, context_))
    match.equal.push_back(*std::move(value));
  return match;
}

bool AccessPlanner::orders_by_key(const IndexDef& index, const KeyMatch& match,
                                  const std::vector<KeyBound>& bounds) const {
  if (match.columns() == 0 || match.columns() >= index.keys.size()) return false;
  const auto* next = std::get_if<KeyColumn>(&index.keys[match.columns()]);
  return next != nullptr && next->position == table_.primary_key.front() &&
         equal_bounds(match.bounds, bounds);
}

// Whether all rows that satisfy the WHERE are in the index.
bool AccessPlanner::covers_all_rows(const IndexDef& index) const {
  if (!index.is_current()) return false;
  if (!index.predicate) return true;
  const Expr& predicate = index.predicate->expr;
  const auto implies = [&](const Expr* conjunct) {
    return *conjunct == predicate || implies_not_null(*conjunct, predicate);
  };
  return where_.where == predicate || std::ranges::any_of(where_.conjuncts, implies);
}

// For a path between bounds of the primary key. The entries of an index that is not unique end with that key,
// so one whose columns are all known serves the same bounds, in the same order.
void AccessPlanner::look_for_narrower_index(AccessPath& path) const {
  if (keys_.primary.size() != 1 || path.bounds.empty() || !follows_key_order(path, table_)) return;
  for (const IndexDef& index : table_.indexes) {
    if (index.unique || index.keys.size() <= path.equal.size()) continue;
    std::optional<AccessPath> narrower = through_entries(index);
    if (narrower && narrower->equal.size() == index.keys.size() && !narrower->bounds.empty())
      path = *std::move(narrower);
  }
}

void AccessPlanner::take_described_order(AccessPath& path) const {
  const AccessPath described = plan_described();
  const bool has_one_row = path.kind == AccessPath::PkLookup && path.ranges.size() <= 1;
  if (follows_key_order(described, table_))
    path.keeps_key_order = path.kind == AccessPath::IndexScan && !follows_key_order(path, table_);
  else if (path.index != described.index && !has_one_row)
    path.ordering_index = described.index;
}

}  // namespace vorlane
