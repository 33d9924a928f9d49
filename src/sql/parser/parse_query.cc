#include "sql/parser/parse_query.h"

#include <fmt/format.h>
#include <tsl/robin_map.h>

#include <set>

#include "base/ascii.h"
#include "sql/parser/dialect.h"
#include "sql/parser/parse_condition.h"
#include "sql/parser/parse_dml.h"
#include "sql/parser/parse_expr.h"
#include "sql/parser/parse_from.h"
#include "sql/parser/parse_type.h"
#include "sql/tree/expr_traits.h"
#include "sql/tree/statement_traits.h"

namespace vorlane {
namespace {

using K = Keyword;

// --- WITH.

CteDefinition parse_cte(Parser& parser) {
  CteDefinition cte;
  cte.name = ascii_lower(parser.take_name());
  if (parser.accept('(')) {
    do {
      cte.column_aliases.push_back(ascii_lower(parser.take_name()));
      if (!parser.at(',') && !parser.at(')')) parse_type(parser);
    } while (parser.accept(','));
    parser.expect(')');
  }
  parser.expect(K::As);
  if (parser.accept(K::Materialized) || parser.accept(K::Not, K::Materialized))
    parser.refuse("CTE materialization directive");
  parser.expect('(');
  SelectQuery query = parse_query(parser);
  if (!query.ctes.empty()) parser.refuse("nested WITH in CTE body");
  parser.expect(')');
  if (parser.accept(K::From)) {
    parser.take_name();
    parser.refuse("CTE FROM");
  }
  cte.body = std::move(query.body);
  return cte;
}

// The rows of an entry that reads itself come step by step, and can be sorted and counted only behind it.
// What the engine keeps, as in the views of an older file, still gives them all.
void check_recursive_cte(Parser& parser, const CteDefinition& cte) {
  const auto* compound = cte.body.as<CompoundSelect>();
  if (parser.origin() == TextOrigin::Engine || compound == nullptr || compound->op != SetOp::Union) return;
  const bool has_tail = !compound->order_by.empty() || compound->limit || compound->offset;
  if (has_tail && cte_references_self(cte)) parser.refuse("ORDER BY, LIMIT and OFFSET in a recursive query");
}

// --- The clauses of one SELECT.

// Clauses that the engine lacks, in the order in which they are reported.
struct RefusedClause {
  Keyword first;
  Keyword second;  // None for a clause of one word
  const char* name;
};
constexpr RefusedClause kRefusedClauses[] = {
    {K::Exclude, K::None, "SELECT EXCLUDE"},
    {K::Into, K::None, "SELECT INTO"},
    {K::Lateral, K::View, "LATERAL VIEW"},
    {K::Prewhere, K::None, "PREWHERE"},
    {K::Connect, K::By, "CONNECT BY"},
    {K::Start, K::With, "CONNECT BY"},
    {K::Cluster, K::By, "CLUSTER BY"},
    {K::Distribute, K::By, "DISTRIBUTE BY"},
    {K::Sort, K::By, "SORT BY"},
    {K::Window, K::None, "WINDOW definitions"},
    {K::Qualify, K::None, "QUALIFY"},
};

class SelectParser {
 public:
  explicit SelectParser(Parser& parser) : parser_(parser), refusals_(parser) {}

  SelectStmt parse() {
    const bool from_first = parser_.accept(K::From);
    if (from_first) parse_from(parser_, select_);
    if (!from_first || parser_.at(K::Select))
      parse_select_list();
    else
      refusals_.note(kFromWithoutSelect, "FROM without SELECT");
    skip_refused_clauses();
    if (!from_first && parser_.accept(K::From)) parse_from(parser_, select_);
    skip_refused_clauses();
    if (parser_.accept(K::Where)) select_.where_clause = parse_condition(parser_);
    skip_refused_clauses();
    if (parser_.accept(K::Group, K::By)) parse_group_by();
    skip_refused_clauses();
    if (parser_.accept(K::Having)) select_.having = parse_condition(parser_);
    skip_refused_clauses();
    return std::move(select_);
  }

 private:
  enum Rank { kModifiers, kTop, kClauses, kValueTable = 100, kFromWithoutSelect };

