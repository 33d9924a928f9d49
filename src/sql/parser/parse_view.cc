#include "sql/parser/parse_view.h"

#include "base/ascii.h"
#include "sql/parser/parse_query.h"
#include "sql/tree/statement_traits.h"

namespace vorlane {
namespace {

using K = Keyword;

struct ViewQuery {
  SelectQuery query;
  std::string sql;
};

ViewQuery parse_view_query(Parser& parser) {
  parser.expect(K::As);
  const size_t begin = parser.position();
  SelectQuery query = parse_query(parser);
  if (modifies_data(query.body))
    parser.refuse(SqlError(SqlError::Parse, "matview body must be a SELECT statement"));
  return {std::move(query), parser.rendering(begin)};
}

std::vector<std::string> parse_view_columns(Parser& parser) {
  std::vector<std::string> columns;
  if (!parser.accept('(')) return columns;
  do columns.push_back(ascii_lower(parser.take_name()));
  while (parser.accept(','));
  parser.expect(')');
  return columns;
}

bool at_end_of_statement(const Parser& parser) noexcept {
  return parser.next().kind == Token::End || parser.at(';');
}

}  // namespace

CreateViewStmt parse_create_view(Parser& parser, bool or_replace) {
  CreateViewStmt view;
  view.or_replace = or_replace;
  view.if_not_exists = parser.accept(K::If, K::Not, K::Exists);
  view.name = parser.take_object_name();
  view.column_aliases = parse_view_columns(parser);
  view.sql = parse_view_query(parser).sql;
  return view;
}

CreateMatviewStmt parse_create_matview(Parser& parser) {
  CreateMatviewStmt view;
  view.if_not_exists = parser.accept(K::If, K::Not, K::Exists);
  view.name = parser.take_object_name();
  parse_view_columns(parser);
  ViewQuery query = parse_view_query(parser);
  view.select_sql = std::move(query.sql);
  view.select_parsed = std::move(query.query);
  view.with_data = !parser.accept(K::With, K::No, K::Data);
  if (view.with_data) parser.accept(K::With, K::Data);
  return view;
}

RefreshMatviewStmt parse_refresh(Parser& parser) {
  RefreshMatviewStmt refresh;
  parser.expect(K::Refresh, K::Materialized, K::View);
  if (parser.at_name(1)) refresh.concurrently = parser.accept(K::Concurrently);
  if (!at_end_of_statement(parser)) refresh.name = ascii_lower(parser.take_object_name());
  if (refresh.name.empty())
    parser.refuse(SqlError(SqlError::Parse, "REFRESH MATERIALIZED VIEW requires a name"));
  parser.accept(K::With, K::Data);
  return refresh;
}

ReindexStmt parse_reindex(Parser& parser) {
  parser.expect(K::Reindex);
  bool refused = parser.at('(');
  if (refused) parser.skip_group();
  const Keyword kind = parser.next().keyword();
  const bool has_kind = parser.accept(K::Table) || parser.accept(K::Index) || parser.accept(K::Database) ||
                        parser.accept(K::Schema) || parser.accept(K::System);
  refused |= parser.accept(K::Concurrently);

  ReindexStmt reindex;
  const bool has_name = !at_end_of_statement(parser);
  if (has_name) reindex.name = parser.take_object_name();
  if (!has_kind)
    reindex.target = has_name ? ReindexStmt::TableOrIndex : ReindexStmt::All;
  else if (kind == K::Table && has_name)
    reindex.target = ReindexStmt::Table;
  else if (kind == K::Index && has_name)
    reindex.target = ReindexStmt::Index;
  else if (kind != K::Database || has_name)
    refused = true;
  if (refused) parser.refuse("REINDEX [DATABASE] or REINDEX [TABLE | INDEX] name");
  return reindex;
}

}  // namespace vorlane
