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

// Evaluates queries against one document after another, in buffers that it keeps.
class Matcher {
 public:
  bool match(const Value& document, const Value& query, const CancelFlag* cancel) {
    CancelTicker ticker(cancel);
    ticker.poll();
    const TsQuery& tree = query_.decode(query);
    document_.read(document.as_bytes(), ticker);
    return matches(tree, ticker);
  }

 private:
  struct Range {
    size_t begin, end;
  };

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
      if (found < wanted) {
        ++right.begin;
      } else if (found > wanted) {
        ++left.begin;
      } else {
        words_[kept++] = words_[right.begin++];
      }
    }
    return {begin, kept};
  }

  LastTsQuery query_;
  TsDocument document_;
  std::vector<uint16_t> words_;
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
  return Scratch<Matcher>()->match(document, query, cancel);
}

}  // namespace vorlane
