#include "sql/tree/expr_text.h"

#include <string_view>

#include "sql/value/check_stack.h"
#include "sql/value/value_text.h"

namespace vorlane {
namespace {

void write(const Expr& expr, std::string& out);

void write_call(std::string_view name, const std::vector<Expr>& args, bool distinct, std::string& out) {
  out += name;
  out += distinct ? "(DISTINCT " : "(";
  const char* separator = "";
  for (const Expr& arg : args) {
    out += separator;
    write(arg, out);
    separator = ", ";
  }
  out += ')';
}

void write_function(const FunctionCall& call, std::string& out) {
  if (call.args.empty() && !call.distinct && call.name == "COUNT")
    out += "COUNT(*)";
  else
    write_call(call.name, call.args, call.distinct, out);
  if (!call.filter) return;
  out += " FILTER (WHERE ";
  write(*call.filter, out);
  out += ')';
}

void write(const Expr& expr, std::string& out) {
  check_stack();
  if (const auto* column = expr.as<ColumnExpr>()) {
    out += column->name;
  } else if (const auto* qualified = expr.as<QualifiedColumnExpr>()) {
    out.append(qualified->table).append(".").append(qualified->column);
  } else if (const auto* literal = expr.as<LiteralExpr>()) {
    out += value_to_display(literal->value);
  } else if (const auto* operation = expr.as<BinaryExpr>()) {
    write(*operation->left, out);
    out.append(" ").append(operator_sql(operation->op)).append(" ");
    write(*operation->right, out);
  } else if (const auto* function = expr.as<FunctionExpr>()) {
    write_function(*function->call, out);
  } else if (const auto* window = expr.as<WindowFunctionExpr>()) {
    write_call(window->call->name, window->call->args, false, out);
  } else {
    out += expr.kind() == ExprKind::CountStar ? "COUNT(*)" : "?";
  }
}

}  // namespace

std::string expr_to_sql(const Expr& expr) {
  std::string text;
  write(expr, text);
  return text;
}

}  // namespace vorlane
