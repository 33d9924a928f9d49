#include "sql/executor/select/execute_select.h"

#include <utility>

#include "sql/executor/kept_parts.h"
#include "sql/executor/select/block_streams.h"
#include "sql/executor/select/from.h"
#include "sql/executor/select/known_window.h"
#include "sql/executor/select/plain_filter.h"
#include "sql/executor/select/select_over_joins.h"
#include "sql/executor/select/select_plan.h"
#include "sql/executor/select/views_with_joins.h"
#include "sql/tree/expr_traits.h"
#include "sql/tree/walk.h"
#include "sql/value/check_stack.h"

namespace vorlane {
namespace {

// One row without columns stands for what FROM would give.
StreamPtr open_no_source() {
  static const auto one_row = std::make_shared<const Relation>(std::vector<SourceColumn>(),
                                                               ColumnRows(std::vector<ColumnBuffer>(), 1));
  return open_shared_rows(one_row);
}

// The block over a stored table, be that named in FROM or behind a view or a derived table that only leaves
// out some of it. Null: the source is something else.
StreamPtr select_over_stored_rows(const QueryContext& queries, const SelectStmt& select) {
  const auto source = find_stored_source(queries, select.from, &select);
  if (!source) return nullptr;
  if (source->filter == nullptr) return select_over_table(queries, select, *source->table);
  auto merged = merge_filter(*source, select, SuppliedRows::of(queries.context));
  if (!merged) return nullptr;
  const auto kept = std::make_shared<const MergedFilter>(*std::move(merged));
  StreamPtr stream = select_over_table(queries, kept->block, *kept->table, source->order);
  // Other values may lead the filter to an index with another order.
  stream->keep_alive(kept, any_expr(*source->filter, is_outer_value) ? Lasts::OneRun : Lasts::Always);
  return stream;
}

StreamPtr open_anew(const QueryContext& queries, const SelectStmt& select);

// The block over tables that views in its FROM join. Null: there is no such view.
StreamPtr select_over_tables_of_views(const QueryContext& queries, const SelectStmt& select) {
  // Only a block without such a view has a plan for its joins.
  if (find_plan(queries, select).join != nullptr) return nullptr;
  auto joined = join_tables_of_views(queries, select);
  if (!joined) return nullptr;
  const auto kept = std::make_shared<const SelectStmt>(*std::move(joined));
  StreamPtr stream = kept->joins.empty() ? open_anew(queries, *kept) : select_over_joins(queries, *kept);
  stream->keep_alive(kept, Lasts::Always);
  return stream;
}

StreamPtr open_anew(const QueryContext& queries, const SelectStmt& select) {
  if (select.from.name.empty()) return select_over_stream(queries, select, open_no_source());
  if (select.joins.empty())
    if (StreamPtr stream = select_over_stored_rows(queries, select)) return stream;
  if (StreamPtr stream = select_over_tables_of_views(queries, select)) return stream;
  if (!select.joins.empty()) return select_over_joins(queries, select);
  return select_over_stream(queries, select, open_source(queries, select));
}

}  // namespace

StreamPtr open_select(const QueryContext& queries, const SelectStmt& select) {
  check_stack();
  if (StreamPtr stream = open_with_known_window(queries, select, open_select)) return stream;
  if (may_be_kept_part(queries, select)) return recall_or_open(queries, select, open_anew);
  return open_anew(queries, select);
}

}  // namespace vorlane
