#include "sql/parser/parse_condition.h"

#include <algorithm>
#include <string_view>
#include <utility>

#include "sql/parser/parse_expr.h"

namespace vorlane {
namespace {

// A condition holds unless it is NULL, 0 or FALSE. No document is any of these, and no text:
//
//   DELETE FROM task WHERE meta -> 'done'
//
// would also delete the tasks whose document says false. AND refuses such an operand, and so does this with
// the whole condition. What the engine keeps, as in the views of an older file, still means what it did.

constexpr std::pair<std::string_view, const char*> kFunctions[] = {
    {"JSONB_EXTRACT_PATH", "JSONB"},
    {"JSONB_EXTRACT_PATH_TEXT", "TEXT"},
    {"JSONB_PATH_QUERY_ARRAY", "JSONB"},
    {"JSONB_PATH_QUERY_ARRAY_TZ", "JSONB"},
    {"JSONB_PATH_QUERY_FIRST", "JSONB"},
    {"JSONB_PATH_QUERY_FIRST_TZ", "JSONB"},
    {"JSONB_PATH_QUERY_TZ", "JSONB"},
    {"JSON_EXTRACT", "TEXT"},
    {"JSON_EXTRACT_PATH", "JSON"},
    {"JSON_EXTRACT_PATH_TEXT", "TEXT"},
    {"JSON_QUERY", "JSONB"},
    {"JSON_VALUE", "TEXT"},
};

const char* type_of_operation(BinOp op) noexcept {
  if (op == BinOp::JsonGet || op == BinOp::JsonPath) return "JSON or JSONB";
  return op == BinOp::JsonGetText || op == BinOp::JsonPathText ? "TEXT" : nullptr;
}

// The type of what is taken out of a document. Null for anything else.
const char* type_of_part(const Expr& expr) {
  if (const auto* operation = expr.as<BinaryExpr>()) return type_of_operation(operation->op);
  if (const auto* function = expr.as<FunctionExpr>()) {
    const auto* const known = std::ranges::find(kFunctions, function->call->name.view(),
                                                &std::pair<std::string_view, const char*>::first);
    return known != std::end(kFunctions) ? known->second : nullptr;
  }
  if (const auto* choice = expr.as<CoalesceExpr>())  // with what counts where the document has no such key
    for (const Expr& operand : choice->operands)
      if (const char* const type = type_of_part(operand)) return type;
  return nullptr;
}

}  // namespace

Expr parse_condition(Parser& parser) {
  Expr condition = parse_expr(parser);
  check_condition(parser, condition);
  return condition;
}

void check_condition(Parser& parser, const Expr& condition) {
  if (parser.origin() == TextOrigin::Engine) return;
  if (const char* const type = type_of_part(condition))
    parser.refuse(SqlError(SqlError::TypeMismatch, "BOOLEAN", type));
}

}  // namespace vorlane
