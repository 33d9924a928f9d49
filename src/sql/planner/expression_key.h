#pragma once

#include <optional>
#include <span>

#include "sql/schema/table_schema.h"
#include "sql/tree/expr.h"
#include "sql/value/statement_context.h"

namespace vorlane {

// For an index whose first key is computed, such as lower(name): the value that the key has in every row for
// which all conjuncts are true. Nothing when none of them says that the same expression equals a constant.
std::optional<Value> find_expression_key(const Expr& key, std::span<const Expr* const> conjuncts,
                                         const TableSchema& table, const StatementContext& context);

}  // namespace vorlane
