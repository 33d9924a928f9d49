#include "sql/executor/scan/best_ranked.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <utility>

#include "sql/executor/scan/path_rows.h"
#include "sql/executor/scan/posted_rows.h"
#include "sql/fts/rank.h"
#include "sql/planner/indexed_search.h"
#include "sql/planner/output_columns.h"
#include "sql/planner/safe_condition.h"
#include "sql/planner/simple_condition.h"
#include "sql/planner/table_columns.h"
#include "sql/schema/table_scope.h"
#include "txn/tree/find_leaf.h"
#include "vector/indexed_column.h"

namespace vorlane {
namespace {

// The keys of rows that may be among the `count` with the highest scores, in the order in which they came.
// Whenever they have doubled, those go that lie below the score of the last of these.
class HighScores {
 public:
  explicit HighScores(uint64_t count) : count_(count), full_at_(count) {}

  // The first `count` rows have this score or more.
  double least() const noexcept { return least_; }

  void add(double score, std::string_view key) {
    rows_.push_back({score, std::string(key)});
    if (rows_.size() >= full_at_) drop_low_scores();
  }

  RowKeys take_keys() && {
    if (rows_.size() > count_) drop_low_scores();
    RowKeys keys;
    for (ScoredRow& row : rows_) keys.push_back(std::move(row.key));
    return keys;
  }

 private:
  struct ScoredRow {
    double score;
    std::string key;
  };

  void drop_low_scores() {
    std::vector<double> scores;
    for (const ScoredRow& row : rows_) scores.push_back(row.score);
    const auto last = scores.begin() + static_cast<ptrdiff_t>(count_ - 1);
    std::ranges::nth_element(scores, last, std::greater());
    least_ = *last;
    std::erase_if(rows_, [&](const ScoredRow& row) { return row.score < least_; });
    full_at_ = 2 * rows_.size();
  }

  const uint64_t count_;
  uint64_t full_at_;
  double least_ = -HUGE_VAL;
  std::vector<ScoredRow> rows_;
};

// Whether a row that LIMIT cuts away could make the block fail, other than by the first key of its order. All
// keys are worked out for every row, and so is the select list if a key names an item of it.
bool may_fail_beside_first_key(const TableSelect& plan, const StatementContext& context) {
  const SelectStmt& select = plan.select;
  const TableSchema& table = plan.read.table();
  const Expr first_key = find_sorted_expr(select.order_by.front(), select, table);
  const auto may_fail = [&](const Expr& expr) {
    return expr != first_key &&
           named_position(expr, table_scope(table), SuppliedRows::of(context)) >= table.columns.size();
  };
  const bool output_may_fail = std::ranges::any_of(select.columns, [&](const SelectColumn& item) {
    return item.kind == SelectColumn::Expression && may_fail(item.expr);
  });
  return std::ranges::any_of(select.order_by, [&](const OrderByItem& item) {
    return may_fail(find_sorted_expr(item, select, table)) ||
           (output_may_fail && (item.output_ordinal || item.output_name));
  });
}

// See `RankOrder::ties`. Behind the key nothing is left to decide.
std::optional<ScanDirection> find_order_of_ties(const TableSelect& plan, const StatementContext& context) {
  const std::vector<OrderByItem>& order_by = plan.select.order_by;
  if (order_by.size() == 1) return ScanDirection::Forward;
  const TableSchema& table = plan.read.table();
  const uint32_t column =
      find_sorted_column(order_by[1], plan.select, table_scope(table), SuppliedRows::of(context));
  if (!has_row_ids(table) || column != table.primary_key.front()) return std::nullopt;
  return order_by[1].descending ? ScanDirection::Backward : ScanDirection::Forward;
}

}  // namespace

std::optional<RankOrder> find_rank_order(const TableSelect& plan, const AccessPath& path,
                                         const StatementContext& context) {
  const SelectStmt& select = plan.select;
  const TableSchema& table = plan.read.table();
  const auto where_may_fail = [&] {
    return !is_safe_condition(bind_to_run(*plan.condition, table, context), known_columns(table));
  };
  if (path.kind != AccessPath::InvertedScan || !select.limit || select.order_by.empty() ||
      !keeps_rows_apart(select) || may_fail_beside_first_key(plan, context) ||
      (!path.answered.is_all() && where_may_fail()))
    return std::nullopt;
  const OrderByItem& first = select.order_by.front();
  auto query = find_ranked_query(find_sorted_expr(first, select, table), table, path, context);
  if (!query) return std::nullopt;
  return RankOrder{*std::move(query), first.descending, find_order_of_ties(plan, context)};
}

AccessPath list_best_ranked(Txn& txn, const TableRead& read, const AccessPath& path, const RankOrder& order,
                            uint64_t count, const StatementContext& context) {
  const TableSchema& table = read.table();
  const PageId rows = txn.open_tree(table.name).root;
  const RowReader reader = read.filtering_reader(context, path.answered);
  Row values;
  std::string long_row;
  // A key that names no row, or one that fails the WHERE, must not take the place of another.
  const auto is_hit = [&](std::string_view key) {
    const auto cell = find_cell(txn, rows, key);
    if (!cell || !reader.tests_row()) return cell && reader.passes(key, {}, values, context);
    long_row.clear();
    const std::string_view row = read_stored_row(txn, *cell, reader.is_enough_to_test(), long_row);
    return reader.passes(key, row, values, context);
  };
  const ScanDirection direction = order.ties.value_or(ScanDirection::Forward);
  PostedRows postings(txn, open_path_tree(txn, table, path), path.terms, path.ranges, direction,
                      PostedRows::Documents::Wanted);
  CancelTicker ticker(txn.limits.cancel.get());
  std::vector<uint16_t> words;
  HighScores best(count);
  while (postings.next()) {
    const double rank = ts_rank(postings.document(), order.query, words, ticker);
    const double score = order.descending ? rank : -rank;
    const bool may_be_among_best = order.ties ? score > best.least() : score >= best.least();
    if (may_be_among_best && is_hit(postings.row_key())) best.add(score, postings.row_key());
  }
  RowKeys keys = std::move(best).take_keys();
  if (direction == ScanDirection::Backward) std::ranges::reverse(keys);
  return {.kind = AccessPath::ListedRows, .row_keys = std::move(keys), .answered = Answered::all()};
}

}  // namespace vorlane
