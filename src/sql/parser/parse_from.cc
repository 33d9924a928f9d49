#include "sql/parser/parse_from.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/ascii.h"
#include "sql/parser/dialect.h"
#include "sql/parser/parse_condition.h"
#include "sql/parser/parse_expr.h"
#include "sql/parser/parse_query.h"
#include "sql/parser/parse_type.h"
#include "sql/tree/statement_traits.h"

namespace vorlane {
namespace {

using K = Keyword;

// The clauses of a source that are refused, in the order in which they are reported.
enum SourceClause {
  kHints,
  kVersion,
  kOrdinality,
  kPartitions,
  kJsonPath,
  kSample,
  kIndexHints,
  kMissingAlias,
  kColumnAliases,
};

std::optional<std::string> parse_table_alias(Parser& parser, ClauseRefusals& refusals) {
  auto alias = parse_alias(parser, is_no_table_alias);
  if (alias && parser.at('(')) {
    parser.skip_group();
    refusals.note(kColumnAliases, "table column aliases");
  }
  return alias;
}

// --- Tables and table functions.

class NamedTableParser {
 public:
  explicit NamedTableParser(Parser& parser) : parser_(parser), refusals_(parser) {}

  FromItem parse() {
    if (is_no_table_name(parser_.next().keyword())) parser_.fail_reserved("a table");
    item_.name = parser_.take_object_name();
    if (parser_.at('[')) {
      parser_.skip_group();
      refusals_.note(kJsonPath, "table JSON path");
    }
    if (parser_.at('(')) parse_arguments();
    if (parser_.accept(K::With, K::Ordinality)) refusals_.note(kOrdinality, "WITH ORDINALITY");
    skip_options();
    item_.alias = parse_table_alias(parser_, refusals_);
    skip_options();
    return std::move(item_);
  }

 private:
  void parse_arguments() {
    parser_.attach_next();
    parser_.expect('(');
    item_.args.emplace();
    if (parser_.accept(')')) return;
    do parse_argument();
    while (parser_.accept(','));
    if (parser_.accept(K::Settings)) {
      while (!parser_.at_end_of_query()) parser_.skip_token();
      parser_.refuse("table function SETTINGS");
    }
    parser_.expect(')');
  }

  void parse_argument() {
    bool positional = !parser_.accept('*') && !accept_qualified_wildcard(parser_);
    if (positional) item_.args->push_back(parse_expr(parser_));
    if (parser_.accept("=>"_symbol) || parser_.accept(':')) {
      parse_expr(parser_);
      positional = false;
    }
    if (!positional) parser_.refuse("non-positional table function argument");
  }

  // Some dialects have these before the alias, some behind it.
  void skip_options() {
    if (parser_.accept(K::For, K::SystemTime) || parser_.accept(K::For, K::Version)) {
      skip_clause(parser_);
      refusals_.note(kVersion, "table version");
    }
    if (parser_.accept(K::Partition, '(')) {
      parse_expr_list(parser_);
      parser_.expect(')');
      refusals_.note(kPartitions, "table partitions");
    }
    if (parser_.accept(K::Tablesample)) {
      skip_clause(parser_);
      refusals_.note(kSample, "TABLESAMPLE");
    }
    if (parser_.accept(K::With, '(')) {
      parse_expr_list(parser_);
      parser_.expect(')');
      refusals_.note(kHints, "table hints");
    }
    if (parser_.accept(K::Use, K::Index) || parser_.accept(K::Force, K::Index) ||
        parser_.accept(K::Ignore, K::Index)) {
      parser_.skip_group();
      refusals_.note(kIndexHints, "table index hints");
    }
  }

