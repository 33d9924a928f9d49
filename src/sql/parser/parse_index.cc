#include "sql/parser/parse_index.h"

#include <fmt/format.h>

#include "base/ascii.h"
#include "base/utf8.h"
#include "sql/fts/analyze.h"
#include "sql/parser/dialect.h"
#include "sql/parser/parse_expr.h"
#include "sql/tree/expr_traits.h"

namespace vorlane {
namespace {

using K = Keyword;

// --- Keys.

struct TokenRange {
  size_t begin;
  size_t end;
};

// Whether the first and the last token are the two halves of one pair.
bool is_parenthesized(const Parser& parser, TokenRange range) {
  if (parser.token_at(range.begin).symbol() != '(') return false;
  size_t depth = 0;
  for (size_t at = range.begin; at < range.end; ++at) {
    const SymbolCode symbol = parser.token_at(at).symbol();
    if (symbol == '(') ++depth;
    if (symbol == ')' && --depth == 0) return at + 1 == range.end;
  }
  return false;
}

TokenRange without_parentheses(const Parser& parser, TokenRange range) {
  while (is_parenthesized(parser, range)) range = {range.begin + 1, range.end - 1};
  return range;
}

// A key is a column or an expression; parentheses around either change nothing. The text of an expression
// leaves out a COLLATE behind it.
IndexKeySpec parse_key(Parser& parser) {
  const size_t begin = parser.position();
  Expr expr = parse_expr(parser);
  TokenRange range = without_parentheses(parser, {begin, parser.position()});
  std::optional<Collation> collation;
  if (auto* collate = expr.as<CollateExpr>()) {
    collation = collate->collation;
    do --range.end;
    while (parser.token_at(range.end).keyword() != K::Collate);
    range = without_parentheses(parser, range);
    Expr operand = std::move(*collate->operand);
    expr = std::move(operand);
  }

  if (expr.kind() == ExprKind::Column) {
    const Token& name = parser.token_at(range.begin);
    const std::string_view text = parser.text_of(name);
    return {name.kind == Token::QuotedName ? unquote(text) : std::string(text), collation};
  }
  if (collation && *collation != Collation::Binary)
    parser.refuse("expression index keys require BINARY collation");
  if (expr_has_parameter(expr)) parser.refuse("bound parameters");
  if (const auto problem = check_volatile_and_time_zone(expr, "index expression")) parser.refuse(*problem);
  return {StoredExpr{std::move(expr), parser.rendering(range.begin, range.end)}, collation};
}

void parse_keys(Parser& parser, CreateIndexStmt& index) {
  parser.expect('(');
  if (parser.accept(')')) {
    parser.refuse(SqlError(SqlError::Parse, "index must have at least one column"));
    return;
  }
  do {
    index.keys.push_back(parse_key(parser));
    // An operator class, the direction and the place of NULLs change nothing.
    if (parser.at_name() && !parser.at(K::Asc) && !parser.at(K::Desc) && !parser.at(K::Nulls))
      parser.take_object_name();
    if (!parser.accept(K::Asc)) parser.accept(K::Desc);
    if (!parser.accept(K::Nulls, K::First)) parser.accept(K::Nulls, K::Last);
  } while (parser.accept(','));
  parser.expect(')');
}

// --- Methods and their options.

struct IndexOption {
  std::string key;                   // in lower case
  std::optional<std::string> value;  // without quotes; none when it is neither a text nor a name
  std::string written;               // the value as it stands in the statement
};

// One `key = value`. None when it was refused.
std::optional<IndexOption> parse_index_option(Parser& parser, const char* method) {
  const size_t begin = parser.position();
  const bool has_key = parser.at_name() && parser.next(1).symbol() == '=';
  parse_expr(parser, strength::kComparison);
  const std::string key = parser.rendering(begin);
  if (!parser.accept('=')) {
    parser.refuse(fmt::format("{} WITH option must be `key = value`, got: {}", method, key));
    return std::nullopt;
  }
  if (!has_key) parser.refuse(fmt::format("{} WITH option key: {}", method, key));

  IndexOption option = {ascii_lower(key), {}, {}};
  const size_t value = parser.position();
  const bool stands_alone = parser.next(1).symbol() == ',' || parser.next(1).symbol() == ')';
  if (stands_alone && parser.next().kind == Token::Text)
    option.value = parser.take_text().str();
  else if (stands_alone && parser.at_name())
    option.value = parser.take_name();
  else
    parse_expr(parser);
  option.written = parser.rendering(value);
  return option;
}

// Passes each option behind WITH to `use`.
template <class Use>
void parse_index_options(Parser& parser, const char* method, Use use) {
  if (!parser.accept(K::With)) return;
  parser.expect('(');
  do {
    if (const auto option = parse_index_option(parser, method)) use(*option);
  } while (parser.accept(','));
  parser.expect(')');
}

void refuse_value(Parser& parser, const char* name, const IndexOption& option) {
  parser.refuse(SqlError(SqlError::Parse,
                         fmt::format("{} value must be a string literal, got: {}", name, option.written)));
}

GinKind parse_gin_options(Parser& parser) {
  std::string op_class = "jsonb_ops";
  parse_index_options(parser, "GIN", [&](const IndexOption& option) {
    if (option.key != "ops")
      parser.refuse(fmt::format("GIN WITH option: unknown key '{}' (only 'ops' supported)", option.key));
    else if (!option.value)
      refuse_value(parser, "GIN ops", option);
    else
      op_class = ascii_lower(*option.value);
  });
  if (op_class == "jsonb_path_ops") return {GinOpClass::JsonbPathOps};
  if (op_class != "jsonb_ops")
    parser.refuse(fmt::format("GIN opclass '{}'; supported: jsonb_ops, jsonb_path_ops", op_class));
  return {GinOpClass::JsonbOps};
}

FtsKind parse_fts_options(Parser& parser) {
  std::string config = "english";
  parse_index_options(parser, "FTS", [&](const IndexOption& option) {
    if (option.key != "config")
      parser.refuse(fmt::format("FTS WITH option: unknown key '{}' (only 'config' supported)", option.key));
    else if (!option.value)
      refuse_value(parser, "FTS config", option);
    else
      config = *option.value;
  });
  return {parser.value_or_refusal([&] { return static_cast<uint8_t>(parse_ts_config(config)); })};
}

std::vector<std::string> split_filters(std::string_view list) {
  std::vector<std::string> columns;
  while (!list.empty()) {
    const size_t end = std::min(list.find(','), list.size());
    const std::string_view name = trim_white_space(list.substr(0, end));
    if (!name.empty()) columns.push_back(ascii_lower(name));
    list.remove_prefix(std::min(end + 1, list.size()));
  }
  return columns;
}

AnnKind parse_ann_options(Parser& parser, std::vector<std::string>& filter_columns) {
  std::string metric = "l2";
  parse_index_options(parser, "ANN", [&](const IndexOption& option) {
    if (!option.value)
      refuse_value(parser, fmt::format("ANN '{}'", option.key).c_str(), option);
    else if (option.key == "metric")
      metric = ascii_lower(*option.value);
    else if (option.key == "filters")
      filter_columns = split_filters(*option.value);
    else
      parser.refuse(
          fmt::format("ANN WITH option: unknown key '{}' (supported: metric, filters)", option.key));
  });
  if (metric == "cosine") return {Metric::Cosine};
  if (metric == "ip" || metric == "inner" || metric == "inner_product") return {Metric::Inner};
  if (metric != "l2") parser.refuse(fmt::format("ANN metric '{}'; supported: l2, inner, cosine", metric));
  return {Metric::L2};
}

void parse_method_options(Parser& parser, const std::string& method, CreateIndexStmt& index) {
  if (equals_ignore_case(method, "gin")) {
    index.kind = parse_gin_options(parser);
  } else if (equals_ignore_case(method, "fts")) {
    index.kind = parse_fts_options(parser);
  } else if (equals_ignore_case(method, "ann")) {
    index.kind = parse_ann_options(parser, index.ann_filter_cols);
  } else {
    if (!equals_ignore_case(method, "btree"))
      parser.refuse(fmt::format("index method {}; supported: BTREE, GIN, FTS, ANN", method));
    if (parser.accept(K::With)) parser.skip_group();
  }
}

}  // namespace

CreateIndexStmt parse_create_index(Parser& parser, bool unique) {
  CreateIndexStmt index;
  index.unique = unique;
  index.concurrently = parser.accept(K::Concurrently);
  index.if_not_exists = parser.accept(K::If, K::Not, K::Exists);
  if (parser.at(K::On) && !parser.at(K::On, K::On))
    parser.refuse(SqlError(SqlError::Parse, "index name required"));
  else
    index.index_name = parser.take_object_name();
  parser.expect(K::On);
  index.table_name = parser.take_object_name();

  std::string method = "btree";
  if (parser.accept(K::Using)) {
    const bool known = parser.at(K::Hash) || parser.at(K::Gist) || parser.at(K::Spgist) || parser.at(K::Brin);
    method = parser.take_name();
    if (known) method = ascii_upper(method);
  }
  parse_keys(parser, index);
  if (parser.accept(K::Include)) parser.skip_group();
  if (parser.accept(K::Nulls, K::Not, K::Distinct)) parser.refuse("UNIQUE NULLS NOT DISTINCT");
  parser.accept(K::Nulls, K::Distinct);
  parse_method_options(parser, method, index);

  if (parser.accept(K::Where)) {
    const size_t begin = parser.position();
    // Any condition will do: none here decides what a query finds, and dumps hold those of older indexes.
    index.predicate = StoredExpr{parse_expr(parser), parser.rendering(begin)};
    if (const auto problem = check_partial_predicate(index.predicate->expr)) parser.refuse(*problem);
  }
  return index;
}

}  // namespace vorlane