  void parse_select_list() {
    parser_.expect(K::Select);
    while (parser_.accept(K::SqlCalcFoundRows) || parser_.accept(K::SqlNoCache) ||
           parser_.accept(K::SqlBigResult) || parser_.accept(K::SqlSmallResult) ||
           parser_.accept(K::StraightJoin) || parser_.accept(K::Distinctrow))
      refusals_.note(kModifiers, "SELECT modifiers");
    if (parser_.accept(K::Distinct)) {
      select_.distinct = true;
      if (parser_.accept(K::On)) {
        parser_.skip_group();
        parser_.refuse("DISTINCT ON");
      }
    } else {
      parser_.accept(K::All);
    }
    if (parser_.at(K::Top) && parser_.next(1).kind == Token::Number) {
      parser_.accept(K::Top);
      parser_.take();
      refusals_.note(kTop, "SELECT TOP");
    }
    if (parser_.accept(K::As, K::Struct) || parser_.accept(K::As, K::Value))
      refusals_.note(kValueTable, "SELECT value table mode");
    do select_.columns.push_back(parse_select_item(parser_));
    while (parser_.accept(','));
  }

  void skip_refused_clauses() {
    for (bool found = true; found;) {
      found = false;
      for (const RefusedClause& clause : kRefusedClauses) {
        if (!parser_.at(clause.first)) continue;
        if (clause.second != K::None && parser_.next(1).keyword() != clause.second) continue;
        parser_.accept(clause.first);
        if (clause.second != K::None) parser_.accept(clause.second);
        skip_clause(parser_);
        refusals_.note(kClauses + static_cast<int>(&clause - kRefusedClauses), clause.name);
        found = true;
      }
    }
  }

  void parse_group_by() {
    if (parser_.accept(K::All)) {
      parser_.refuse("GROUP BY ALL");
    } else {
      do parse_group_by_item();
      while (parser_.accept(','));
    }
    while (parser_.accept(K::With, K::Rollup) || parser_.accept(K::With, K::Cube) ||
           parser_.accept(K::With, K::Totals))
      parser_.refuse("GROUP BY modifiers");
  }

  void parse_group_by_item() {
    const size_t begin = parser_.position();
    if (!parser_.at(K::Rollup, '(') && !parser_.at(K::Cube, '(') && !parser_.at(K::Grouping, K::Sets)) {
      select_.group_by.push_back(parse_expr(parser_));
      return;
    }
    if (!parser_.accept(K::Grouping, K::Sets)) parser_.accept(parser_.next().keyword());
    parser_.skip_group();
    parser_.refuse("expression: ", begin);
  }

