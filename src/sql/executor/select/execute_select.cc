#include "sql/executor/select/execute_select.h"

#include <utility>

#include "sql/executor/kept_parts.h"
#include "sql/executor/select/block_streams.h"
#include "sql/executor/select/derived_table.h"
#include "sql/executor/select/from.h"
#include "sql/executor/select/known_window.h"
#include "sql/executor/select/table_functions.h"
#include "sql/executor/select/view.h"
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
  const FromItem& from = select.from;
  if (from.subquery) return select_through_derived_table(queries, select);
  if (from.json_table || is_table_function(from.name, from.args)) return nullptr;
  const NamedSource source = find_source(queries, from.name);
  if (const auto* table = std::get_if<TablePtr>(&source)) return select_over_table(queries, select, **table);
  const auto* view = std::get_if<ViewPtr>(&source);
  auto merged = view != nullptr ? inline_view(queries, **view, select) : std::nullopt;
  return merged ? open_rewritten_select(queries, *std::move(merged)) : nullptr;
}

StreamPtr open_anew(const QueryContext& queries, const SelectStmt& select) {
  if (select.from.name.empty()) return select_over_stream(queries, select, open_no_source());
  if (!select.joins.empty()) return select_over_joins(queries, select);
  if (StreamPtr stream = select_over_stored_rows(queries, select)) return stream;
  return select_over_stream(queries, select, open_source(queries, select.from));
}

}  // namespace

StreamPtr open_select(const QueryContext& queries, const SelectStmt& select) {
  check_stack();
  if (auto known = with_known_window(queries, select)) {
    StreamPtr stream = open_rewritten_select(queries, *std::move(known));
    stream->limit_to_one_run();
    return stream;
  }
  if (may_be_kept_part(queries, select)) return recall_or_open(queries, select, open_anew);
  return open_anew(queries, select);
}

StreamPtr open_rewritten_select(const QueryContext& queries, SelectStmt select) {
  const auto kept = std::make_shared<const SelectStmt>(std::move(select));
  StreamPtr stream = open_select(queries, *kept);
  stream->keep_alive(kept);
  return stream;
}

}  // namespace vorlane
