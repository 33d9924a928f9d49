#include "sql/executor/select/first_rows.h"

#include <algorithm>
#include <utility>

#include "base/eager.h"
#include "sql/eval/shortcuts.h"
#include "sql/executor/kept_parts.h"
#include "sql/executor/row_stream.h"
#include "sql/executor/select/from.h"
#include "sql/executor/select/made_source.h"
#include "sql/executor/sort/row_sorter.h"
#include "sql/planner/costs.h"
#include "sql/planner/join_plan.h"
#include "sql/tree/expr_traits.h"
#include "sql/tree/walk.h"
#include "sql/value/sql_error.h"

namespace vorlane {
namespace {

// A UNION ALL gives the first `count` rows of each side. Of all of them together only the first `count` are
// sure: further on, rows may be missing between them.
void cut(ColumnRows& rows, std::span<const OrderByItem> order_by, uint64_t count, const CancelFlag* cancel) {
  const std::vector<SortBy> sort_by = as_sort_by(order_by);
  rows = rows.take(sorted_rows(sort_columns(rows, sort_by), rows.size(), count, cancel));
}

// Whether the first rows of a block are made of the first ones of its sources.
bool has_first_rows(const SelectStmt& block) { return !block.limit && !block.offset; }

// The same for who joins them, or asks again and again. Where subqueries leave out rows, nobody knows how
// many are read for these.
bool takes_all_rows(const SelectStmt& block) {
  return has_first_rows(block) && !any_child(block.where_clause, expr_has_subquery);
}

// The same in whatever order: none may take long.
bool gives_rows_soon(const SelectStmt& block) {
  return takes_all_rows(block) && !any_child(block, expr_has_subquery);
}

}  // namespace

bool select_from_first_rows(const OpenBlock& block, const std::optional<LeadingColumn>& leading,
                            const std::function<RanOver(uint64_t count, const BatchSink& sink)>& run_over,
                            const BatchSink& sink, RowsToTry rows) {
  if (!Shortcuts::first_rows) return false;
  constexpr uint64_t kMostSpareRows = unless_eager(300, 1);
  constexpr double kGrowthWithoutResult = unless_eager(4, 2);
  const bool wants_extreme = leading && leading->is_extreme;
  const RowWindow window = block.window();
  const uint64_t wanted = wants_extreme ? 1 : std::clamp<uint64_t>(window.end(), 1, UINT64_MAX / 4);
  // A subquery runs for each of the rows, but for none twice. Who wants one row mostly asks again and again,
  // and the second one only tells whether that was all.
  const uint64_t spare = window.end() == 1 ? 1 : std::min(3 * wanted, kMostSpareRows);
  uint64_t count = wanted + (block.has_subqueries() ? wanted / 4 : spare);
  if (rows.begin) count = std::max<uint64_t>(*rows.begin, 1);
  uint64_t too_few = 0, failing = UINT64_MAX;  // rows: of so many one fails, which need not be wanted
  size_t given = 0;                            // by the last try
  while (count <= rows.most) {
    ColumnRows result(block.output().size());
    RanOver ran_over;
    try {
      ran_over = run_over(count, append_to(result));
    } catch (const SqlError&) {
      if (result.empty() && count - too_few > 1) {
        failing = count;
        count -= (count - too_few) / 2;
        continue;
      }
      if (leading) return false;  // of all rows, another may fail first
      // What comes before the row that fails is handed on first.
      if (result.hand_to(sink)) throw;
      return true;
    }
    if (ran_over == RanOver::None) return false;
    if (ran_over == RanOver::AllRows ||
        (wants_extreme ? block.has_grouped_rows() : result.size() >= window.limit)) {
      result.hand_to(sink);
      return true;
    }
    // The other rows are taken to give as much as these, so a few more are tried. Where these give nothing
    // new, the next ones may have very many partners, or hardly any: so each step is twice the last one.
    double growth = too_few > 0 ? 2.0 * count / too_few : kGrowthWithoutResult;
    if (result.size() > std::exchange(given, result.size())) {
      const uint64_t found = window.offset + result.size();
      const double enough = static_cast<double>(wanted + std::min(found, wanted / 4 + 1)) / found;
      // A turn after another one begins with less, and first comes to where that ended. And where each row
      // asks a subquery, a guess that is too high costs more than another try.
      const bool goes_on_slowly = (rows.begin && too_few == 0) || block.has_subqueries();
      growth = goes_on_slowly ? std::min(enough, kGrowthWithoutResult) : enough;
    }
    too_few = count;
    // Over so many a subquery has failed, which finds its rows in another way by now.
    if (failing <= too_few) failing = UINT64_MAX;
    if (too_few > rows.most / 2) return false;  // hardly more are left to try
    const double next = count * growth + 1;
    count = next < static_cast<double>(rows.most) ? static_cast<uint64_t>(next) : rows.most;
    count = std::min(count, failing - (failing - too_few) / 2);
  }
  return false;
}

RanOver keep_telling_rows(ColumnRows& rows, const std::optional<LeadingColumn>& leading, uint64_t count,
                          const CancelFlag* cancel) {
  const RanOver ran_over = rows.size() < count ? RanOver::AllRows : RanOver::FirstRows;
  if (!leading || (!leading->is_extreme && ran_over == RanOver::AllRows)) return ran_over;
  if (!leading->is_extreme) {
    const SortBy by{leading->position, {leading->as_order(), Collation::Binary}};
    leave_out_last(rows, {&by, 1}, count, cancel);
    return ran_over;
  }
  const Column values = rows.column(leading->position);
  std::vector<uint32_t> telling;
  for (uint32_t row = 0; row < rows.size(); ++row)
    if (!values.is_null(row)) telling.push_back(row);
  rows = rows.take(telling);
  return ran_over;
}

void leave_out_last(ColumnRows& rows, std::span<const SortBy> sort_by, uint64_t count,
                    const CancelFlag* cancel) {
  const std::vector<SortColumn> keys = sort_columns(rows, sort_by);
  const uint32_t last = sorted_rows(keys, rows.size(), count, cancel).back();
  std::vector<uint32_t> others;
  for (uint32_t row = 0; row < rows.size(); ++row)
    if (compare_rows(keys, row, keys, last) < 0) others.push_back(row);
  rows = rows.take(others);
}

std::optional<Relation> take_first_rows(const QueryContext& queries, const SelectStmt& block, size_t number,
                                        WantedOutput wanted, uint64_t count, FirstRowsBy way) {
  const bool is_alone = block.joins.empty();
  const auto passes = is_alone && !any_expr(block, is_outer_value) ? has_first_rows
                      : is_alone || !wanted.order_by.empty()       ? takes_all_rows
                                                                   : gives_rows_soon;
  if (!comes_from_tables(queries, from_item(block, number), passes)) return std::nullopt;
  wanted.limit = count;
  wanted.asks_for_more = true;
  StreamPtr source = open_source(queries, block, number);
  if (way == FirstRowsBy::ShortWay)
    wanted.most_entries = std::max(source->count_entries() / kRowsPerLookup, kFewEntries);
  if (!source->narrow(wanted)) return std::nullopt;
  try {
    Relation first = read_all(std::move(source));
    if (first.rows.size() > count || !wanted.order_by.empty())
      cut(first.rows, wanted.order_by, count, queries.cancel());
    return first;
  } catch (const SqlError&) {
    return std::nullopt;  // LIMIT may be reached before that row
  }
}

}  // namespace vorlane
