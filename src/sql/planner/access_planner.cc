#include "sql/planner/access_planner.h"

#include <algorithm>
#include <compare>
#include <iterator>

#include "base/sort.h"
#include "sql/encoding/key_codec.h"
#include "sql/eval/bind_names.h"
#include "sql/planner/indexed_search.h"
#include "sql/planner/safe_condition.h"
#include "sql/planner/simple_condition.h"
#include "sql/planner/table_columns.h"
#include "sql/schema/table_scope.h"
#include "sql/tree/expr_traits.h"
#include "sql/tree/walk.h"
#include "sql/value/compare.h"

namespace vorlane {
namespace {

// How many conditions the tests make, if all their constants can be worked out. The two of a LIKE do not say
// all of it.
size_t count_conditions(std::span<const ColumnTest> tests) {
  size_t conditions = 0;
  for (const ColumnTest& test : tests)
    conditions += test.conjunct->as<LikeExpr>() ? 3 : test.conjunct->as<BetweenExpr>() ? 2 : 1;
  return conditions;
}

bool are_about(std::span<const ColumnPosition> columns, std::span<const ColumnCondition> conditions) {
  return std::ranges::any_of(conditions, [&](const ColumnCondition& condition) {
    return std::ranges::count(columns, condition.column) > 0;
  });
}

// Whether a column would have two values.
bool contradict(const TreeKeys& keys, const ColumnCondition& a, const ColumnCondition& b) {
  const auto key_of = [&](const ColumnCondition& condition) -> std::optional<std::string> {
    if (condition.op != BinOp::Eq || condition.values().size() != 1) return std::nullopt;
    const auto bound = find_key_bound(keys.column(condition.column), BinOp::Eq, condition.values().front());
    return bound ? std::optional(encode_key_tuple({&bound->value, 1})) : std::nullopt;
  };
  if (a.column != b.column) return false;
  const auto key = key_of(a), other = key_of(b);
  return key && other && key != other;
}

bool rule_out_all_rows(const TreeKeys& keys, std::span<const ColumnCondition> conditions) {
  for (auto one = conditions.begin(); one != conditions.end(); ++one)
    if (one->is_never_true() || std::any_of(conditions.begin(), one,
                                            [&](const auto& other) { return contradict(keys, *one, other); }))
      return true;
  return false;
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

// What a condition compares: it is true for no NULL there.
std::vector<const Expr*> find_compared(const Expr& condition) {
  if (const auto* comparison = condition.as<BinaryExpr>(); comparison && is_comparison(comparison->op))
    return {&*comparison->left, &*comparison->right};
  if (const auto* between = condition.as<BetweenExpr>()) return {&*between->operand};
  if (const auto* like = condition.as<LikeExpr>()) return {&*like->operand};
  if (const auto* list = condition.as<InListExpr>(); list && !list->negated) return {&*list->operand};
  if (const auto* set = condition.as<InSetExpr>(); set && !set->negated) return {&*set->operand};
  return {};
}

// Whether a part of a WHERE is true only where one of a predicate is.
bool implies(const Expr& part, const Expr& predicate) {
  const auto* not_null = predicate.as<IsNotNullExpr>();
  const auto is_tested = [&](const Expr* compared) { return *compared == *not_null->operand; };
  return part == predicate || (not_null != nullptr && std::ranges::any_of(find_compared(part), is_tested));
}

// The same as EXPLAIN knows it: that a column is not NULL follows from a comparison.
bool implies_as_described(const Expr& part, const Expr& predicate) {
  const auto* not_null = predicate.as<IsNotNullExpr>();
  return part == predicate || (not_null != nullptr && is_name(*not_null->operand) && part.as<BinaryExpr>() &&
                               implies(part, predicate));
}

}  // namespace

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

AccessPlanner::AccessPlanner(const WhereParts& where, const StatementContext& context)
    : table_(where.keys.table()),
      keys_(where.keys),
      where_(where),
      context_(context),
      conditions_(find_column_conditions(where.tests, where.keys, context)),
      cases_(find_cases()) {}

std::vector<AccessPlanner::Case> AccessPlanner::find_cases() const {
  std::vector<Case> cases;
  for (const WhereCase& one : where_.cases) {
    std::vector<ColumnCondition> conditions = find_column_conditions(one.tests, keys_, context_);
    const bool says_all = one.says_all && conditions.size() == count_conditions(one.tests);
    cases.push_back({std::move(conditions), says_all});
  }
  return cases;
}

size_t AccessPlanner::count_listed() const {
  size_t values = 0;
  for (const ColumnCondition& condition : conditions_)
    if (condition.values().size() > 1) values += condition.values().size();
  return values;
}

void AccessPlanner::forget_longer_lists(size_t members) {
  std::erase_if(conditions_,
                [&](const ColumnCondition& condition) { return condition.values().size() > members; });
}

AccessPath AccessPlanner::plan() const {
  if (rule_out_all_rows(keys_, conditions_) || let_none_pass(where_.constants, context_))
    return {.kind = AccessPath::PkLookup, .ranges = {}, .answered = Answered::all()};
  AccessPath path = choose_by_form();
  for (size_t i = 0; i < where_.conjuncts.size() && leads_to_all_rows(path); ++i)
    if (auto search = through_postings(*where_.conjuncts[i])) path = *std::move(search);
  if (path.kind == AccessPath::IndexScan) look_for_narrower_index(path);
  path = leave_to_cases(std::move(path));
  if (!is_described() && !table_.indexes.empty()) take_described_order(path);
  return path;
}

AccessPath AccessPlanner::plan_described() const {
  return choose(conditions_up_to(ColumnCondition::Between));
}

const std::vector<AccessPlanner::Part>& AccessPlanner::parts() const {
  if (!parts_) {
    parts_.emplace();
    const std::vector<KnownColumn> known = known_columns(table_);
    for (const Expr* part : where_.conjuncts) {
      Expr condition = bind_to_run(*part, table_, context_);
      const bool is_safe = is_safe_condition(condition, known);
      parts_->push_back({*part, std::move(condition), is_safe});
    }
  }
  return *parts_;
}

std::optional<Expr> AccessPlanner::find_safe_part_of(const Expr& part) const {
  return find_safe_part(bind_to_run(part, table_, context_), known_columns(table_));
}

AccessPath AccessPlanner::plan_part(const Expr& part) const {
  const WhereParts parts(part, table_, SuppliedRows::of(context_));
  return AccessPlanner(parts, context_).plan();
}

AccessPath AccessPlanner::through_table() const {
  return leave_to_cases(
      make_path({nullptr, match_key(keys_, keys_.primary(), conditions_, context_.cancel)}));
}

AccessPath AccessPlanner::through_index(const IndexDef& index) const {
  const TreeKeys::OfIndex& keys = keys_.of_index(index);
  const auto columns = has_all_hits(index) ? keys.own_columns() : keys.described_columns();
  return make_path({&index, match_key(keys_, columns, conditions_, context_.cancel)});
}

std::optional<AccessPath> AccessPlanner::through_entries(const IndexDef& index) const {
  const std::span<const ColumnPosition> columns = keys_.of_index(index).entry_columns();
  if (columns.empty() || !has_all_hits(index)) return std::nullopt;
  return leave_to_cases(make_path({&index, match_key(keys_, columns, conditions_, context_.cancel)}));
}

std::optional<AccessPath> AccessPlanner::through_postings(const Expr& conjunct) const {
  auto path = plan_search(conjunct, table_, context_);
  if (!path) return std::nullopt;
  const KeyMatch match = match_key(keys_, keys_.primary(), conditions_, context_.cancel);
  path->ranges = match.ranges(context_.cancel);
  if (answers_searches(*path->index) && says_all(match.conditions, 1)) path->answered = Answered::all();
  return path;
}

AccessPlanner::Conditions AccessPlanner::conditions_up_to(ColumnCondition::Form form) const {
  return {conditions_.begin(), std::ranges::upper_bound(conditions_, form, {}, &ColumnCondition::form)};
}

// Whether EXPLAIN knows all conditions.
bool AccessPlanner::is_described() const {
  return std::ranges::all_of(conditions_, [&](const ColumnCondition& condition) {
    return condition.form == ColumnCondition::Comparison && keys_.is_of_table(condition.column);
  });
}

// Whether so many conditions and so many other parts are all that the WHERE says.
bool AccessPlanner::says_all(size_t conditions, size_t others) const {
  return where_.tests.size() + others == where_.conjuncts.size() &&
         conditions == count_conditions(where_.tests);
}

// The same for keys that match and the predicate of their index.
bool AccessPlanner::says_all(const IndexDef& index, const KeyMatch& match) const {
  const TreeKeys::OfIndex& keys = keys_.of_index(index);
  if (keys.predicate.empty()) return says_all(match.conditions, 0);
  const auto matched = keys.entry_columns().first(match.columns() + !match.bounds.empty());
  size_t conditions = match.conditions, others = 0;
  for (const Part& part : parts()) {
    if (std::ranges::count(keys.predicate, part.condition) == 0) continue;
    const auto test = std::ranges::find(where_.tests, &part.written, &ColumnTest::conjunct);
    if (test == where_.tests.end())
      ++others;
    else if (std::ranges::count(matched, test->column) == 0)
      conditions += count_conditions({&*test, 1});
  }
  return says_all(conditions, others);
}

AccessPath AccessPlanner::make_path(Choice choice) const {
  KeyMatch& match = choice.match;
  AccessPath::Kind kind = match.columns() > 0 ? AccessPath::PkPrefix : AccessPath::FullScan;
  if (keys_.primary().size() == 1 && !match.bounds.empty()) kind = AccessPath::PkRange;
  if (match.columns() == keys_.primary().size()) kind = AccessPath::PkLookup;
  const bool is_all =
      choice.index != nullptr ? says_all(*choice.index, match) : says_all(match.conditions, 0);
  std::vector<KeyRange> ranges = match.ranges(context_.cancel);
  AccessPath path{.kind = choice.index != nullptr ? AccessPath::IndexScan : kind,
                  .index = choice.index,
                  .equal = std::move(match.equal),
                  .bounds = std::move(match.bounds),
                  .ranges = std::move(ranges),
                  .answered = is_all ? Answered::all() : Answered()};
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
  const std::span<const ColumnPosition> columns =
      path.index != nullptr ? keys_.of_index(*path.index).entry_columns() : keys_.primary();
  std::vector<KeyRange> ranges;
  bool are_keys = path.index == nullptr, say_all = conditions_.size() == count_conditions(where_.tests);
  for (const Case& one : cases_) {
    if (rule_out_all_rows(keys_, one.conditions)) continue;
    if (!are_about(columns, one.conditions)) return path;
    std::vector<ColumnCondition> conditions = conditions_;
    conditions.insert(conditions.end(), one.conditions.begin(), one.conditions.end());
    const KeyMatch match = match_key(keys_, columns, conditions, context_.cancel);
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

// The path that EXPLAIN names, if these are the conditions that it knows.
AccessPath AccessPlanner::choose(Conditions for_table) const {
  KeyMatch key = match_key(keys_, keys_.primary(), for_table, context_.cancel);
  const size_t columns = key.columns(), known_key_columns = key.equal.size();
  std::optional<Choice> index;
  if (keys_.primary().size() == 1 && !key.bounds.empty())
    index = choose_index(&AccessPlanner::match_as_described, {}, &key.bounds);
  else if (columns == 0 || (columns != keys_.primary().size() && columns != where_.conjuncts.size()))
    index = choose_index(&AccessPlanner::match_as_described, {});
  AccessPath path = make_path(index ? *std::move(index) : Choice{nullptr, std::move(key)});
  path.known_key_columns = known_key_columns;
  return path;
}

// An index is chosen by its comparisons, and gives way to one that other conditions narrow more.
AccessPath AccessPlanner::choose_by_form() const {
  AccessPath path = choose(conditions_);
  if (is_described() || (path.index == nullptr && !leads_to_all_rows(path))) return path;
  const IndexRank rank{path.equal.size(), !path.bounds.empty(), path.index != nullptr && path.index->unique};
  std::optional<Choice> better = choose_index(&AccessPlanner::match_index, rank);
  if (!better) return path;
  AccessPath narrower = make_path(*std::move(better));
  narrower.known_key_columns = path.known_key_columns;
  return narrower;
}

// The index that narrows the search most, if it does so more than `least`. `key_bounds` are those of the
// primary key's only column: then it must narrow the search by them as well, behind other columns.
std::optional<AccessPlanner::Choice> AccessPlanner::choose_index(
    MatchIndex match_index, IndexRank least, const std::vector<KeyBound>* key_bounds) const {
  std::optional<Choice> best;
  for (const IndexDef& index : table_.indexes) {
    if (is_inverted(index.kind) || (key_bounds != nullptr && index.keys.size() < 2)) continue;
    std::optional<KeyMatch> match = (this->*match_index)(index);
    if (!match || !match->narrows()) continue;
    const IndexRank rank{match->columns(), !match->bounds.empty(), index.unique};
    if (rank <= least) continue;
    if (key_bounds != nullptr && !orders_by_key(index, *match, *key_bounds)) continue;
    least = rank;
    best = Choice{&index, *std::move(match)};
  }
  return best;
}

// EXPLAIN recognises a predicate by the names in it.
std::optional<KeyMatch> AccessPlanner::match_as_described(const IndexDef& index) const {
  const auto is_implied = [&](const Expr& predicate) {
    return where_.where == predicate || std::ranges::any_of(where_.conjuncts, [&](const Expr* part) {
             return implies_as_described(*part, predicate);
           });
  };
  if (!index.is_current() || (index.predicate && !is_implied(index.predicate->expr))) return std::nullopt;
  return match_key(keys_, keys_.of_index(index).described_columns(),
                   conditions_up_to(ColumnCondition::Comparison), context_.cancel);
}

std::optional<KeyMatch> AccessPlanner::match_index(const IndexDef& index) const {
  if (!has_all_hits(index)) return std::nullopt;
  return match_key(keys_, keys_.of_index(index).own_columns(), conditions_up_to(ColumnCondition::Other),
                   context_.cancel);
}

bool AccessPlanner::orders_by_key(const IndexDef& index, const KeyMatch& match,
                                  const std::vector<KeyBound>& bounds) const {
  if (match.columns() == 0 || match.columns() >= index.keys.size()) return false;
  const auto* next = std::get_if<KeyColumn>(&index.keys[match.columns()]);
  return next != nullptr && next->position == table_.primary_key.front() &&
         equal_bounds(match.bounds, bounds);
}

// Whether all rows that satisfy the WHERE are in the index, and all for which a part fails that tells so.
bool AccessPlanner::has_all_hits(const IndexDef& index) const {
  const auto is_implied = [&](const Expr& predicate) {
    return std::ranges::any_of(parts(), [&](const Part& part) {
      return part.condition == predicate || (part.is_safe && implies(part.condition, predicate));
    });
  };
  return index.is_current() && std::ranges::all_of(keys_.of_index(index).predicate, is_implied);
}

// For a path between bounds of the primary key. The entries of an index that is not unique end with that key,
// so one whose columns are all known serves the same bounds, in the same order.
void AccessPlanner::look_for_narrower_index(AccessPath& path) const {
  if (keys_.primary().size() != 1 || path.bounds.empty() || !follows_key_order(path, table_)) return;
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
  else if (!lies_like(path, *described.index) && !has_one_row)
    path.ordering_index = described.index;
}

}  // namespace vorlane
