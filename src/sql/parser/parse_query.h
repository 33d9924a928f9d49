#pragma once

#include <optional>
#include <string>
#include <vector>

#include "sql/parser/parser.h"
#include "sql/tree/query.h"

namespace vorlane {

// Whether a query comes next, or a statement that may stand in its place, and not an expression.
bool at_query(const Parser& parser) noexcept;

// A query with its WITH clause, its set operations and what surrounds them.
SelectQuery parse_query(Parser& parser);

// The two parts of a query. The second one ends with its ORDER BY and limits.
void parse_with_clause(Parser& parser, SelectQuery& query);
SelectBody parse_query_body(Parser& parser);

// The query of an expression, up to its closing parenthesis. Only a single SELECT may stand there.
Box<SelectStmt> parse_subquery(Parser& parser);

SelectColumn parse_select_item(Parser& parser);
// What may follow the star of a select list: nothing that the engine executes.
void parse_wildcard_options(Parser& parser);

std::vector<OrderByItem> parse_order_by_list(Parser& parser);

// An alias behind AS, or a bare word unless it is one that cannot be an alias.
std::optional<std::string> parse_alias(Parser& parser, bool (*is_no_alias)(Keyword) noexcept);

// Takes the rest of a clause that was refused, up to the next clause or the end of the query.
void skip_clause(Parser& parser);

}  // namespace vorlane
