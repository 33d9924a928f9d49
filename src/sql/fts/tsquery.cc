#include "sql/fts/tsquery.h"

#include <fmt/format.h>

#include <utility>

#include "base/byte_order.h"
#include "base/utf8.h"
#include "sql/fts/analyze.h"
#include "sql/value/sql_error.h"
#include "sql/value/take_bytes.h"

namespace vorlane {
namespace {

constexpr uint8_t kPrefixFlag = 1;

// Counts the nodes of one query while they are read or written.
class NodeLimit {
 public:
  void enter(size_t depth) {
    if (depth > TsQuery::kMaxDepth || nodes_ == TsQuery::kMaxNodes) throw_tsquery_too_complex();
    ++nodes_;
  }

 private:
  size_t nodes_ = 0;
};

class Decoder {
 public:
  explicit Decoder(std::string_view bytes) : rest_(bytes) {}

  TsQuery decode_all() {
    TsQuery query = decode(1);
    if (!rest_.empty()) throw invalid_value("trailing tsquery bytes");
    return query;
  }

 private:
  TsQuery decode(size_t depth) {
    limit_.enter(depth);
    const auto tag = take_number<uint8_t>(rest_, "truncated tsquery");
    switch (tag) {
      case TsQuery::Lexeme:
        return decode_lexeme();
      case TsQuery::Not:
        return TsQuery::negation(decode(depth + 1));
      case TsQuery::And:
      case TsQuery::Or: {
        TsQuery left = decode(depth + 1);
        return TsQuery::join(static_cast<TsQuery::Kind>(tag), std::move(left), decode(depth + 1));
      }
      case TsQuery::Phrase: {
        const auto distance = take_number<uint16_t>(rest_, "truncated phrase distance");
        TsQuery left = decode(depth + 1);
        return TsQuery::phrase(distance, std::move(left), decode(depth + 1));
      }
      default:
        throw invalid_value(fmt::format("unknown tsquery tag: {}", tag));
    }
  }

  TsQuery decode_lexeme() {
    const auto length = take_number<uint16_t>(rest_, "truncated tsquery lex");
    const std::string_view body = take_bytes(rest_, length + size_t{2}, "truncated tsquery lex body");
    TsQuery lexeme = TsQuery::lexeme(body.substr(0, length));
    lexeme.weights = static_cast<uint8_t>(body[length]);
    lexeme.prefix = (body[length + 1] & kPrefixFlag) != 0;
    return lexeme;
  }

  std::string_view rest_;
  NodeLimit limit_;
};

void append_query(std::string& bytes, const TsQuery& query, size_t depth, NodeLimit& limit) {
  limit.enter(depth);
  bytes += static_cast<char>(query.kind);
  if (query.kind == TsQuery::Lexeme) {
    check_lexeme_length(query.text.size());
    append_le<uint16_t>(bytes, static_cast<uint16_t>(query.text.size()));
    bytes += query.text;
    bytes += static_cast<char>(query.weights);
    bytes += static_cast<char>(query.prefix ? kPrefixFlag : 0);
  }
  if (query.kind == TsQuery::Phrase) append_le<uint16_t>(bytes, query.distance);
  for (const TsQuery& operand : query.operands) append_query(bytes, operand, depth + 1, limit);
}

std::string lexeme_text(const TsQuery& lexeme) {
  std::string text = "'" + to_utf8_lossy(lexeme.text) + "'";
  if (!lexeme.prefix && lexeme.weights == 0) return text;
  text += ':';
  if (lexeme.prefix) text += '*';
  for (const auto& [bit, letter] : {std::pair{8, 'A'}, {4, 'B'}, {2, 'C'}, {1, 'D'}})
    if ((lexeme.weights & bit) != 0) text += letter;
  return text;
}

}  // namespace

void throw_tsquery_too_complex() {
  throw invalid_value(fmt::format("tsquery exceeds the complexity limit ({} nodes, depth {})",
                                  TsQuery::kMaxNodes, TsQuery::kMaxDepth));
}

TsQuery TsQuery::lexeme(std::string_view text) {
  TsQuery query;
  query.text = text;
  return query;
}

TsQuery TsQuery::negation(TsQuery operand) {
  TsQuery query;
  query.kind = Not;
  query.operands.push_back(std::move(operand));
  return query;
}

TsQuery TsQuery::join(Kind kind, TsQuery left, TsQuery right) {
  TsQuery query;
  query.kind = kind;
  query.operands.reserve(2);
  query.operands.push_back(std::move(left));
  query.operands.push_back(std::move(right));
  return query;
}

TsQuery TsQuery::phrase(uint16_t distance, TsQuery left, TsQuery right) {
  TsQuery query = join(Phrase, std::move(left), std::move(right));
  query.distance = distance;
  return query;
}

TsQuery TsQuery::join_all(Kind kind, std::vector<TsQuery> operands) {
  while (operands.size() > 1) {
    size_t joined = 0;
    for (size_t i = 0; i + 1 < operands.size(); i += 2)
      operands[joined++] = join(kind, std::move(operands[i]), std::move(operands[i + 1]));
    if (operands.size() % 2 == 1) operands[joined++] = std::move(operands.back());
    operands.resize(joined);
  }
  return std::move(operands.front());
}

TsQuery TsQuery::decode(std::string_view bytes) { return Decoder(bytes).decode_all(); }

std::string TsQuery::encode() const {
  std::string bytes;
  NodeLimit limit;
  append_query(bytes, *this, 1, limit);
  return bytes;
}

std::string TsQuery::to_text() const {
  switch (kind) {
    case Lexeme:
      return lexeme_text(*this);
    case And:
      return operands[0].to_text() + " & " + operands[1].to_text();
    case Or:
      return "(" + operands[0].to_text() + " | " + operands[1].to_text() + ")";
    case Not:
      return "!" + operands[0].to_text();
    case Phrase: {
      const std::string link = distance == 1 ? " <-> " : fmt::format(" <{}> ", distance);
      return operands[0].to_text() + link + operands[1].to_text();
    }
  }
  return {};
}

std::string tsquery_display_text(std::string_view bytes) {
  try {
    return TsQuery::decode(bytes).to_text();
  } catch (const SqlError&) {
    return "<invalid tsquery>";
  }
}

}  // namespace vorlane
