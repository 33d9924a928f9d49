#include "sql/executor/select/view.h"

#include <utility>

#include "base/cancel.h"
#include "sql/executor/select/open_for_reader.h"
#include "sql/parser/parse.h"
#include "sql/value/sql_error.h"

namespace vorlane {
namespace {

constexpr int kMaxViewDepth = 32;

// The tree of a view's text, made when somebody asks for it first.
struct ParsedView {
  explicit ParsedView(const ViewDef& view) {
    Statement statement = parse_sql(view.sql, TextOrigin::Engine);
    auto* parsed = statement.as<SelectQuery>();
    if (parsed == nullptr) throw invalid_value("view body is not a SELECT");
    query = std::move(*parsed);
  }

  SelectQuery query;
};

QuerySurroundings inside_view(QuerySurroundings around) {
  around.ctes = {};
  ++around.view_depth;
  around.plans = nullptr;  // they are for the blocks of the statement
  return around;
}

}  // namespace

const SelectQuery& parsed_query(const ViewDef& view) { return view.attachments.get<ParsedView>(view).query; }

ViewContext::ViewContext(const QueryContext& outside)
    : catalog_(outside.catalog),
      context_(outside.context),
      queries_(outside.txn, catalog_.get(), context_, inside_view(outside)) {
  context_.trigger_rows = nullptr;
}

bool ViewContext::is_too_deep() const noexcept { return queries_.view_depth > kMaxViewDepth; }

void ViewContext::check_depth(const ViewDef& view) const {
  poll_cancel(queries_.cancel());
  if (is_too_deep()) throw SqlError(SqlError::CircularViewReference, view.name);
}

StreamPtr open_view(const QueryContext& queries, const ViewDef& view, const SelectStmt& reader) {
  const auto inside = std::make_shared<const ViewContext>(queries);
  inside->check_depth(view);
  StreamPtr stream = open_for_reader(inside->queries(), parsed_query(view), view.columns, reader);
  stream->keep_alive(inside, Lasts::Always);
  return stream;
}

}  // namespace vorlane
