#pragma once

#include "base/cancel.h"
#include "sql/value/operators.h"
#include "sql/value/statement_context.h"
#include "sql/value/value.h"

namespace vorlane {

// The operators on documents, for operands that are not NULL.

// Those from -> to @@_tz. @@ also matches texts, documents and queries of text search.
Value eval_json_op(const Value& left, BinOp op, const Value& right, const StatementContext& context);

// `-` removes a member, an element, or all strings of an array that equal the right side.
Value eval_json_minus(const Value& document, const Value& removed, const CancelFlag* cancel);

// `||` joins two objects, or the elements of two arrays; a document that is no array counts as one element.
Value eval_json_concat(const Value& left, const Value& right, const CancelFlag* cancel);

}  // namespace vorlane
