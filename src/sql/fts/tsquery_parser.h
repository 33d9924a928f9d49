#pragma once

#include <string_view>

#include "base/cancel.h"
#include "sql/fts/analyze.h"
#include "sql/fts/tsquery.h"

namespace vorlane {

// What separates the words of a query; a vertical tab does not.
constexpr bool is_tsquery_space(char c) noexcept {
  return c == ' ' || c == '\t' || c == '\n' || c == '\f' || c == '\r';
}

// Reads a query such as `fat & (rat:*B | 'a cat') <2> sat`, its lexemes as they are written. From the loosest
// to the tightest bind |, &, ! and the phrase operators. Fails with `InvalidValue`.
TsQuery parse_tsquery(std::string_view text, const CancelFlag* cancel);

// Replaces every lexeme by what the configuration makes of it. Fails with `InvalidValue` on a stop word.
void normalize_query_lexemes(TsQuery& query, TsConfig config, const CancelFlag* cancel);

}  // namespace vorlane
