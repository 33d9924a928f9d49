#include "sql/fts/tsquery_parser.h"

#include <fmt/format.h>

#include <algorithm>
#include <charconv>
#include <string>
#include <utility>

#include "base/ascii.h"
#include "base/utf8.h"
#include "sql/fts/tsvector.h"
#include "sql/fts/word_break.h"
#include "sql/value/sql_error.h"

namespace vorlane {
namespace {

// The bit of a weight letter in either case, or 0.
uint8_t weight_bit(char c) {
  const char letter = to_ascii_upper(c);
  return letter >= 'A' && letter <= 'D' ? static_cast<uint8_t>(8 >> (letter - 'A')) : 0;
}

// Descends once for every parenthesis and every !, whose number is limited.
class TsQueryParser {
 public:
  TsQueryParser(std::string_view text, const CancelFlag* cancel) : rest_(text), ticker_(cancel) {}

  TsQuery parse() {
    Parsed query = parse_or();
    skip_space();
    if (!rest_.empty()) throw invalid_value(fmt::format("unexpected trailing input in tsquery: {}", rest_));
    return std::move(query.tree);
  }

 private:
  struct Parsed {
    TsQuery tree;
    size_t depth;
  };

  Parsed parse_or() {
    Parsed left = parse_and();
    while (take_operator('|')) left = join(TsQuery::Or, std::move(left), parse_and());
    return left;
  }

  Parsed parse_and() {
    Parsed left = parse_unary();
    while (take_operator('&')) left = join(TsQuery::And, std::move(left), parse_unary());
    return left;
  }

  Parsed parse_unary() {
    if (!take_operator('!')) return parse_phrase();
    descend();
    Parsed operand = parse_unary();
    --nesting_;
    return make_node(TsQuery::negation(std::move(operand.tree)), operand.depth + 1);
  }

  Parsed parse_phrase() {
    Parsed left = parse_primary();
    while (take_operator('<')) {
      const uint16_t distance = read_distance();
      left = join(TsQuery::Phrase, std::move(left), parse_primary());
      left.tree.distance = distance;
    }
    return left;
  }

  Parsed parse_primary() {
    if (take_operator('(')) {
      descend();
      Parsed inner = parse_or();
      --nesting_;
      if (!take_operator(')')) throw invalid_value("missing closing paren");
      return inner;
    }
    const std::string_view text = take('\'') ? read_quoted() : read_word();
    check_lexeme_length(text.size());
    TsQuery lexeme = TsQuery::lexeme(text);
    if (take(':')) read_suffix(lexeme);
    return make_node(std::move(lexeme), 1);
  }

  // The rest of a phrase operator after its <.
  uint16_t read_distance() {
    if (take('-')) {
      if (!take('>')) throw invalid_value("expected '<->' phrase op");
      return 1;
    }
    const auto end = std::find_if_not(rest_.begin(), rest_.end(), is_ascii_digit);
    const std::string_view digits = take(static_cast<size_t>(end - rest_.begin()));
    if (digits.empty()) throw invalid_value("expected distance after '<' in phrase op");
    uint16_t distance = 0;
    const auto result = std::from_chars(digits.data(), digits.data() + digits.size(), distance);
    if (result.ec != std::errc()) throw invalid_value(fmt::format("invalid phrase distance: {}", digits));
    if (distance == 0 || distance > kMaxPosition)
      throw invalid_value(fmt::format("phrase distance {} out of range 1..={}", distance, kMaxPosition));
    if (!take('>')) throw invalid_value("expected '>' after distance");
    return distance;
  }

  std::string_view read_quoted() {
    const size_t end = rest_.find('\'');
    if (end == std::string_view::npos) throw invalid_value("unterminated quoted lexeme in tsquery");
    if (end == 0) throw invalid_value("empty lexeme in tsquery");
    const std::string_view text = take(end);
    take('\'');
    return text;
  }

  std::string_view read_word() {
    size_t end = 0;
    while (end < rest_.size()) {
      ticker_.tick();
      const Scalar next = decode_scalar(rest_.substr(end));
      if (next.value != '_' && !is_alphanumeric(next.value)) break;
      end += next.length;
    }
    if (end == 0) throw invalid_value(fmt::format("expected lexeme at: {}", rest_));
    return take(end);
  }

  void read_suffix(TsQuery& lexeme) {
    for (; !rest_.empty(); rest_.remove_prefix(1)) {
      ticker_.tick();
      const uint8_t weight = weight_bit(rest_.front());
      if (weight == 0 && rest_.front() != '*') break;
      lexeme.weights |= weight;
      lexeme.prefix |= weight == 0;
    }
  }

  Parsed join(TsQuery::Kind kind, Parsed left, Parsed right) {
    const size_t depth = 1 + std::max(left.depth, right.depth);
    return make_node(TsQuery::join(kind, std::move(left.tree), std::move(right.tree)), depth);
  }

  Parsed make_node(TsQuery tree, size_t depth) {
    ticker_.tick();
    if (++nodes_ > TsQuery::kMaxNodes || depth > TsQuery::kMaxDepth) throw_tsquery_too_complex();
    return {std::move(tree), depth};
  }

  void descend() {
    if (nesting_ == TsQuery::kMaxDepth) throw_tsquery_too_complex();
    ++nesting_;
  }

  void skip_space() {
    while (!rest_.empty() && is_tsquery_space(rest_.front())) {
      ticker_.tick();
      rest_.remove_prefix(1);
    }
  }

  bool take_operator(char c) {
    skip_space();
    return take(c);
  }

  bool take(char c) {
    if (!rest_.starts_with(c)) return false;
    rest_.remove_prefix(1);
    return true;
  }

  std::string_view take(size_t length) {
    const std::string_view taken = rest_.substr(0, length);
    rest_.remove_prefix(length);
    return taken;
  }

  std::string_view rest_;
  CancelTicker ticker_;
  size_t nesting_ = 0;
  size_t nodes_ = 0;
};

}  // namespace

TsQuery parse_tsquery(std::string_view text, const CancelFlag* cancel) {
  poll_cancel(cancel);
  return TsQueryParser(text, cancel).parse();
}

void normalize_query_lexemes(TsQuery& query, TsConfig config, const CancelFlag* cancel) {
  poll_cancel(cancel);
  for (TsQuery& operand : query.operands) normalize_query_lexemes(operand, config, cancel);
  if (query.kind != TsQuery::Lexeme) return;
  const auto lexeme = lexize_word(config, query.text);
  if (!lexeme) throw invalid_value(fmt::format("tsquery: lexeme '{}' is a stop-word", query.text));
  query.text = *lexeme;
}

}  // namespace vorlane
