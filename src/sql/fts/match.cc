#include "sql/fts/match.h"

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>

#include "base/scratch.h"
#include "sql/fts/document.h"
#include "sql/fts/tsvector.h"
#include "sql/value/sql_error.h"

namespace vorlane {
namespace {

// Goes through those of the right positions that lie `distance` behind a left one.
class Followers {
 public:
  Followers(PositionWords left, PositionWords right, uint16_t distance) noexcept
      : left_(left), right_(right), distance_(distance) {}

  std::optional<uint16_t> next(CancelTicker& ticker) {
    while (in_left_ < left_.size() && in_right_ < right_.size()) {
      ticker.tick();
      const int gap = position_of(right_[in_right_]) - position_of(left_[in_left_]) - distance_;
      if (gap == 0) return right_[in_right_++];
      // Without a branch: no processor can foresee it.
      in_left_ += static_cast<size_t>(gap > 0);
      in_right_ += static_cast<size_t>(gap < 0);
    }
    return std::nullopt;
  }

 private:
  const PositionWords left_, right_;
  const uint16_t distance_;
  size_t in_left_ = 0, in_right_ = 0;
};

// Evaluates a query against one document.
class Matcher {
 public:
  explicit Matcher(const TsDocument& document) : document_(document) {}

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
  // For positions that do not lie in the document as they are wanted.
  struct Rooms {
    std::string left, right;
  };

  bool contains_phrase(const TsQuery& phrase, CancelTicker& ticker) {
    Rooms rooms;
    return find_followers(phrase, rooms, ticker).next(ticker).has_value();
  }

  Followers find_followers(const TsQuery& phrase, Rooms& rooms, CancelTicker& ticker) {
    return {find_ends(phrase.operands[0], rooms.left, ticker),
            find_ends(phrase.operands[1], rooms.right, ticker), phrase.distance};
  }

  // The positions where a lexeme or phrase ends.
  PositionWords find_ends(const TsQuery& query, std::string& room, CancelTicker& ticker) {
    if (query.kind == TsQuery::Lexeme) return document_.positions(query, room, ticker);
    if (query.kind != TsQuery::Phrase)
      throw SqlError(SqlError::Unsupported, "tsquery: AND/OR/NOT inside phrase operator not supported");
    Rooms rooms;
    Followers followers = find_followers(query, rooms, ticker);
    while (const auto word = followers.next(ticker)) append_le<uint16_t>(room, *word);
    return PositionWords(room);
  }

  const TsDocument& document_;
};

void add_first_bytes(const TsQuery& query, FirstBytes& bytes) {
  if (query.kind != TsQuery::Lexeme)
    for (const TsQuery& operand : query.operands) add_first_bytes(operand, bytes);
  else if (query.text.empty())  // every word may begin so
    bytes.set();
  else
    bytes.set(static_cast<uint8_t>(query.text.front()));
}

// Whether the query looks for this lexeme of a document.
bool has_lexeme(const TsQuery& query, std::string_view lexeme) {
  if (query.kind == TsQuery::Lexeme)
    return query.prefix ? lexeme.starts_with(query.text) : lexeme == query.text;
  return std::ranges::any_of(query.operands,
                             [&](const TsQuery& operand) { return has_lexeme(operand, lexeme); });
}

// Kept from one document to the next.
struct MatchBuffers {
  LastTsQuery query;
  TsDocument document;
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
  return tsquery_matches(buffers->document, tree, ticker);
}

Value make_searched_tsvector(TsConfig config, std::string_view text, const Value& query,
                             const CancelFlag* cancel) {
  Scratch<MatchBuffers> buffers;
  FirstBytes beginnings;
  const TsQuery& tree = buffers->query.decode(query);
  add_first_bytes(tree, beginnings);
  FtsTokenizer words(config, text, cancel, beginnings);
  TsVector document;
  while (const auto word = words.next())
    if (has_lexeme(tree, word->lexeme)) document.add_position(word->lexeme, word->position, 0);
  return Value::tsvector(document.encode(cancel));
}

bool tsquery_matches(const TsDocument& document, const TsQuery& query, CancelTicker& ticker) {
  return Matcher(document).matches(query, ticker);
}

}  // namespace vorlane
