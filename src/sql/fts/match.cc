#include "sql/fts/match.h"

#include <cstddef>
#include <cstdint>
#include <vector>

#include "base/scratch.h"
#include "sql/fts/document.h"
#include "sql/fts/tsvector.h"
#include "sql/value/sql_error.h"

namespace vorlane {
namespace {

// Evaluates a query against one document.
class Matcher {
 public:
  Matcher(const TsDocument& document, std::vector<uint16_t>& words) : document_(document), words_(words) {}

  bool matches(const TsQuery& query, CancelTicker& ticker) {
    switch (query.kind) {
      case TsQuery::Lexeme:
        return document_.contains(query, ticker);
      case TsQuery::And:
        return matches(query.operands[0], ticker) && matches(query.operands[1], ticker);
      case TsQuery::Or:
        return matches(query.operands[0], ticker) || matches(query.operands[1], ticker);
      case TsQuery::Not:
        return !matches(query.operands[0], ticker);
      case TsQuery::Phrase:
        return contains_phrase(query, ticker);
    }
    return false;
  }

 private:
  struct Range {
    size_t begin, end;
  };

  bool contains_phrase(const TsQuery& phrase, CancelTicker& ticker) {
    if (document_.position_overflow())
      throw SqlError(SqlError::Unsupported, "tsvector position overflow; phrase queries unreliable");
    words_.clear();
    const Range ends = find_ends(phrase, ticker);
    return ends.begin < ends.end;
  }

  // Appends to `words_` the positions where a lexeme or phrase ends.
  Range find_ends(const TsQuery& query, CancelTicker& ticker) {
    if (query.kind == TsQuery::Lexeme) {
      const size_t begin = words_.size();
      document_.append_positions(query, words_, ticker);
      return {begin, words_.size()};
    }
    if (query.kind != TsQuery::Phrase)
      throw SqlError(SqlError::Unsupported, "tsquery: AND/OR/NOT inside phrase operator not supported");
    const Range left = find_ends(query.operands[0], ticker);
    const Range right = find_ends(query.operands[1], ticker);
    return keep_followers(left, right, query.distance, ticker);
  }

  // Of the right positions, moves those to the front that lie `distance` behind a left one.
  Range keep_followers(Range left, Range right, uint16_t distance, CancelTicker& ticker) {
    const size_t begin = right.begin;
    size_t kept = begin;
    while (left.begin < left.end && right.begin < right.end) {
      ticker.tick();
      const int wanted = position_of(words_[left.begin]) + distance;
      const int found = position_of(words_[right.begin]);
      // Without branches: no processor can foresee them.
      words_[kept] = words_[right.begin];
      kept += static_cast<size_t>(found == wanted);
      left.begin += static_cast<size_t>(found > wanted);
      right.begin += static_cast<size_t>(found <= wanted);
    }
    return {begin, kept};
  }

  const TsDocument& document_;
  std::vector<uint16_t>& words_;
};

// Kept from one document to the next.
struct MatchBuffers {
  LastTsQuery query;
  TsDocument document;
  std::vector<uint16_t> words;
};

}  // namespace

const TsQuery& LastTsQuery::decode(const Value& query) {
  if (!query.shares_payload_with(value_)) {
    tree_ = TsQuery::decode(query.as_bytes());
    value_ = query;
  }
  return tree_;
}

bool tsquery_matches(const Value& document, const Value& query, const CancelFlag* cancel) {
  Scratch<MatchBuffers> buffers;
  CancelTicker ticker(cancel);
  ticker.poll();
  const TsQuery& tree = buffers->query.decode(query);
  buffers->document.read(document.as_bytes(), ticker);
  return tsquery_matches(buffers->document, tree, buffers->words, ticker);
}

bool tsquery_matches(const TsDocument& document, const TsQuery& query, std::vector<uint16_t>& words,
                     CancelTicker& ticker) {
  return Matcher(document, words).matches(query, ticker);
}

}  // namespace vorlane
