#include "sql/executor/subquery/run_subquery.h"

#include <utility>

#include "sql/eval/membership.h"
#include "sql/executor/subquery/subquery_plan.h"
#include "sql/planner/shorten_quantified.h"
#include "sql/value/sql_error.h"

namespace vorlane {
namespace {

void check_one_column(const Relation& result) {
  if (result.columns.size() != 1) throw SqlError(SqlError::SubqueryMultipleColumns);
}

struct Elements {
  std::vector<Value> values;
  Collation collation;
};

Elements run_column(SubqueryPlan& plan) {
  Relation result = plan.run();
  check_one_column(result);
  Elements column{{}, result.columns[0].collation};
  column.values.reserve(result.rows.size());
  for (size_t row = 0; row < result.rows.size(); ++row) column.values.push_back(result.rows.at(row, 0));
  return column;
}

class SubqueryRunner {
 public:
  explicit SubqueryRunner(SubqueryPlan& plan) : plan_(plan) {}

  Expr operator()(const ExistsExpr& expr) const {
    return LiteralExpr{Value::boolean(plan_.has_row() != expr.negated)};
  }

  Expr operator()(const ScalarSubqueryExpr&) const {
    Relation result = plan_.run();
    check_one_column(result);
    if (result.rows.size() > 1) throw SqlError(SqlError::SubqueryMultipleRows);
    return LiteralExpr{result.rows.empty() ? Value() : result.rows.at(0, 0)};
  }

  Expr operator()(const InSubqueryExpr& expr) const {
    const Elements column = run_column(plan_);
    return make_in_set(*expr.operand, column.values, expr.negated, column.collation);
  }

  Expr operator()(const QuantifiedExpr& expr) const {
    Expr comparison =
        QuantifiedExpr{expr.left, expr.op, expr.quantifier, boxed(run_subquery_as_array(plan_))};
    shorten_quantified(comparison);
    return comparison;
  }

  template <class Node>
  Expr operator()(const Node& node) const {
    return node;
  }

 private:
  SubqueryPlan& plan_;
};

}  // namespace

SelectStmt& subquery_of(Expr& expr) {
  if (auto* exists = expr.as<ExistsExpr>()) return *exists->subquery;
  if (auto* scalar = expr.as<ScalarSubqueryExpr>()) return *scalar->subquery;
  if (auto* in = expr.as<InSubqueryExpr>()) return *in->subquery;
  return *std::get<Box<SelectStmt>>(expr.as<QuantifiedExpr>()->right);
}

void limit_rows(Expr& expr) {
  const bool exists = expr.as<ExistsExpr>() != nullptr;
  if (!exists && expr.as<ScalarSubqueryExpr>() == nullptr) return;
  SelectStmt& subquery = subquery_of(expr);
  if (!subquery.limit) subquery.limit = LiteralExpr{Value::integer(exists ? 1 : 2)};
}

Expr run_subquery(const QueryContext& queries, Expr& expr) {
  OuterReferences none;
  SubqueryPlan plan(queries, subquery_of(expr), none);
  return run_subquery(plan, expr);
}

Expr run_subquery(SubqueryPlan& plan, const Expr& expr) {
  return std::visit(SubqueryRunner(plan), expr.node);
}

BoundColumnExpr run_subquery_as_array(SubqueryPlan& plan) {
  Elements column = run_column(plan);
  return {Value::array(std::move(column.values)), column.collation};
}

}  // namespace vorlane