  Parser& parser_;
  ClauseRefusals refusals_;
  SelectStmt select_;
};

// --- Set operations.

struct SetOperator {
  SetOp op;
  int strength;  // INTERSECT binds more strongly than the others
};

std::optional<SetOperator> next_set_operator(const Parser& parser) noexcept {
  switch (parser.next().keyword()) {
    case K::Union:
      return SetOperator{SetOp::Union, 1};
    case K::Except:
    case K::Minus:
      return SetOperator{SetOp::Except, 1};
    case K::Intersect:
      return SetOperator{SetOp::Intersect, 2};
    default:
      return std::nullopt;
  }
}

SelectBody parse_set_operand(Parser& parser) {
  constexpr std::string_view kRefusal = "unsupported set expression: ";
  const size_t begin = parser.position();
  switch (parser.next().keyword()) {
    case K::Select:
    case K::From:
      return {make_box<SelectStmt>(SelectParser(parser).parse())};
    case K::Insert:
    case K::Replace:
      return {make_box<InsertStmt>(parse_insert(parser))};
    case K::Update:
      return {make_box<UpdateStmt>(parse_update(parser))};
    case K::Delete:
      return {make_box<DeleteStmt>(parse_delete(parser))};
    case K::Values:
      parser.accept(K::Values);
      do {
        parser.skip_group();
        parser.refuse(kRefusal, begin);  // with the first row
      } while (parser.accept(','));
      break;
    case K::Table:
      parser.accept(K::Table);
      parser.take_object_name();
      break;
    default:
      if (!parser.accept('(')) parser.fail("a query");
      parse_query(parser);
      parser.expect(')');
  }
  parser.refuse(kRefusal, begin);
  return {make_box<SelectStmt>()};
}

SelectBody parse_set_expr(Parser& parser, int strength) {
  SelectBody body = parse_set_operand(parser);
  for (auto next = next_set_operator(parser); next && next->strength > strength;
       next = next_set_operator(parser)) {
    parser.accept(parser.next().keyword());
    CompoundSelect compound;
    compound.op = next->op;
    compound.all = parser.accept(K::All);
    if (!compound.all) parser.accept(K::Distinct);
    if (parser.accept(K::By, K::Name)) parser.refuse("BY NAME set operations");
    compound.left = std::move(body);
    compound.right = parse_set_expr(parser, next->strength);
    body.node = make_box<CompoundSelect>(std::move(compound));
    parser.grow();
  }
  return body;
}

// --- ORDER BY and the limits of a query.

OrderByItem parse_order_by_item(Parser& parser) {
  OrderByItem item;
  // Before a number a plus changes nothing, so that `+2` still names the second column.
  const bool has_plus = parser.accept('+');
  item.expr = parse_expr(parser);
  if (has_plus) {
    const auto* literal = item.expr.as<LiteralExpr>();
    const ValueTag tag = literal != nullptr ? literal->value.tag() : ValueTag::Null;
    if (!is_number(tag)) parser.refuse("unary op: +");
  }
  item.descending = parser.accept(K::Desc);
  if (!item.descending) parser.accept(K::Asc);
  if (parser.accept(K::Nulls, K::First))
    item.nulls_first = true;
  else if (parser.accept(K::Nulls, K::Last))
    item.nulls_first = false;
  if (parser.accept(K::With, K::Fill)) {
    skip_clause(parser);
    parser.refuse("ORDER BY WITH FILL");
  }
  return item;
}

std::optional<int64_t> integer_constant(const Expr& expr) {
  const auto* negation = expr.as<UnaryExpr>();
  if (negation != nullptr && negation->op == UnOp::Neg) {
    const auto* literal = negation->operand->as<LiteralExpr>();
    if (literal == nullptr || literal->value.tag() != ValueTag::Integer) return std::nullopt;
    return literal->value.as_integer() < 0 ? std::numeric_limits<int64_t>::max()
                                           : -literal->value.as_integer();
  }
  const auto* literal = expr.as<LiteralExpr>();
  if (literal == nullptr || literal->value.tag() != ValueTag::Integer) return std::nullopt;
  return literal->value.as_integer();
}

// An integer in ORDER BY is the position of a column in the select list.
void resolve_ordinals(Parser& parser, std::vector<OrderByItem>& order_by) {
  for (OrderByItem& item : order_by) {
    const auto position = integer_constant(item.expr);
    if (!position) continue;
    if (*position < 1 || *position > std::numeric_limits<uint32_t>::max())
      parser.refuse(
          SqlError(SqlError::InvalidValue, fmt::format("ORDER BY position {} out of range", *position)));
    item.output_ordinal = static_cast<uint32_t>(*position - 1);
  }
}

// A column is the same before and after the select list, which then need not be worked out for all rows. So
// its position, and an alias, stand for the column itself.
void follow_ordinal(Parser& parser, const SelectStmt& select, OrderByItem& item) {
  const uint32_t position = *item.output_ordinal;
  if (position >= select.columns.size()) return;
  const auto has_one_place = [](const SelectColumn& column) {
    return column.kind == SelectColumn::Expression;
  };
  const SelectColumn& output = select.columns[position];
  if (!std::all_of(select.columns.begin(), select.columns.begin() + position + 1, has_one_place) ||
      !is_name(output.expr))
    return;
  item.expr = parser.copy(output.expr);
  item.output_ordinal.reset();
}

// A bare name in ORDER BY that is an alias of the select list stands for the expression there.
void resolve_order_by_aliases(Parser& parser, SelectStmt& select) {
  tsl::robin_map<std::string, const SelectColumn*> aliases;  // null for one that occurs twice
  for (const SelectColumn& column : select.columns) {
    if (!column.alias) continue;
    const auto [place, added] = aliases.emplace(ascii_lower(*column.alias), &column);
    if (!added) place.value() = nullptr;
  }
  for (OrderByItem& item : select.order_by) {
    if (item.output_ordinal) {
      follow_ordinal(parser, select, item);
      continue;
    }
    const auto* name = item.expr.as<ColumnExpr>();
    const auto found = name != nullptr ? aliases.find(name->name.str()) : aliases.end();
    if (found == aliases.end()) continue;
    if (found->second == nullptr) {
      parser.refuse(SqlError(SqlError::AmbiguousColumn, name->name.view()));
      continue;
    }
    const Expr& named = found->second->expr;
    if (!is_name(named)) item.output_name = found->second->alias;
    item.expr = parser.copy(named);
  }
}

// What stands behind the SELECTs of a query and belongs to all of them.
struct QueryTail {
  std::vector<OrderByItem> order_by;
  std::optional<Expr> limit;
  std::optional<Expr> offset;

