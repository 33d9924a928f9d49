#include "sql/fts/functions.h"

#include <fmt/format.h>

#include <algorithm>
#include <string>
#include <string_view>
#include <vector>

#include "base/ascii.h"
#include "sql/fts/analyze.h"
#include "sql/fts/fold.h"
#include "sql/fts/rank.h"
#include "sql/fts/tsquery.h"
#include "sql/fts/tsvector.h"
#include "sql/fts/word_break.h"
#include "sql/value/sql_error.h"
#include "sql/value/type_mismatch.h"

namespace vorlane {
namespace {

using Arguments = std::span<const Value>;

void require_count(const char* name, Arguments arguments, size_t least, size_t most) {
  if (arguments.size() >= least && arguments.size() <= most) return;
  throw invalid_value(fmt::format("{} requires {} argument(s), got {}", name, least, arguments.size()));
}

void require_type(const Value& value, ValueTag tag, const char* expected) {
  if (value.tag() != tag) throw type_mismatch(expected, value);
}

bool any_null(Arguments arguments) { return std::ranges::any_of(arguments, &Value::is_null); }

TsConfig read_config(const Value& value) {
  require_type(value, ValueTag::Text, "TEXT (config)");
  return parse_ts_config(value.as_text());
}

uint8_t read_weight(std::string_view text) {
  constexpr std::string_view kWeights = "DCBA";
  const size_t weight = text.size() == 1 ? kWeights.find(to_ascii_upper(text[0])) : std::string_view::npos;
  if (weight == std::string_view::npos)
    throw invalid_value(
        fmt::format("unrecognized weight: {}", text.empty() ? 0 : static_cast<unsigned char>(text[0])));
  return static_cast<uint8_t>(weight);
}

// The texts of an array in byte order.
std::vector<std::string_view> read_lexemes(const Value& array) {
  require_type(array, ValueTag::Array, "TEXT[]");
  std::vector<std::string_view> lexemes;
  for (const Value& element : array.as_array()) {
    if (element.is_null()) continue;
    require_type(element, ValueTag::Text, "TEXT[]");
    lexemes.push_back(element.as_text());
  }
  std::ranges::sort(lexemes);
  return lexemes;
}

// Gives `weight` to every position of the lexemes that `chosen` accepts.
template <class Chosen>
Value set_weight(std::string_view bytes, uint8_t weight, Chosen chosen, const CancelFlag* cancel) {
  CancelTicker ticker(cancel);
  TsVectorReader reader(bytes);
  TsVector document;
  while (const auto entry = reader.next_lexeme()) {
    ticker.tick();
    const bool changes = chosen(entry->lexeme);
    if (entry->positions.empty()) document.add_lexeme(entry->lexeme);
    for (size_t i = 0; i < entry->positions.size(); ++i) {
      const uint16_t word = entry->positions[i];
      document.add_position(entry->lexeme, position_of(word), changes ? weight : weight_of(word));
    }
  }
  return Value::tsvector(document.encode(cancel));
}

int64_t count_nodes(const TsQuery& query) {
  int64_t count = 1;
  for (const TsQuery& operand : query.operands) count += count_nodes(operand);
  return count;
}

std::string mark_matches(TsConfig config, std::string_view text, const TsQuery& query,
                         const CancelFlag* cancel) {
  std::vector<std::string_view> wanted;
  for_each_wanted_lexeme(query, [&](const TsQuery& lexeme) { wanted.push_back(lexeme.text); });
  std::ranges::sort(wanted);
  const auto is_wanted = [&](std::string_view word) { return std::ranges::binary_search(wanted, word); };

  std::string marked;
  CancelTicker ticker(cancel);
  WordSegments segments(text);
  for (auto segment = segments.next(); !segment.empty(); segment = segments.next()) {
    ticker.tick();
    const std::string word = lower_case(segment);
    const auto lexeme = lexize_word(config, word);
    const bool matches = lexeme && (is_wanted(*lexeme) || is_wanted(word));
    if (matches) marked += "<b>";
    marked += segment;
    if (matches) marked += "</b>";
  }
  return marked;
}

using Rank = double (*)(const Value& document, const Value& query, int64_t normalization, const CancelFlag*);

Value eval_rank(const char* name, Rank rank, Arguments arguments, const CancelFlag* cancel) {
  if (arguments.size() < 2 || arguments.size() > 3)
    throw invalid_value(fmt::format("{} requires 2 or 3 arguments", name));
  if (any_null(arguments.first(2))) return {};
  require_type(arguments[0], ValueTag::TsVector, "TSVECTOR");
  require_type(arguments[1], ValueTag::TsQuery, "TSQUERY");
  if (arguments.size() == 2) return Value::real(rank(arguments[0], arguments[1], 0, cancel));
  if (arguments[2].is_null()) return {};
  require_type(arguments[2], ValueTag::Integer, "INTEGER (norm)");
  return Value::real(rank(arguments[0], arguments[1], arguments[2].as_integer(), cancel));
}

}  // namespace

Value eval_strip(Arguments arguments, const CancelFlag* cancel) {
  require_count("strip", arguments, 1, 1);
  if (any_null(arguments)) return {};
  require_type(arguments[0], ValueTag::TsVector, "TSVECTOR");
  CancelTicker ticker(cancel);
  TsVectorReader reader(arguments[0].as_bytes());
  TsVector stripped;
  while (const auto entry = reader.next_lexeme()) {
    ticker.tick();
    stripped.add_lexeme(entry->lexeme);
  }
  return Value::tsvector(stripped.encode(cancel));
}

Value eval_setweight(Arguments arguments, const CancelFlag* cancel) {
  require_count("setweight", arguments, 2, 3);
  if (any_null(arguments)) return {};
  require_type(arguments[0], ValueTag::TsVector, "TSVECTOR");
  require_type(arguments[1], ValueTag::Text, "TEXT");
  const std::string_view document = arguments[0].as_bytes();
  const uint8_t weight = read_weight(arguments[1].as_text());
  if (arguments.size() == 2)
    return set_weight(document, weight, [](std::string_view) { return true; }, cancel);

  const auto lexemes = read_lexemes(arguments[2]);
  const auto listed = [&](std::string_view lexeme) { return std::ranges::binary_search(lexemes, lexeme); };
  return set_weight(document, weight, listed, cancel);
}

Value eval_numnode(Arguments arguments, const CancelFlag*) {
  require_count("numnode", arguments, 1, 1);
  if (any_null(arguments)) return {};
  require_type(arguments[0], ValueTag::TsQuery, "TSQUERY");
  return Value::integer(count_nodes(TsQuery::decode(arguments[0].as_bytes())));
}

Value eval_ts_lexize(Arguments arguments, const CancelFlag*) {
  if (arguments.size() != 2) throw invalid_value("ts_lexize requires 2 arguments (config, word)");
  if (any_null(arguments)) return {};
  const TsConfig config = read_config(arguments[0]);
  require_type(arguments[1], ValueTag::Text, "TEXT (word)");
  const auto lexeme = lexize_word(config, arguments[1].as_text());
  return lexeme ? Value::text(*lexeme) : Value();
}

Value eval_ts_headline(Arguments arguments, const CancelFlag* cancel) {
  if (arguments.size() < 2 || arguments.size() > 4)
    throw invalid_value("ts_headline requires 2 to 4 arguments");
  if (any_null(arguments)) return {};
  const bool has_config = arguments.size() > 2;
  const TsConfig config = has_config ? read_config(arguments[0]) : TsConfig::English;
  const Value& text = arguments[has_config ? 1 : 0];
  const Value& query = arguments[has_config ? 2 : 1];
  if (text.tag() != ValueTag::Text) throw SqlError(SqlError::TypeMismatch, "TEXT", "non-text");
  if (query.tag() != ValueTag::TsQuery) throw SqlError(SqlError::TypeMismatch, "TSQUERY", "non-tsquery");
  return Value::text(mark_matches(config, text.as_text(), TsQuery::decode(query.as_bytes()), cancel));
}

Value eval_ts_rank(Arguments arguments, const CancelFlag* cancel) {
  return eval_rank("ts_rank", ts_rank, arguments, cancel);
}

Value eval_ts_rank_cd(Arguments arguments, const CancelFlag* cancel) {
  return eval_rank("ts_rank_cd", ts_rank_cd, arguments, cancel);
}

}  // namespace vorlane
