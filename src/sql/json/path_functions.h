#pragma once

#include <span>

#include "sql/value/statement_context.h"
#include "sql/value/value.h"

namespace vorlane {

// The SQL functions that evaluate a path such as `$.items[*] ? (@.price > 10)` over a document. The caller
// has made sure that there are at least a document and a path, and that neither is NULL.
using PathFunction = Value(std::span<const Value> arguments, const StatementContext& context);

// A document, a path, and if wanted an object with variables and whether errors are silent. Only those with
// _tz let the result depend on the session's time zone.
PathFunction eval_jsonb_path_exists, eval_jsonb_path_exists_tz;
PathFunction eval_jsonb_path_match, eval_jsonb_path_match_tz;
PathFunction eval_jsonb_path_query_array, eval_jsonb_path_query_array_tz;
PathFunction eval_jsonb_path_query_first, eval_jsonb_path_query_first_tz;

// A document and a path.
PathFunction eval_json_query;   // the only item, or an array of all
PathFunction eval_json_value;   // the first item as TEXT
PathFunction eval_json_exists;  // whether there is an item

// The operator @@ on a document: whether true is among the items.
PathFunction eval_json_path_match;

}  // namespace vorlane
