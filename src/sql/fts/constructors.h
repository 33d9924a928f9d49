#pragma once

#include <optional>
#include <span>
#include <string_view>

#include "base/cancel.h"
#include "sql/fts/analyze.h"
#include "sql/value/value.h"

namespace vorlane {

// The SQL functions that turn text into a TSVECTOR or a TSQUERY.
enum class FtsConstructor : uint8_t {
  ToTsVector,
  ToTsQuery,
  PlainToTsQuery,
  PhraseToTsQuery,
  WebSearchToTsQuery,
};

// The one with this name in upper case.
std::optional<FtsConstructor> fts_function_kind(std::string_view name) noexcept;

// Calls it with the arguments of SQL: the text, or a configuration and the text.
Value eval_fts_constructor(FtsConstructor kind, std::span<const Value> arguments, const CancelFlag* cancel);

Value eval_to_tsvector(TsConfig config, std::string_view text, const CancelFlag* cancel);
// TO_TSVECTOR for somebody who looks at the words of this query alone: others may be missing.
Value eval_searched_tsvector(std::span<const Value> arguments, const Value& query, const CancelFlag* cancel);

// From the syntax of `parse_tsquery`.
Value eval_to_tsquery(TsConfig config, std::string_view text, const CancelFlag* cancel);

// Every word must occur.
Value eval_plainto_tsquery(TsConfig config, std::string_view text, const CancelFlag* cancel);

// The words must occur in this order and at these distances.
Value eval_phraseto_tsquery(TsConfig config, std::string_view text, const CancelFlag* cancel);

// As people type into a search engine: words, "phrases", `or` between alternatives, a minus before what must
// not occur. No text is a mistake, but one with nothing to search for is.
Value eval_websearch_to_tsquery(TsConfig config, std::string_view text, const CancelFlag* cancel);

}  // namespace vorlane
