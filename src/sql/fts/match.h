#pragma once

#include "base/cancel.h"
#include "sql/fts/analyze.h"
#include "sql/fts/tsquery.h"
#include "sql/value/value.h"

namespace vorlane {

class TsDocument;

// Decodes the query of each row, and a query that stays the same only once.
class LastTsQuery {
 public:
  const TsQuery& decode(const Value& query);

 private:
  Value value_;  // holds the bytes, so that no other query can take their place in memory
  TsQuery tree_;
};

// Whether a TSVECTOR satisfies a TSQUERY. Fails with `Unsupported` on another operator within a phrase.
bool tsquery_matches(const Value& document, const Value& query, const CancelFlag* cancel);
// The same for what is spread out already.
bool tsquery_matches(const TsDocument& document, const TsQuery& query, CancelTicker& ticker);

// The TSVECTOR of a TEXT, made only as far as the query looks at it.
Value make_searched_tsvector(TsConfig config, std::string_view text, const Value& query,
                             const CancelFlag* cancel);

}  // namespace vorlane
