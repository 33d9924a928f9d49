#pragma once

#include <optional>
#include <span>
#include <string>
#include <vector>

#include "sql/executor/query_context.h"
#include "sql/planner/relation.h"
#include "sql/tree/expr.h"

namespace vorlane {

// Whether a name in FROM, with its arguments if it has a list of them, means a function. An unknown name with
// an empty list means a table.
bool is_table_function(const std::string& name, const std::optional<std::vector<Expr>>& args);

// The columns of a call, found without evaluating it. Nothing for an unknown function.
std::optional<std::vector<SourceColumn>> table_function_columns(const Catalog& catalog,
                                                                const std::string& name,
                                                                std::span<const Expr> args);

// The value of an argument, which sees no row.
Value evaluate_argument(const QueryContext& queries, const Expr& argument);

// Calls a function in FROM: the members, keys or elements of a document, or its objects as rows of a table.
Relation call_table_function(const QueryContext& queries, const std::string& name,
                             std::span<const Expr> args);

}  // namespace vorlane
