#include "sql/executor/subquery/kept_answers.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <numeric>
#include <utility>

#include "base/eager.h"
#include "sql/eval/operators.h"
#include "sql/executor/join/join_ranges.h"
#include "sql/executor/scan/choose_read.h"
#include "sql/executor/select/block.h"
#include "sql/executor/select/execute_select.h"
#include "sql/executor/select/plain_filter.h"
#include "sql/executor/subquery/joined_rows.h"
#include "sql/executor/subquery/outer_keys.h"
#include "sql/executor/subquery/prepared_select.h"
#include "sql/executor/subquery/tied_sources.h"
#include "sql/planner/block_plan.h"
#include "sql/planner/column_condition.h"
#include "sql/planner/costs.h"
#include "sql/planner/equalities.h"
#include "sql/planner/join_plan.h"
#include "sql/planner/output_columns.h"
#include "sql/planner/row_order.h"
#include "sql/planner/safe_condition.h"
#include "sql/planner/wanted_rows.h"
#include "sql/tree/expr_traits.h"
#include "sql/tree/walk.h"
#include "sql/value/compare.h"
#include "sql/value/sql_error.h"
#include "txn/turn.h"

namespace vorlane {
namespace {

// To join and sort a row takes as long as to read so many, unless it is long.
constexpr uint64_t kReadsPerSortedRow = 16, kBytesPerSortedRow = 128;

// Joined rows that come in another order are held until all of them are there: some 80 MB.
constexpr uint64_t kMostHeldPairs = 1 << 21;

// Where only the runs tie sources together, these are worth no second try before the runs have cost as much.
constexpr double kManyPairs = unless_eager(1 << 18, 4);

// Makes an equality of the one comparison that is none, and puts it behind the others. Gives the operator
// that it had, as if the value around the subquery stood on its right.
std::optional<BinOp> take_bound(std::vector<Expr>& compared) {
  const auto others = std::ranges::stable_partition(compared, as_equality);
  const bool is_only_one = others.size() == 1 && compared.size() > 1;
  auto* const bound = is_only_one ? others.front().as<BinaryExpr>() : nullptr;
  if (bound == nullptr || !is_comparison(bound->op)) return std::nullopt;
  const BinOp op = std::exchange(bound->op, BinOp::Eq);
  return any_expr(*bound->left, is_outer_value) ? mirrored(op) : op;
}

// Whether the least and the greatest of such values are so for a comparison with the other ones, too.
bool have_ends(ValueTag values, ValueTag others) noexcept {
  return (values == ValueTag::Text && others == ValueTag::Text) || JoinRanges::share_order(values, others);
}

// How many rows the answers take where only the runs tie sources together: all pairs of these. 0 where each
// run compares what is tied together. Of what is no table, nobody knows the rows.
double count_untied_pairs(const QueryContext& queries, const SelectStmt& source,
                          const std::vector<Expr>& compared) {
  const auto ties = TiedSources::find(source);
  if (!ties) return 0;
  std::vector<double> rows(source.joins.size() + 1);  // by group; 0: no run compares it
  for (const Expr& condition : compared)
    if (const auto read = TiedSources::read_by(condition, source, rows.size()))
      for (const size_t number : *read) rows[ties->group_of(number)] = 1;
  if (std::ranges::count(rows, 1) < 2) return 0;
  for (size_t number = 0; number < rows.size(); ++number) {
    const auto item = find_joined_table(queries, source, from_item(source, number));
    double& of_group = rows[ties->group_of(number)];
    if (item && of_group > 0)
      of_group = std::max(of_group, double(queries.txn.open_tree(item->table->name).entries));
  }
  return std::accumulate(rows.begin(), rows.end(), 1.0,
                         [](double pairs, double count) { return pairs * std::max(count, 1.0); });
}

// Columns that a run compares with the same value are equal: `x.id = a.k AND y.id = a.k` ties x to y. So the
// answers for all runs need not make all pairs of these.
std::vector<Expr> find_ties(const std::vector<SourceColumn>& columns, const JoinKeys& keys,
                            std::span<const JoinKey> look_up) {
  const auto find_column = [&](const JoinKey& key) {
    const auto column = plain_column(keys.right[key.right]);
    const bool is_exact =
        column && has_exact_equality(columns[*column]) && key.collation == Collation::Binary;
    return is_exact ? column : std::nullopt;
  };
  std::vector<Expr> ties;
  for (size_t key = 1; key < look_up.size(); ++key)
    for (size_t other = 0; other < key; ++other) {
      const auto left = find_column(look_up[other]), right = find_column(look_up[key]);
      if (left && right && columns[*left].data_type == columns[*right].data_type &&
          keys.left[look_up[other].left] == keys.left[look_up[key].left])
        ties.push_back(binary(InputRefExpr{*left}, BinOp::Eq, InputRefExpr{*right}));
    }
  return ties;
}

// Whether it equals no two keys of the type, as a DATE does '2024-01-01' and '2024-1-1'.
bool names_one_key(const Value& value, ValueTag type) {
  if (value.is_null() || type == ValueTag::Null || value.tag() == type) return true;
  return type == ValueTag::Integer && value.tag() == ValueTag::Real &&
         std::abs(value.as_real()) <= kLargestExactReal;
}

// Whether a run neither sorts nor cuts its rows, nor groups them but as one.
bool needs_rows_only(const SelectStmt& block, const Expr* node, bool makes_one_row) {
  if (!keeps_first_row(block)) return false;
  if (!block.limit || makes_one_row || (node != nullptr && node->as<ExistsExpr>())) return true;
  // The limit is a number then. A scalar subquery fails with two rows, whichever these are.
  return node != nullptr && node->as<ScalarSubqueryExpr>() &&
         block.limit->as<LiteralExpr>()->value.as_integer() >= 2;
}

// An EXISTS with each side of the OR that compares its rows with those around it. None where such an OR may
// fail, or has many sides.
std::vector<SelectStmt> split_by_sides(const SelectStmt& block) {
  constexpr size_t kMostSides = 4;
  const auto compares = [](const Expr* part) {
    return is_disjunction(*part) && any_expr(*part, is_outer_value) && is_safe_condition(*part);
  };
  if (!block.where_clause || !keeps_first_row(block)) return {};
  const Expr where = with_equalities(*block.where_clause);
  const std::vector<const Expr*> parts = split_conjuncts(where);
  const auto either = std::ranges::find_if(parts, compares);
  const auto sides = either != parts.end() ? split_disjuncts(**either) : std::vector<const Expr*>();
  std::vector<SelectStmt> blocks(sides.size() <= kMostSides ? sides.size() : 0, block);
  for (size_t side = 0; side < blocks.size(); ++side) {
    std::vector<Expr> conditions = {*sides[side]};
    for (const Expr* part : parts)
      if (part != *either) conditions.push_back(*part);
    blocks[side].where_clause = conjoin(std::move(conditions));
  }
  return blocks;
}

}  // namespace

std::unique_ptr<KeptAnswers> KeptAnswers::plan(const QueryContext& queries, const SelectStmt& block,
                                               const Expr* node) {
  auto answers = plan_side(queries, block, node);
  if (answers != nullptr || node == nullptr || !node->as<ExistsExpr>()) return answers;
  const auto joined = join_searches(block, SuppliedRows::of(queries.context));
  const auto plan_anew = [&](const SelectStmt& side) {
    auto of_side = plan_side(queries, side, node);
    if (joined && of_side != nullptr) of_side->joins_searches_ = of_side->are_far_ = true;
    return of_side;
  };
  if (joined) answers = plan_anew(*joined);
  if (answers != nullptr) return answers;
  for (const SelectStmt& side : split_by_sides(joined ? *joined : block)) {
    auto of_side = plan_anew(side);
    if (of_side == nullptr) return nullptr;
    of_side->other_side_ = std::move(answers);
    answers = std::move(of_side);
  }
  return answers;
}

std::unique_ptr<KeptAnswers> KeptAnswers::plan_side(const QueryContext& queries, const SelectStmt& block,
                                                    const Expr* node) {
  const bool aggregates = any_child(block.columns, expr_contains_aggregate);
  const bool exists = node != nullptr && node->as<ExistsExpr>();
  const bool sorts_joined = !block.order_by.empty() && !block.joins.empty() && !is_grouped(block) && !exists;
  if (block.from.name.empty() || queries.txn.limits.budget != nullptr || any_expr(block, varies_by_call) ||
      (aggregates && has_wildcard(block)) || !(sorts_joined || needs_rows_only(block, node, aggregates)))
    return nullptr;

  SelectStmt source{.from = block.from, .joins = block.joins, .where_clause = block.where_clause};
  std::vector<Expr> compared, of_run;
  for (Expr& part : take_compared(source))
    (any_expr(part, is_name) ? compared : of_run).push_back(with_equalities(std::move(part)));
  const std::optional<BinOp> bound = exists ? take_bound(compared) : std::nullopt;
  if (compared.empty() || !std::ranges::all_of(compared, as_equality) || any_expr(source, is_outer_value))
    return nullptr;

  const double pairs = source.joins.empty() ? 0 : count_untied_pairs(queries, source, compared);
  SelectStmt answer{.columns = block.columns, .distinct = block.distinct};
  if (sorts_joined) {
    answer.order_by = block.order_by;
    answer.limit = block.limit;
    answer.offset = block.offset;
  }
  if (exists) {
    std::erase_if(answer.columns, is_wildcard);
    answer.distinct = false;
  }
  const SuppliedRows supplied = SuppliedRows::of(queries.context);
  const auto reads_more = [&](const Expr& expr) { return is_subquery(expr) || supplied.have(expr); };
  if (has_wildcard(answer) || any_child(answer.columns, expr_contains_window_function) ||
      any_expr(answer, is_outer_value) || any_expr(answer, reads_more) || any_expr(compared, reads_more) ||
      any_expr(of_run, reads_more))
    return nullptr;
  for (SelectColumn& column : answer.columns) name_columns(column.expr, source);
  for (OrderByItem& item : answer.order_by) name_columns(item.expr, source);
  for (Expr& condition : compared) name_columns(condition, source);
  if (source.columns.empty()) return nullptr;
  if (bound) {
    // What the select list computes might fail, or be an aggregate, which has a value for no rows, too.
    if (!computes_nothing(answer)) return nullptr;
    const auto& comparison = *compared.back().as<BinaryExpr>();
    const Expr& value = any_expr(*comparison.left, is_outer_value) ? *comparison.right : *comparison.left;
    answer.columns = {{SelectColumn::Expression, function("MIN", {value})},
                      {SelectColumn::Expression, function("MAX", {value})}};
  }
  auto answers = std::unique_ptr<KeptAnswers>(new KeptAnswers(queries, std::move(source), std::move(answer),
                                                              std::move(compared), bound, node == nullptr));
  answers->untied_pairs_ = pairs;
  if (!of_run.empty()) answers->of_run_ = conjoin(std::move(of_run));
  return answers;
}

KeptAnswers::KeptAnswers(const QueryContext& queries, SelectStmt source, SelectStmt answer,
                         std::vector<Expr> compared, std::optional<BinOp> bound, bool shows_order)
    : queries_(queries),
      source_(std::move(source)),
      answer_(std::move(answer)),
      compared_(std::move(compared)),
      bound_(bound),
      aggregates_(any_child(answer_.columns, expr_contains_aggregate)),
      shows_order_(shows_order && !aggregates_),
      table_(find_only_table(queries, source_)) {}

bool KeptAnswers::prepare(uint64_t cost_of_runs) {
  if (keys_) return other_side_->prepare(cost_of_runs);
  if (joins_searches_) cost_of_runs /= 2;  // these have had as much for answers of their own
  if (cost_of_runs < next_try_) return true;
  next_try_ = 2 * cost_of_runs;
  const bool is_sorted = !answer_.order_by.empty();
  if (is_sorted) cost_of_runs = unless_eager(cost_of_runs, 1 << 30);
  const uint64_t most_rows = is_sorted ? cost_of_runs / kReadsPerSortedRow : cost_of_runs;
  try {
    const Expr* const where = source_.where_clause ? &*source_.where_clause : nullptr;
    const uint64_t work =
        table_ != nullptr ? work_to_read(queries_.txn, *table_, where, queries_.context) : 0;
    if (work > most_rows) {
      next_try_ = work;
      return true;
    }
    const StreamPtr source = open_select(queries_, source_);
    const ColumnScope scope = scope_of(source->columns);
    JoinKeys keys = find_outer_keys(queries_, compared_, scope);
    if (!suits(*source, scope, keys)) return false;
    has_ties_ = tie_columns(*source, keys);
    // Keys may lead to few entries.
    const Expr all = LiteralExpr{Value::boolean(true)};
    const uint64_t entries = source->count_entries();
    const bool reads_few = table_ != nullptr || entries <= most_rows ||
                           source->narrow({.conditions = {all}, .most_entries = most_rows});
    if (!reads_few) return true;
    // Without what a run compares, nothing may tie two of the tables together, and they make all pairs. So
    // all but the rows of a single table have a turn, in which each row of a table may find partners.
    const bool joins = !source_.joins.empty() || !find_stored_source(queries_, source_.from);
    const uint64_t most_work = cost_of_runs + kRowsPerLookup * std::min(entries, most_rows),
                   most_held = aggregates_ ? UINT64_MAX : kMostHeldPairs + kRowsPerSearch * entries;
    Turn turn(queries_.txn, joins ? std::min(most_work, most_held) : UINT64_MAX);
    bool may_be_made = !is_sorted;
    const bool has_ended = turn.take([&] {
      may_be_made = is_sorted ? make_sorted(*source, scope, std::move(keys), most_rows)
                              : make(*source, scope, std::move(keys), most_rows);
    });
    if (!has_ended) next_try_ *= 2;
    are_far_ = !are_made();
    if (are_far_ && untied_pairs_ > kManyPairs)
      next_try_ = std::max(next_try_, static_cast<uint64_t>(std::min(untied_pairs_, 1e18)));
    return may_be_made;
  } catch (const SqlError&) {
    return false;  // a run finds out whether it comes to what fails
  }
}

bool KeptAnswers::tie_columns(RowStream& source, const JoinKeys& keys) const {
  std::span<const JoinKey> equal = keys.look_ups.front();
  if (bound_) equal = equal.first(equal.size() - 1);
  std::vector<Expr> ties = find_ties(source.columns, keys, equal);
  if (ties.empty()) return false;
  source.narrow({.conditions = std::move(ties)});
  return true;
}

bool KeptAnswers::suits(const RowStream& source, const ColumnScope& scope, const JoinKeys& keys) const {
  if (keys.look_ups.size() != 1 || keys.look_ups.front().size() != compared_.size()) return false;
  // Rows that become one must have keys that are equal to the same values.
  const auto is_exact = [&](const Expr& key) {
    const auto column = plain_column(key);
    return column && has_exact_equality(source.columns[*column]);
  };
  if ((aggregates_ || answer_.distinct) && !std::ranges::all_of(keys.right, is_exact)) return false;
  const auto is_bytewise = [](const JoinKey& key) { return key.collation == Collation::Binary; };
  if (answer_.distinct && !std::ranges::all_of(keys.look_ups.front(), is_bytewise)) return false;
  if (bound_) {
    const ValueTag type = source.columns[*plain_column(keys.right.back())].data_type.tag;
    return have_ends(type, type) && is_bytewise(keys.look_ups.front().back());
  }
  // The rows of one table come to a run as the index lies that leads to them.
  if (!source_.joins.empty() || !find_stored_source(queries_, source_.from)) return true;
  return aggregates_
             ? !sees_row_order(answer_, scope, source.known_output(), SuppliedRows::of(queries_.context))
             : !shows_order_;
}

bool KeptAnswers::make_sorted(RowStream& source, const ColumnScope& scope, JoinKeys keys,
                              uint64_t most_rows) {
  const size_t most_bytes = std::min<uint64_t>(most_kept_bytes(), kBytesPerSortedRow * most_rows);
  ColumnRows rows(source.columns.size());
  return read_up_to(source, most_rows, rows, most_bytes) &&
         make(*open_made_rows({source.columns, std::move(rows)}), scope, std::move(keys), most_rows);
}

bool KeptAnswers::make(RowStream& source, const ColumnScope& scope, JoinKeys keys, uint64_t most_rows) {
  if (bound_) {
    keys.right.pop_back();
    keys.look_ups.front().pop_back();
  }
  window_.emplace(answer_.offset, answer_.limit, queries_.context);
  SelectStmt answer = answer_;
  answer.limit = answer.offset = std::nullopt;  // those of a run
  for (const Expr& key : keys.right) {
    answer.columns.push_back({.kind = SelectColumn::Expression, .expr = key});
    if (aggregates_) answer.group_by.push_back(key);
  }

  SelectBlock block(answer, source.columns, scope, queries_.context);
  const size_t width = answer_.columns.size();
  ColumnRows rows(width), row_keys(keys.right.size());
  uint64_t read = 0;
  const auto count_rows = [&](const BatchSink& sink) {
    source.hand_to([&](Batch& batch) {
      read += batch.rows.size();
      return read <= most_rows && sink(batch);
    });
  };
  const auto has_room = [&] { return rows.bytes() + row_keys.bytes() <= most_kept_bytes(); };
  block.run(count_rows, [&](Batch& batch) {
    rows.append(batch);
    Batch last{.size = batch.size, .columns = {}, .rows = batch.rows};
    std::copy(batch.columns.begin() + width, batch.columns.end(), std::back_inserter(last.columns));
    row_keys.append(last);
    return has_room();
  });
  if (!has_room()) return false;
  if (read > most_rows) return true;  // the joins make more of their tables than the runs have cost yet

  columns_.assign(block.output().begin(), block.output().begin() + width);
  rows_ = std::move(rows);
  if (aggregates_) {
    for_no_rows_ = static_cast<uint32_t>(rows_.size());
    SelectBlock(answer_, source.columns, scope, queries_.context)
        .run([](const BatchSink&) {}, append_to(rows_));
  }
  for (const Expr& key : keys.right) {
    const auto column = plain_column(key);
    key_types_.push_back(column ? source.columns[*column].data_type.tag : ValueTag::Null);
  }
  wanted_ = std::move(keys.left);
  if (of_run_) wanted_.front() = guard(*of_run_, std::move(wanted_.front()));
  keys_.emplace(std::move(row_keys), std::move(keys.look_ups), queries_.cancel());
  return true;
}

std::optional<std::span<const uint32_t>> KeptAnswers::find() {
  const auto found = find_own();
  return found && found->empty() && other_side_ != nullptr ? other_side_->find() : found;
}

std::optional<std::span<const uint32_t>> KeptAnswers::find_own() {
  values_.clear();
  try {
    for (const Expr& key : wanted_) values_.push_back(evaluate_(key, queries_.context.parameters));
  } catch (const SqlError&) {
    return std::nullopt;
  }
  if ((has_ties_ || answer_.distinct || !answer_.order_by.empty()) && !name_one_key_each())
    return std::nullopt;
  const std::span<const uint32_t> found = keys_->find(values_);
  if (!aggregates_) {
    const auto rows = found.subspan(std::min<uint64_t>(window_->offset, found.size()));
    return rows.first(std::min<uint64_t>(window_->limit, rows.size()));
  }
  if (found.size() > 1) return std::nullopt;  // several groups are one to the run
  const std::span<const uint32_t> answer = found.empty() ? std::span(&*for_no_rows_, 1) : found;
  return bound_ ? find_within_bound(answer) : answer;
}

bool KeptAnswers::name_one_key_each() const {
  for (size_t key = 0; key < key_types_.size(); ++key)
    if (!names_one_key(values_[key], key_types_[key])) return false;
  return true;
}

// If any value of a run's rows compares so with the one around it, the least or the greatest of them does. A
// NaN, of which that is not so, stands at one of these ends.
std::optional<std::span<const uint32_t>> KeptAnswers::find_within_bound(
    std::span<const uint32_t> ends) const {
  const Value& around = values_.back();
  for (uint32_t end = 0; end < rows_.width(); ++end) {
    const Value value = rows_.column(end).at(ends.front());
    if (value.is_null() || around.is_null()) break;
    const bool is_nan = value.tag() == ValueTag::Real && std::isnan(value.as_real());
    if (is_nan || !have_ends(value.tag(), around.tag())) return std::nullopt;
    if (is_true(eval_binary_op(value, *bound_, around, queries_.context))) return ends;
  }
  return ends.first(0);
}

}  // namespace vorlane
