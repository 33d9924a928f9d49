#include "sql/executor/select/view.h"

#include <algorithm>
#include <mutex>

#include "base/ascii.h"
#include "sql/executor/query.h"
#include "sql/executor/select/plain_filter.h"
#include "sql/parser/parse.h"
#include "sql/value/sql_error.h"

namespace vorlane {
namespace {

constexpr int kMaxViewDepth = 32;

// The tree of a view's text, made when somebody asks for it first.
struct ParsedView {
  std::once_flag once;
  SelectQuery query;
};

// Whether the table has what a plain filter selects by name.
bool has_columns(const TableSchema& table, const std::vector<SelectColumn>& columns) {
  return std::ranges::all_of(columns, [&](const SelectColumn& column) {
    const auto* plain = column.expr.as<ColumnExpr>();
    return plain == nullptr || table.find_column(plain->name);
  });
}

}  // namespace

const SelectQuery& parsed_query(const ViewDef& view) {
  ParsedView& parsed = view.attachments.get<ParsedView>();
  std::call_once(parsed.once, [&] {
    Statement statement = parse_sql(view.sql, TextOrigin::Engine);
    auto* query = statement.as<SelectQuery>();
    if (query == nullptr) throw SqlError(SqlError::InvalidValue, "view body is not a SELECT");
    parsed.query = std::move(*query);
  });
  return parsed.query;
}

Relation expand_view(const QueryContext& queries, const ViewDef& view) {
  if (queries.view_depth >= kMaxViewDepth) throw SqlError(SqlError::CircularViewReference, view.name);
  // The view does not see what WITH has defined around the place where it is used.
  const QueryContext inner{queries.txn, queries.catalog, queries.context, {}, queries.view_depth + 1};
  Relation relation = run_query(inner, parsed_query(view));
  const size_t named = std::min(view.columns.size(), relation.columns.size());
  for (size_t i = 0; i < named; ++i) relation.columns[i].name = view.columns[i];
  return relation;
}

std::optional<SelectStmt> inline_view(const QueryContext& queries, const ViewDef& view,
                                      const SelectStmt& select) {
  const SelectQuery& query = parsed_query(view);
  if (!view.columns.empty() || !query.ctes.empty() || !select.joins.empty()) return std::nullopt;
  const SelectStmt* filter = find_plain_filter(query.body);
  if (filter == nullptr || queries.ctes.find(ascii_lower(filter->from.name)) != nullptr) return std::nullopt;
  const TablePtr table = queries.catalog.find_table(filter->from.name);
  if (table == nullptr || !has_columns(*table, filter->columns)) return std::nullopt;
  return merge_filter(*filter, view.name, select);
}

}  // namespace vorlane