  Parser& parser_;
  ClauseRefusals refusals_;
  FromItem item_;
};

// --- Queries in FROM.

FromItem parse_derived_table(Parser& parser, bool lateral) {
  ClauseRefusals refusals(parser);
  parser.expect('(');
  SelectQuery query = parse_query(parser);
  parser.expect(')');
  if (modifies_data(query.body)) parser.refuse("INSERT, UPDATE or DELETE as a derived table");
  if (modifies_data(query)) parser.refuse("WITH-DML inside subqueries (PG forbids)");

  FromItem item;
  const auto alias = parse_table_alias(parser, refusals);
  if (!alias) refusals.note(kMissingAlias, "derived table requires alias");
  if (parser.accept(K::Tablesample)) {
    skip_clause(parser);
    refusals.note(kSample, "TABLESAMPLE");
  }
  item.name = alias.value_or("");
  item.subquery = make_box<DerivedTable>(std::move(query), lateral);
  return item;
}

// --- JSON_TABLE.

std::string parse_json_table_path(Parser& parser) {
  switch (parser.next().kind) {
    case Token::Text:
    case Token::QuotedName:
      return parser.take_text().str();
    case Token::DollarText: {
      const std::string_view text = parser.text_of(parser.take());
      const size_t tag_length = text.find('$', 1) + 1;
      return std::string(text.substr(tag_length, text.size() - 2 * tag_length));
    }
    case Token::OtherLiteral:
    case Token::Number:
    case Token::Placeholder:
    case Token::Word:
      parser.refuse(
          fmt::format("JSON_TABLE path must be a string literal, got: {}", parser.text_of(parser.take())));
      return {};
    default:
      parser.fail("a path");
  }
}

std::vector<JsonTableColumn> parse_json_table_columns(Parser& parser);

JsonTableColumn parse_json_table_column(Parser& parser) {
  JsonTableColumn column;
  if (parser.accept(K::Nested)) {
    parser.accept(K::Path);
    column.kind = JsonTableColumn::Nested;
    column.path = parse_json_table_path(parser);
    column.columns = parse_json_table_columns(parser);
    return column;
  }
  column.name = parser.take_name();
  if (parser.accept(K::For, K::Ordinality)) {
    column.kind = JsonTableColumn::Ordinality;
    return column;
  }
  column.type = parse_type(parser);
  column.exists = parser.accept(K::Exists);
  parser.expect(K::Path);
  column.path = parse_json_table_path(parser);
  if (parser.at(K::With) && parser.origin() == TextOrigin::User) parser.refuse("JSON_TABLE WITH WRAPPER");
  // What ON EMPTY and ON ERROR ask for does not count.
  while (!parser.at(',') && !parser.at_end_of_query()) parser.skip_token();
  return column;
}

std::vector<JsonTableColumn> parse_json_table_columns(Parser& parser) {
  const Parser::Level level(parser);
  std::vector<JsonTableColumn> columns;
  parser.expect(K::Columns, '(');
  do columns.push_back(parse_json_table_column(parser));
  while (parser.accept(','));
  parser.expect(')');
  return columns;
}

FromItem parse_json_table(Parser& parser) {
  ClauseRefusals refusals(parser);
  FromItem item;
  parser.expect(K::JsonTable);
  parser.attach_next();
  parser.expect('(');
  JsonTableSpec& spec = item.json_table.emplace();
  spec.source = parse_expr(parser);
  parser.expect(',');
  spec.root_path = parse_json_table_path(parser);
  spec.columns = parse_json_table_columns(parser);
  parser.expect(')');
  item.name = parse_table_alias(parser, refusals).value_or("json_table");
  return item;
}

// --- Other sources, which are only recognised.

// A join in parentheses.
void skip_joined_group(Parser& parser) {
  const Parser::Level level(parser);
  parser.expect('(');
  parse_table_factor(parser);
  while (at_join(parser)) parse_join(parser);
  parser.expect(')');
}

std::string name_refused_source(const Parser& parser, size_t begin) {
  return "non-table FROM source: " + parser.rendering(begin);
}

FromItem refuse_source(Parser& parser) {
  ClauseRefusals refusals(parser);
  const size_t begin = parser.position();
  if (parser.at('(')) {
    skip_joined_group(parser);
  } else {
    parser.take_object_name();
    if (parser.at('(')) parser.skip_group();
  }
  refusals.note(0, name_refused_source(parser, begin));
  parse_table_alias(parser, refusals);
  return {};
}

bool at_other_source(const Parser& parser) noexcept {
  return parser.at('(') || parser.at(K::Unnest, '(') || parser.at(K::Table, '(') ||
         parser.at(K::Xmltable, '(') || parser.at(K::Openjson, '(');
}

// --- Joins.

// The words up to the joined table.
JoinType parse_join_type(Parser& parser) {
  const size_t begin = parser.position();
  JoinType type = JoinType::Inner;
  if (parser.accept(K::Cross))
    type = JoinType::Cross;
  else if (parser.accept(K::Left))
    type = JoinType::Left;
  else if (parser.accept(K::Right))
    type = JoinType::Right;
  else if (parser.accept(K::Full))
    type = JoinType::FullOuter;
  else
    parser.accept(K::Inner);
  // OUTER alone was once read as INNER, and still is in what the engine keeps.
  const bool is_inner = type == JoinType::Inner || type == JoinType::Cross;
  const bool lacks_side = parser.accept(K::Outer) && is_inner && parser.origin() == TextOrigin::User;
  if (parser.accept(K::Join)) {
    if (lacks_side) parser.refuse("join type: ", begin);
    return type;
  }

  const bool has_join = parser.accept(K::Semi) || parser.accept(K::Anti) || parser.accept(K::Asof);
  if (has_join || (!parser.accept(K::Apply) && !parser.accept(K::StraightJoin))) parser.expect(K::Join);
  parser.refuse("join type: ", begin);
  return type;
}

void parse_join_constraint(Parser& parser, JoinClause& join) {
  const size_t begin = parser.position();
  if (parser.accept(K::On)) {
    join.on_clause = parse_condition(parser);
  } else if (parser.accept(K::Using)) {
    parser.skip_group();
    parser.refuse("join constraint: ", begin);
  }
}

}  // namespace

FromItem parse_table_factor(Parser& parser) {
  const bool lateral = parser.accept(K::Lateral);
  if (parser.at('(', K::Select) || parser.at('(', K::With) || parser.at('(', K::Values) ||
      parser.at('(', K::Insert) || parser.at('(', K::Update) || parser.at('(', K::Delete))
    return parse_derived_table(parser, lateral);
  if (lateral || at_other_source(parser)) return refuse_source(parser);
  if (parser.at(K::JsonTable, '(')) return parse_json_table(parser);

  ClauseRefusals refusals(parser);
  FromItem item = NamedTableParser(parser).parse();
  const size_t begin = parser.position();
  if (parser.accept(K::Pivot) || parser.accept(K::Unpivot) || parser.accept(K::MatchRecognize)) {
    parser.skip_group();
    refusals.note(0, name_refused_source(parser, begin));
    parse_table_alias(parser, refusals);
  }
  return item;
}

void parse_from(Parser& parser, SelectStmt& select) {
  select.from = parse_table_factor(parser);

  const auto parse_joins = [&] {
    while (at_join(parser)) select.joins.push_back(parse_join(parser));
  };
  parse_joins();
  while (parser.accept(',')) {
    FromItem item = parse_table_factor(parser);
    if (item.json_table) parser.refuse("JSON_TABLE in extra FROM positions not supported");
    select.joins.push_back({JoinType::Cross, std::move(item), std::nullopt});
    parse_joins();
  }
  for (const JoinClause& join : select.joins)
    if (join.source.is_lateral() &&
        (join.join_type == JoinType::Right || join.join_type == JoinType::FullOuter))
      parser.refuse("LATERAL is not allowed on the right side of RIGHT JOIN or FULL OUTER JOIN");
}

bool at_join(const Parser& parser) noexcept {
  switch (parser.next().keyword()) {
    case K::Join:
    case K::Inner:
    case K::Left:
    case K::Right:
    case K::Full:
    case K::Cross:
    case K::Outer:
    case K::Natural:
    case K::Global:
    case K::Semi:
    case K::Anti:
    case K::Asof:
    case K::StraightJoin:
      return true;
    default:
      return false;
  }
}

JoinClause parse_join(Parser& parser) {
  if (parser.accept(K::Global)) parser.refuse("GLOBAL JOIN");
  const bool natural = parser.accept(K::Natural);
  const JoinType type = parse_join_type(parser);
  FromItem item = parse_table_factor(parser);
  if (item.json_table) parser.refuse("JSON_TABLE on right side of JOIN");
  JoinClause join{type, std::move(item), std::nullopt};
  if (natural) parser.refuse("join constraint: NATURAL");
  if (parser.accept(K::MatchCondition)) parser.skip_group();
  parse_join_constraint(parser, join);
  return join;
}

}  // namespace vorlane
