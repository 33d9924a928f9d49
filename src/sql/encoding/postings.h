#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "base/cancel.h"
#include "sql/tree/definitions.h"
#include "sql/value/value.h"

namespace vorlane {

// An inverted index has one entry, a posting, for every term of every row. Its key is the term, one
// separating byte and the key of the row.
inline constexpr char kPostingSeparator = 0x1F;

std::string make_posting_key(std::string_view term, std::string_view row_key);

// One term of a column value, with what its posting holds: for text the position words of the lexeme,
// little-endian, rising as numbers, each once.
struct IndexTerm {
  std::string term;
  std::string value;

  bool operator==(const IndexTerm&) const = default;
};

// The lexemes of a TEXT or a TSVECTOR in byte order. Fails with `InvalidValue` on any other type but NULL,
// which has none, and on a number that is no text search configuration.
std::vector<IndexTerm> fts_index_terms(const Value& value, uint8_t config_id, const CancelFlag* cancel);

// The terms of a JSON or JSONB document in byte order, each once; their postings hold nothing. Fails with
// `TypeMismatch` on any other type but NULL, which has none.
std::vector<std::string> gin_index_terms(const Value& value, GinOpClass op_class, const CancelFlag* cancel);

// What an index of either kind holds of a value. Every other kind has no postings.
std::vector<IndexTerm> index_terms(const Value& value, const IndexKind& kind, const CancelFlag* cancel);

}  // namespace vorlane
