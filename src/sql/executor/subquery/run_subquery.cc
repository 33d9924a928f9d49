#include "sql/executor/subquery/run_subquery.h"

#include <algorithm>
#include <utility>

#include "sql/eval/membership.h"
#include "sql/executor/scan/scan_table.h"
#include "sql/executor/select/execute_select.h"
#include "sql/executor/select/source_name.h"
#include "sql/planner/shorten_quantified.h"
#include "sql/tree/expr_traits.h"
#include "sql/value/sql_error.h"

namespace vorlane {
namespace {

bool is_wildcard_or_literal(const SelectColumn& column) {
  return column.kind != SelectColumn::Expression || column.expr.as<LiteralExpr>();
}

// Whether the block has a row as soon as its WHERE lets one of its source pass.
bool only_filters(const SelectStmt& block) {
  const auto* limit = block.limit ? block.limit->as<LiteralExpr>() : nullptr;
  const bool has_room = !block.limit || (limit != nullptr && limit->value.tag() == ValueTag::Integer &&
                                         limit->value.as_integer() > 0);
  return has_room && !block.offset && block.joins.empty() && block.group_by.empty() && !block.having &&
         block.order_by.empty() && std::ranges::all_of(block.columns, is_wildcard_or_literal) &&
         !(block.where_clause && expr_has_subquery(*block.where_clause));
}

// The table that the block reads, when nothing else of it needs to run.
TablePtr find_only_table(const QueryContext& queries, const SelectStmt& block) {
  return block.from.is_named() && only_filters(block) ? find_source_table(queries, block.from.name) : nullptr;
}

bool has_row(const QueryContext& queries, const SelectStmt& block) {
  const TablePtr table = find_only_table(queries, block);
  if (table == nullptr) return !execute_select(queries, block).rows.empty();
  const TableRead read(*table,
                       {.where = block.where_clause ? &*block.where_clause : nullptr,
                        .columns = std::vector<ColumnPosition>()},
                       SuppliedRows::of(queries.context));
  return TableScan(queries.txn, read, queries.context).next();
}

void check_one_column(const Relation& result) {
  if (result.columns.size() != 1) throw SqlError(SqlError::SubqueryMultipleColumns);
}

struct Column {
  std::vector<Value> values;
  Collation collation;
};

Column run_column(const QueryContext& queries, const SelectStmt& subquery) {
  Relation result = execute_select(queries, subquery);
  check_one_column(result);
  Column column{{}, result.columns[0].collation};
  column.values.reserve(result.rows.size());
  for (Row& row : result.rows) column.values.push_back(std::move(row[0]));
  return column;
}

class SubqueryRunner {
 public:
  explicit SubqueryRunner(const QueryContext& queries) : queries_(queries) {}

  Expr operator()(const ExistsExpr& expr) const {
    return LiteralExpr{Value::boolean(has_row(queries_, *expr.subquery) != expr.negated)};
  }

  Expr operator()(const ScalarSubqueryExpr& expr) const {
    Relation result = execute_select(queries_, *expr.subquery);
    check_one_column(result);
    if (result.rows.size() > 1) throw SqlError(SqlError::SubqueryMultipleRows);
    return LiteralExpr{result.rows.empty() ? Value() : std::move(result.rows[0][0])};
  }

  Expr operator()(const InSubqueryExpr& expr) const {
    const Column column = run_column(queries_, *expr.subquery);
    return make_in_set(*expr.operand, column.values, expr.negated, column.collation);
  }

  Expr operator()(const QuantifiedExpr& expr) const {
    const auto& subquery = std::get<Box<SelectStmt>>(expr.right);
    Expr comparison = QuantifiedExpr{expr.left, expr.op, expr.quantifier,
                                     boxed(run_subquery_as_array(queries_, *subquery))};
    shorten_quantified(comparison);
    return comparison;
  }

  template <class Node>
  Expr operator()(const Node& node) const {
    return node;
  }

 private:
  const QueryContext& queries_;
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

Expr run_subquery(const QueryContext& queries, const Expr& expr) {
  return std::visit(SubqueryRunner(queries), expr.node);
}

BoundColumnExpr run_subquery_as_array(const QueryContext& queries, const SelectStmt& subquery) {
  Column column = run_column(queries, subquery);
  return {Value::array(std::move(column.values)), column.collation};
}

}  // namespace vorlane
