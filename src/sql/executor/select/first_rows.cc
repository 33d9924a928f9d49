#include "sql/executor/select/first_rows.h"

#include <algorithm>

#include "sql/executor/row_stream.h"
#include "sql/executor/select/from.h"
#include "sql/executor/select/made_source.h"
#include "sql/executor/sort/row_sorter.h"
#include "sql/value/sql_error.h"

namespace vorlane {
namespace {

// A UNION ALL gives the first `count` rows of each side. Of all of them together only the first `count` are
// sure: further on, rows may be missing between them.
void cut(ColumnRows& rows, std::span<const OrderByItem> order_by, uint64_t count, const CancelFlag* cancel) {
  std::vector<SortBy> sort_by;
  for (const OrderByItem& item : order_by) {
    const auto& column = *item.expr.as<InputRefExpr>();
    sort_by.push_back({column.index, {item, column.collation.value_or(Collation::Binary)}});
  }
  rows = rows.take(sorted_rows(sort_columns(rows, sort_by), rows.size(), count, cancel));
}

}  // namespace

bool select_from_first_rows(const RowWindow& window, size_t width,
                            const std::function<RanOver(uint64_t count, const BatchSink& sink)>& run_over,
                            const BatchSink& sink) {
  constexpr uint64_t kRowsPerWantedRow = 4, kGrowth = 8;
  constexpr uint64_t kMost = UINT64_MAX / kRowsPerWantedRow / kGrowth;
  uint64_t count = kRowsPerWantedRow * std::clamp<uint64_t>(window.end(), 1, kMost);
  for (; count <= kMost; count *= kGrowth) {
    ColumnRows result(width);
    RanOver ran_over;
    try {
      ran_over = run_over(count, append_to(result));
    } catch (const SqlError&) {
      // What comes before the row that fails is handed on first.
      if (result.hand_to(sink)) throw;
      return true;
    }
    if (ran_over == RanOver::None) return false;
    if (ran_over == RanOver::FirstRows && result.size() < window.limit) continue;
    result.hand_to(sink);
    return true;
  }
  return false;
}

std::optional<Relation> take_first_rows(const QueryContext& queries, const FromItem& item,
                                        WantedOutput wanted, uint64_t count) {
  if (!flows_from_tables(queries, item)) return std::nullopt;
  wanted.limit = count;
  wanted.by_keys_only = true;
  StreamPtr source = open_source(queries, item);
  if (!source->narrow(wanted)) {
    wanted.conditions.clear();
    source = open_source(queries, item);
    if (!source->narrow(wanted)) return std::nullopt;
  }
  Relation first = read_all(std::move(source));
  if (first.rows.size() > count) cut(first.rows, wanted.order_by, count, queries.cancel());
  return first;
}

}  // namespace vorlane
