#include "sql/executor/select/view.h"

#include <algorithm>
#include <mutex>

#include "base/ascii.h"
#include "sql/executor/query.h"
#include "sql/parser/parse.h"
#include "sql/parser/restrict.h"
#include "sql/parser/walk.h"
#include "sql/planner/safe_condition.h"
#include "sql/value/sql_error.h"

namespace vorlane {
namespace {

constexpr int kMaxViewDepth = 32;

// The tree of a view's text, made when somebody asks for it first.
struct ParsedView {
  std::once_flag once;
  SelectQuery query;
};

bool has_subquery(const SelectStmt& select) {
  return any_child(select, [](const Expr& expr) { return expr_has_subquery(expr); });
}

// A view that only leaves rows of one table out: SELECT * FROM t WHERE ...
const SelectStmt* find_plain_filter(const SelectQuery& query) {
  const auto* block = query.body.as<SelectStmt>();
  if (!query.ctes.empty() || block == nullptr) return nullptr;
  const bool is_plain = block->joins.empty() && block->group_by.empty() && !block->having &&
                        !block->distinct && block->order_by.empty() && !block->limit && !block->offset &&
                        !block->from_subquery && !block->from_args && !block->from_json_table &&
                        block->columns.size() == 1 && block->columns[0].kind == SelectColumn::AllColumns &&
                        !has_subquery(*block);
  return is_plain ? block : nullptr;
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

Relation expand_view(const QueryContext& context, const ViewDef& view) {
  if (context.view_depth >= kMaxViewDepth) throw SqlError(SqlError::CircularViewReference, view.name);
  // The view does not see what WITH has defined around the place where it is used.
  const QueryContext inner{context.txn, context.catalog, context.statement, {}, context.view_depth + 1};
  Relation relation = run_query(inner, parsed_query(view));
  const size_t named = std::min(view.columns.size(), relation.columns.size());
  for (size_t i = 0; i < named; ++i) relation.columns[i].name = view.columns[i];
  return relation;
}

std::optional<SelectStmt> inline_view(const QueryContext& context, const ViewDef& view,
                                      const SelectStmt& select) {
  if (!view.columns.empty() || !select.joins.empty()) return std::nullopt;
  const SelectStmt* filter = find_plain_filter(parsed_query(view));
  if (filter == nullptr || context.catalog.find_table(filter->from) == nullptr ||
      context.ctes.find(ascii_lower(filter->from)) != nullptr)
    return std::nullopt;
  const bool has_both = filter->where_clause && select.where_clause;
  if (has_both && (!gives_boolean(*filter->where_clause) || !is_safe_condition(*select.where_clause)))
    return std::nullopt;

  SelectStmt merged = select;
  merged.from = filter->from;
  if (!merged.from_alias) merged.from_alias = view.name;
  if (has_both)
    merged.where_clause = binary(*filter->where_clause, BinOp::And, *std::move(merged.where_clause));
  else if (filter->where_clause)
    merged.where_clause = filter->where_clause;
  return merged;
}

}  // namespace vorlane
