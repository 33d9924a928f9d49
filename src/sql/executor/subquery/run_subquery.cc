#include "sql/executor/subquery/run_subquery.h"

#include <utility>

#include "sql/eval/membership.h"
#include "sql/executor/subquery/subquery_plan.h"
#include "sql/planner/shorten_quantified.h"
#include "sql/value/sql_error.h"

namespace vorlane {
namespace {

// Calls `visit` with each value of the subquery's only column, and gives the collation of that.
template <class Visit>
Collation read_column(SubqueryPlan& plan, Visit visit) {
  RowStream& rows = plan.open();
  rows.hand_to([&visit](Batch& batch) {
    if (batch.columns.empty()) return true;
    for (const uint16_t place : batch.rows) visit(batch.columns.front().at(place));
    return true;
  });
  if (rows.columns.size() != 1) throw SqlError(SqlError::SubqueryMultipleColumns);
  return rows.columns.front().collation;
}

struct Elements {
  std::vector<Value> values;
  Collation collation;
};

Elements run_column(SubqueryPlan& plan) {
  std::vector<Value> values;
  const Collation collation = read_column(plan, [&](Value value) { values.push_back(std::move(value)); });
  return {std::move(values), collation};
}

class SubqueryRunner {
 public:
  explicit SubqueryRunner(SubqueryPlan& plan) : plan_(plan) {}

  Expr operator()(const ExistsExpr& expr) const {
    return LiteralExpr{Value::boolean(plan_.has_row() != expr.negated)};
  }

  Expr operator()(const ScalarSubqueryExpr&) const {
    LiteralExpr result;
    size_t count = 0;
    read_column(plan_, [&](Value value) {
      result.value = std::move(value);
      ++count;
    });
    if (count > 1) throw SqlError(SqlError::SubqueryMultipleRows);
    return result;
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
  OuterReferences none(queries.context);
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