  bool empty() const noexcept { return order_by.empty() && !limit && !offset; }
};

class QueryTailParser {
 public:
  // `refusals` are those of the whole query.
  QueryTailParser(Parser& parser, ClauseRefusals& refusals) : parser_(parser), refusals_(refusals) {}

  QueryTail parse() {
    if (parser_.accept(K::Order, K::By)) parse_order_by();
    while (parse_limit() || parse_offset()) {
    }
    while (skip_refused_clause()) {
    }
    return std::move(tail_);
  }

 private:
  enum Rank { kFetch, kLocking, kFor, kSettings, kFormat, kPipe, kInterpolate, kLimitBy };

  void parse_order_by() {
    if (parser_.accept(K::All)) {
      parser_.refuse("ORDER BY ALL");
      return;
    }
    tail_.order_by = parse_order_by_list(parser_);
    resolve_ordinals(parser_, tail_.order_by);
    if (parser_.accept(K::Interpolate)) {
      skip_clause(parser_);
      refusals_.note(kInterpolate, "ORDER BY INTERPOLATE");
    }
  }

  bool parse_limit() {
    if (tail_.limit || !parser_.accept(K::Limit)) return false;
    if (parser_.accept(K::All)) return true;
    tail_.limit = parse_expr(parser_);
    if (parser_.accept(',')) {  // LIMIT offset, count
      tail_.offset = std::move(tail_.limit);
      tail_.limit = parse_expr(parser_);
    }
    if (parser_.accept(K::By)) {
      parse_expr_list(parser_);
      refusals_.note(kLimitBy, "LIMIT BY");
    }
    return true;
  }

  bool parse_offset() {
    if (tail_.offset || !parser_.accept(K::Offset)) return false;
    tail_.offset = parse_expr(parser_);
    if (!parser_.accept(K::Rows)) parser_.accept(K::Row);
    return true;
  }

  bool skip_refused_clause() {
    if (parser_.accept(K::Fetch)) {
      skip_clause(parser_);
      parser_.accept(K::With, K::Ties);
      refusals_.note(kFetch, "FETCH");
    } else if (parser_.accept(K::For)) {
      const bool locks =
          parser_.at(K::Update) || parser_.at(K::Share) || parser_.at(K::No) || parser_.at(K::Key);
      skip_clause(parser_);
      refusals_.note(locks ? kLocking : kFor, locks ? "query locking clause" : "query FOR clause");
    } else if (parser_.accept(K::Settings)) {
      skip_clause(parser_);
      refusals_.note(kSettings, "query SETTINGS");
    } else if (parser_.accept(K::Format)) {
      skip_clause(parser_);
      refusals_.note(kFormat, "query FORMAT");
    } else if (parser_.accept("|>"_symbol)) {
      while (!parser_.at_end_of_query()) parser_.skip_token();
      refusals_.note(kPipe, "query pipe operators");
    } else {
      return false;
    }
    return true;
  }

