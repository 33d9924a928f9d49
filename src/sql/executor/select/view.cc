#include "sql/executor/select/view.h"

#include <algorithm>
#include <mutex>

#include "sql/eval/bind_names.h"
#include "sql/executor/query.h"
#include "sql/executor/select/plain_filter.h"
#include "sql/parser/parse.h"
#include "sql/tree/walk.h"
#include "sql/value/sql_error.h"

namespace vorlane {
namespace {

constexpr int kMaxViewDepth = 32;

// The tree of a view's text, made when somebody asks for it first.
struct ParsedView {
  std::once_flag once;
  SelectQuery query;
};

// Whether names in a filter would come to mean OLD or NEW outside of its view.
bool reads_trigger_rows(const SelectStmt& filter, const StatementContext& context) {
  return context.trigger_rows != nullptr &&
         any_expr(filter, [&](const Expr& expr) { return SuppliedRows::of(context).have(expr); });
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

ViewContext::ViewContext(const QueryContext& outside)
    : catalog_(outside.catalog),
      context_(outside.context),
      queries_{outside.txn,           catalog_.get(), context_,     {}, outside.view_depth + 1,
               outside.trigger_depth, nullptr,        outside.parts} {
  context_.trigger_rows = nullptr;
}

bool ViewContext::is_too_deep() const noexcept { return queries_.view_depth > kMaxViewDepth; }

StreamPtr open_view(const QueryContext& queries, const ViewDef& view) {
  const auto inside = std::make_shared<const ViewContext>(queries);
  if (inside->is_too_deep()) throw SqlError(SqlError::CircularViewReference, view.name);
  StreamPtr stream = open_query(inside->queries(), parsed_query(view));
  stream->keep_alive(inside);
  const size_t named = std::min(view.columns.size(), stream->columns.size());
  for (size_t i = 0; i < named; ++i) stream->columns[i].name = view.columns[i];
  return stream;
}

std::optional<FilterView> as_filter(const QueryContext& queries, const ViewDef& view) {
  const SelectQuery& query = parsed_query(view);
  const SelectStmt* filter =
      view.columns.empty() && query.ctes.empty() ? find_plain_filter(query.body) : nullptr;
  if (filter == nullptr || reads_trigger_rows(*filter, queries.context)) return std::nullopt;
  TablePtr table = find_source_table(StoredTextCatalog(queries.catalog).get(), filter->from.name);
  if (table == nullptr || !has_columns(*table, filter->columns)) return std::nullopt;
  return FilterView{*filter, std::move(table)};
}

std::optional<SelectStmt> inline_view(const QueryContext& queries, const ViewDef& view,
                                      const SelectStmt& select) {
  const auto plain = select.joins.empty() ? as_filter(queries, view) : std::nullopt;
  // The name of the table must mean the same outside of the view.
  if (!plain || find_source_table(queries, plain->filter.from.name) != plain->table) return std::nullopt;
  return merge_filter(plain->filter, view.name, select);
}

}  // namespace vorlane
