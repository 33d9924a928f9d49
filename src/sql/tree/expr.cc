#include "sql/tree/expr.h"

#include "sql/tree/box_operations.h"
#include "sql/tree/statement.h"
#include "sql/value/value_set.h"

namespace vorlane {

template struct BoxOperations<Expr>;
template struct BoxOperations<FunctionCall>;
template struct BoxOperations<WindowCall>;
template struct BoxOperations<SelectStmt>;

bool InSetExpr::operator==(const InSetExpr& other) const {
  return operand == other.operand && families == other.families && has_null == other.has_null &&
         negated == other.negated && collation == other.collation &&
         (values == other.values || *values == *other.values);
}

Expr::Expr() noexcept = default;
Expr::Expr(const Expr& other) = default;
Expr::Expr(Expr&& other) noexcept = default;
Expr& Expr::operator=(const Expr& other) = default;
Expr& Expr::operator=(Expr&& other) noexcept = default;
Expr::~Expr() = default;
bool Expr::operator==(const Expr& other) const { return node == other.node; }

Box<Expr> boxed(Expr expr) { return Box<Expr>(new Expr(std::move(expr))); }

Expr binary(Expr left, BinOp op, Expr right) {
  return BinaryExpr{boxed(std::move(left)), op, boxed(std::move(right))};
}

Expr function(Text name, std::vector<Expr> args) {
  return FunctionExpr{make_box<FunctionCall>(std::move(name), std::move(args))};
}

}  // namespace vorlane