  Parser& parser_;
  ClauseRefusals& refusals_;
  QueryTail tail_;
};

void attach_tail(Parser& parser, QueryTail tail, SelectBody& body) {
  if (auto* select = body.as<SelectStmt>()) {
    select->order_by = std::move(tail.order_by);
    select->limit = std::move(tail.limit);
    select->offset = std::move(tail.offset);
    if (!select->order_by.empty()) resolve_order_by_aliases(parser, *select);
  } else if (auto* compound = body.as<CompoundSelect>()) {
    compound->order_by = std::move(tail.order_by);
    compound->limit = std::move(tail.limit);
    compound->offset = std::move(tail.offset);
  } else if (!tail.empty()) {
    parser.refuse(SqlError(SqlError::Parse, "ORDER BY / LIMIT / OFFSET not allowed on DML CTE body"));
  }
}

}  // namespace

bool at_query(const Parser& parser) noexcept {
  switch (parser.next().keyword()) {
    case K::Select:
    case K::With:
      return true;
    case K::Values:
      return parser.at(K::Values, '(');
    case K::Insert:
      return parser.at(K::Insert, K::Into);
    case K::Delete:
      return parser.at(K::Delete, K::From);
    case K::Update:
      return parser.at_name(1);
    default:
      return false;
  }
}

SelectQuery parse_query(Parser& parser) {
  const Parser::Level level(parser);
  SelectQuery query;
  parse_with_clause(parser, query);
  query.body = parse_query_body(parser);
  return query;
}

void parse_with_clause(Parser& parser, SelectQuery& query) {
  if (!parser.accept(K::With)) return;
  query.recursive = parser.accept(K::Recursive);
  std::set<std::string> names;
  do {
    query.ctes.push_back(parse_cte(parser));
    if (query.recursive) check_recursive_cte(parser, query.ctes.back());
    const std::string& name = query.ctes.back().name;
    if (!names.insert(name).second) parser.refuse(SqlError(SqlError::DuplicateCteName, name));
  } while (parser.accept(','));
}

SelectBody parse_query_body(Parser& parser) {
  ClauseRefusals refusals(parser);
  SelectBody body = parse_set_expr(parser, 0);
  attach_tail(parser, QueryTailParser(parser, refusals).parse(), body);
  return body;
}

Box<SelectStmt> parse_subquery(Parser& parser) {
  SelectQuery query = parse_query(parser);
  parser.expect(')');
  if (!query.ctes.empty()) parser.refuse("CTEs in subqueries");
  if (query.body.is_dml()) parser.refuse("WITH-DML inside subqueries (PG forbids)");
  if (auto* select = std::get_if<Box<SelectStmt>>(&query.body.node)) return std::move(*select);
  parser.refuse("UNION/INTERSECT/EXCEPT in subqueries");
  return make_box<SelectStmt>();
}

SelectColumn parse_select_item(Parser& parser) {
  if (parser.accept('*')) {
    parse_wildcard_options(parser);
    return {.kind = SelectColumn::AllColumns, .expr = {}, .alias = {}};
  }
  if (accept_qualified_wildcard(parser)) {
    parser.refuse("qualified wildcard (table.*)");
    parse_wildcard_options(parser);
    return {};
  }
  SelectColumn item{SelectColumn::Expression, parse_expr(parser), parse_alias(parser, is_no_column_alias)};
  item.is_named_by_text = !item.alias && !is_name(item.expr);
  return item;
}

void parse_wildcard_options(Parser& parser) {
  const auto refuse = [&](const char* option) {
    skip_clause(parser);
    parser.refuse(option);
  };
  if (parser.accept(K::Ilike)) refuse("wildcard ILIKE");
  if (parser.accept(K::Exclude)) refuse("wildcard EXCLUDE");
  if (parser.accept(K::Except, '(')) {
    parse_expr_list(parser);
    parser.expect(')');
    refuse("wildcard EXCEPT");
  }
  if (parser.accept(K::Replace)) refuse("wildcard REPLACE");
  if (parser.accept(K::Rename)) refuse("wildcard RENAME");
}

std::vector<OrderByItem> parse_order_by_list(Parser& parser) {
  std::vector<OrderByItem> list;
  do list.push_back(parse_order_by_item(parser));
  while (parser.accept(','));
  return list;
}

std::optional<std::string> parse_alias(Parser& parser, bool (*is_no_alias)(Keyword) noexcept) {
  if (parser.accept(K::As)) {
    if (parser.next().kind == Token::Text) return parser.take_text().str();
    return parser.take_name();
  }
  if (!parser.at_name() || is_no_alias(parser.next().keyword())) return std::nullopt;
  return parser.take_name();
}

void skip_clause(Parser& parser) {
  while (!parser.at_end_of_query() && !is_no_table_alias(parser.next().keyword())) parser.skip_token();
}

}  // namespace vorlane
