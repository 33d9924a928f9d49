#pragma once

#include <span>

#include "sql/value/statement_context.h"

namespace vorlane {

// The SQL functions of texts. Positions and lengths count characters, of a BLOB bytes; what is no text is
// used as the text that CAST makes of it. The caller has checked the number of arguments and answered the
// NULLs that give NULL.

Value sql_upper(std::span<const Value> arguments, const StatementContext& context);
Value sql_lower(std::span<const Value> arguments, const StatementContext& context);
Value sql_length(std::span<const Value> arguments, const StatementContext& context);
Value sql_substr(std::span<const Value> arguments, const StatementContext& context);
Value sql_trim(std::span<const Value> arguments, const StatementContext& context);
Value sql_ltrim(std::span<const Value> arguments, const StatementContext& context);
Value sql_rtrim(std::span<const Value> arguments, const StatementContext& context);
Value sql_instr(std::span<const Value> arguments, const StatementContext& context);
Value sql_replace(std::span<const Value> arguments, const StatementContext& context);
Value sql_concat(std::span<const Value> arguments, const StatementContext& context);
Value sql_hex(std::span<const Value> arguments, const StatementContext& context);
Value sql_typeof(std::span<const Value> arguments, const StatementContext& context);

}  // namespace vorlane
