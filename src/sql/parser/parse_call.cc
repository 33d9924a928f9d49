#include "sql/parser/parse_call.h"

#include <fmt/format.h>

#include "sql/parser/parse_condition.h"
#include "sql/parser/parse_expr.h"
#include "sql/parser/parse_query.h"
#include "sql/tree/expr_traits.h"

namespace vorlane {
namespace {

using K = Keyword;

FrameBound parse_frame_bound(Parser& parser) {
  if (parser.accept(K::Current, K::Row)) return {FrameBound::CurrentRow, {}};
  if (parser.accept(K::Unbounded, K::Preceding)) return {FrameBound::UnboundedPreceding, {}};
  if (parser.accept(K::Unbounded, K::Following)) return {FrameBound::UnboundedFollowing, {}};
  Expr offset = parse_expr(parser);
  if (parser.accept(K::Preceding)) return {FrameBound::Preceding, boxed(std::move(offset))};
  parser.expect(K::Following);
  return {FrameBound::Following, boxed(std::move(offset))};
}

std::optional<WindowFrame> parse_window_frame(Parser& parser) {
  WindowFrame frame;
  if (parser.accept(K::Rows)) {
    frame.units = FrameUnits::Rows;
  } else if (parser.accept(K::Groups)) {
    frame.units = FrameUnits::Groups;
    parser.refuse("GROUPS window frame");
  } else if (!parser.accept(K::Range)) {
    return std::nullopt;
  }
  const bool between = parser.accept(K::Between);
  frame.start = parse_frame_bound(parser);
  if (between) {
    parser.expect(K::And);
    frame.end = parse_frame_bound(parser);
  }
  return frame;
}

// What stands in the parentheses behind OVER.
WindowSpec parse_window_spec(Parser& parser) {
  WindowSpec spec;
  parser.expect('(');
  const bool at_clause = parser.at(K::Partition, K::By) || parser.at(K::Order, K::By) || parser.at(K::Rows) ||
                         parser.at(K::Range) || parser.at(K::Groups);
  if (parser.at_name() && !at_clause) {
    parser.take();
    parser.refuse("named base windows");
  }
  if (parser.accept(K::Partition, K::By)) spec.partition_by = parse_expr_list(parser);
  if (parser.accept(K::Order, K::By)) spec.order_by = parse_order_by_list(parser);
  spec.frame = parse_window_frame(parser);
  parser.expect(')');
  return spec;
}

// What was written in and around the parentheses of one call.
struct Call {
  std::string name;
  std::vector<Expr> args;  // without the star of COUNT(*)
  bool distinct = false;
  bool counts_rows = false;  // COUNT(*) or COUNT()
  Box<Expr> filter;
  std::optional<WindowSpec> window;

  // Some window functions may say that they respect NULLs, which they do.
  bool may_respect_nulls() const noexcept {
    return window && (name == "LAG" || name == "LEAD" || name == "FIRST_VALUE" || name == "LAST_VALUE");
  }
};

class CallParser {
 public:
  CallParser(Parser& parser, std::string name) : parser_(parser), refusals_(parser) {
    call_.name = std::move(name);
  }

  Expr parse() {
    parser_.attach_next();
    parser_.expect('(');
    parse_arguments();
    parser_.expect(')');
    parse_what_follows();
    refuse_clauses();
    refuse_combinations();
    return call_.window ? window_function() : plain_function();
  }

 private:
  // Of several refused clauses, the first of these is reported.
  enum Rank { kParametric, kNullTreatment, kWithinGroup, kSubquery, kClause };

  void parse_arguments() {
    if (at_query(parser_)) {
      parse_query(parser_);
      refusals_.note(kSubquery, "subquery in function");
      return;
    }
    if (parser_.accept(K::Distinct))
      call_.distinct = true;
    else
      parser_.accept(K::All);

    size_t count = 0;
    bool star = false;
    if (!parser_.at(')')) {
      do {
        ++count;
        if (parser_.accept('*'))
          star = true;
        else
          parse_argument();
      } while (parser_.accept(','));
    }
    call_.counts_rows = call_.name == "COUNT" && count == (star ? 1 : 0);
    if (star && !call_.counts_rows)
      parser_.refuse(fmt::format("wildcard must be the sole argument of COUNT, got {}", call_.name));
    while (at_clause()) parse_clause();
  }

  void parse_argument() {
    if (accept_qualified_wildcard(parser_)) return refuse_argument();
    call_.args.push_back(parse_expr(parser_));
    if (!parser_.accept("=>"_symbol) && !parser_.accept(':')) return;
    parse_expr(parser_);
    refuse_argument();
  }
  void refuse_argument() { parser_.refuse(fmt::format("function arg type in {}", call_.name)); }

  // Clauses inside the parentheses, behind the arguments.
  bool at_clause() const noexcept {
    switch (parser_.next().keyword()) {
      case K::Order:
      case K::Limit:
      case K::On:
      case K::Having:
      case K::Separator:
      case K::Returning:
        return true;
      case K::Ignore:
      case K::Respect:
        return parser_.next(1).keyword() == K::Nulls;
      case K::Absent:
      case K::Null:
        return parser_.next(1).keyword() == K::On;
      default:
        return false;
    }
  }

