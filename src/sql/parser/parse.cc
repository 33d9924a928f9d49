#include "sql/parser/parse.h"

#include "sql/parser/parse_expr.h"
#include "sql/parser/parse_statement.h"
#include "sql/parser/parser.h"

namespace vorlane {
namespace {

// Moves to the next statement. False at the end of the text.
bool skip_to_statement(Parser& parser) {
  while (parser.accept(';')) {
  }
  return parser.next().kind != Token::End;
}

Statement parse_whole_statement(Parser& parser) {
  Statement statement = parse_statement(parser);
  if (parser.next().kind != Token::End && !parser.at(';')) parser.fail("the end of the statement");
  return statement;
}

void check_names(Statement& statement, TextOrigin origin) {
  const auto* view = statement.as<CreateViewStmt>();
  if (view != nullptr && origin == TextOrigin::User)
    parse_sql(view->sql, TextOrigin::User);
  else
    resolve_qualifiers(statement, origin);
}

}  // namespace

Statement parse_sql(std::string_view sql, TextOrigin origin) {
  Parser parser(sql, Parser::OneStatement, origin);
  if (!skip_to_statement(parser)) throw SqlError(SqlError::Parse, "empty SQL");
  Statement statement = parse_whole_statement(parser);
  if (skip_to_statement(parser)) {
    do parse_whole_statement(parser);
    while (skip_to_statement(parser));
    throw SqlError(SqlError::Unsupported, "multiple statements");
  }
  parser.throw_refusal();
  check_names(statement, origin);
  return statement;
}

std::vector<Statement> parse_sql_multi(std::string_view sql, TextOrigin origin) {
  Parser parser(sql, Parser::Script, origin);
  std::vector<Statement> statements;
  while (skip_to_statement(parser)) {
    statements.push_back(parse_whole_statement(parser));
    parser.throw_refusal();
  }
  if (statements.empty()) throw SqlError(SqlError::Parse, "empty SQL");
  for (Statement& statement : statements) check_names(statement, origin);
  return statements;
}

Expr parse_stored_expression(std::string_view sql) {
  Parser parser(sql, Parser::StoredExpression);
  Expr expr = parse_expr(parser);
  if (parser.next().kind != Token::End) parser.fail("the end of the expression");
  parser.throw_refusal();
  return expr;
}

}  // namespace vorlane
