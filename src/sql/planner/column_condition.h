#pragma once

#include <optional>
#include <span>
#include <vector>

#include "sql/schema/table_schema.h"
#include "sql/tree/expr.h"
#include "sql/value/statement_context.h"

namespace vorlane {

// The conditions that an AND joins, left to right; an expression that is no AND is the only one.
std::vector<const Expr*> split_conjuncts(const Expr& where);

// What an expression gives for every row of the statement. Nothing when that depends on the row, or when it
// fails: whoever evaluates it reports that.
std::optional<Value> constant_value(const Expr& expr, const StatementContext& context);

// What a part of a WHERE says about one column: its value compares so with a constant.
struct ColumnCondition {
  enum Form : uint8_t {
    Comparison,
    Between,
    Other,  // a list, or a computed constant: EXPLAIN does not know that these help
  };

  Form form = Comparison;
  ColumnPosition column = 0;
  BinOp op = BinOp::Eq;       // Eq, Lt, Gt, LtEq or GtEq
  std::vector<Value> values;  // one; for Eq any number, and the column equals one of them
};

// The conditions that the conjuncts hold, in the order of their forms. They are true wherever the WHERE is. A
// comparison of texts is left out unless it follows the collation of the column.
std::vector<ColumnCondition> find_column_conditions(std::span<const Expr* const> conjuncts,
                                                    const TableSchema& table,
                                                    const StatementContext& context);

}  // namespace vorlane