  void parse_clause() {
    const Keyword word = parser_.next().keyword();
    const char* clause = [word] {
      switch (word) {
        case K::Order:
          return "function argument ORDER BY";
        case K::Limit:
          return "function argument LIMIT";
        case K::On:
          return "function argument ON OVERFLOW";
        case K::Having:
          return "function argument HAVING";
        case K::Separator:
          return "function argument SEPARATOR";
        case K::Returning:
          return "function argument JSON RETURNING";
        case K::Ignore:
        case K::Respect:
          return "function argument NULL treatment";
        default:
          return "function argument JSON NULL clause";
      }
    }();
    if (word == K::Respect)
      respects_nulls_inside_ = true;
    else if (inner_clause_ == nullptr)
      inner_clause_ = clause;
    do parser_.skip_token();
    while (!parser_.at(')') && !at_clause());
  }

  void parse_what_follows() {
    if (parser_.at('(')) {
      parser_.skip_group();
      refusals_.note(kParametric, "parametric functions");
    }
    if (parser_.accept(K::Within, K::Group)) {
      parser_.skip_group();
      refusals_.note(kWithinGroup, "WITHIN GROUP");
    }
    if (parser_.accept(K::Filter, '(')) {
      parser_.expect(K::Where);
      call_.filter = boxed(parse_condition(parser_));
      parser_.expect(')');
    }
    if (parser_.accept(K::Ignore, K::Nulls))
      refusals_.note(kNullTreatment, "function NULL treatment");
    else
      respects_nulls_ = parser_.accept(K::Respect, K::Nulls);
    if (parser_.accept(K::Over)) parse_window();
  }

  void parse_window() {
    call_.window.emplace();
    if (parser_.at_name()) {
      parser_.take();
      names_window_ = true;
    } else {
      call_.window = parse_window_spec(parser_);
    }
  }

  void refuse_clauses() {
    const bool may_respect_nulls = call_.may_respect_nulls();
    if (respects_nulls_ && !may_respect_nulls) refusals_.note(kNullTreatment, "function NULL treatment");
    if (respects_nulls_inside_ && !may_respect_nulls) inner_clause_ = "function argument NULL treatment";
    if (inner_clause_ != nullptr) refusals_.note(kClause, inner_clause_);
  }

  void refuse_combinations() {
    const bool aggregate = is_aggregate_function(call_.name, call_.args.size());
    if (call_.distinct) {
      if (call_.window) parser_.refuse("DISTINCT window functions");
      if (call_.counts_rows) parser_.refuse("COUNT(DISTINCT *)");
      if (!aggregate) parser_.refuse("DISTINCT on scalar expressions");
    }
    if (call_.filter) {
      if (call_.window) parser_.refuse("aggregate FILTER in window functions");
      if (!aggregate) parser_.refuse("FILTER on scalar functions");
      if (expr_contains_aggregate_or_window(*call_.filter))
        parser_.refuse("aggregate or window functions in FILTER");
    }
    if (names_window_) parser_.refuse("named windows");
  }

  Expr window_function() {
    return WindowFunctionExpr{
        make_box<WindowCall>(Text(call_.name), std::move(call_.args), std::move(*call_.window))};
  }

  Expr plain_function() {
    if (call_.counts_rows && !call_.filter) return CountStarExpr{};
    if (call_.name == "IIF") return iif();
    if (call_.name == "NULLIF") return nullif();
    if (call_.name == "COALESCE") return coalesce();
    return FunctionExpr{make_box<FunctionCall>(Text(call_.name), std::move(call_.args), call_.distinct,
                                               std::move(call_.filter))};
  }

  Expr iif() {
    std::vector<Expr>& args = call_.args;
    if (args.size() != 3) return refuse_count("IIF requires exactly three arguments");
    check_condition(parser_, args[0]);
    return choice(std::move(args[0]), std::move(args[1]), std::move(args[2]));
  }
  Expr nullif() {
    std::vector<Expr>& args = call_.args;
    if (args.size() != 2) return refuse_count("NULLIF requires exactly two arguments");
    Expr value = parser_.copy(args[0]);
    return choice(binary(std::move(args[0]), BinOp::Eq, std::move(args[1])), Expr(), std::move(value));
  }
  Expr coalesce() {
    if (call_.args.empty()) return refuse_count("COALESCE requires at least one argument");
    return CoalesceExpr{std::move(call_.args)};
  }

  static Expr choice(Expr condition, Expr result, Expr otherwise) {
    CaseExpr made;
    made.branches.push_back({std::move(condition), std::move(result)});
    made.else_result = boxed(std::move(otherwise));
    return made;
  }
  Expr refuse_count(const char* message) {
    parser_.refuse(SqlError(SqlError::Parse, message));
    return Expr();
  }

  Parser& parser_;
  ClauseRefusals refusals_;
  Call call_;
  const char* inner_clause_ = nullptr;  // the first that is refused
  bool respects_nulls_inside_ = false;
  bool respects_nulls_ = false;
  bool names_window_ = false;
};

}  // namespace

Expr parse_function_call(Parser& parser, std::string name) {
  return CallParser(parser, std::move(name)).parse();
}

}  // namespace vorlane
