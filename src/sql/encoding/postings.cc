#include "sql/encoding/postings.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/byte_order.h"
#include "sql/fts/analyze.h"
#include "sql/fts/lexeme_groups.h"
#include "sql/fts/tsvector.h"
#include "sql/json/convert.h"
#include "sql/json/gin.h"
#include "sql/value/sql_error.h"

namespace vorlane {
namespace {

std::string encode_positions(std::vector<uint16_t>& words) {
  std::ranges::sort(words);
  words.erase(std::unique(words.begin(), words.end()), words.end());
  std::string bytes;
  bytes.reserve(words.size() * sizeof(uint16_t));
  for (const uint16_t word : words) append_le<uint16_t>(bytes, word);
  return bytes;
}

std::vector<IndexTerm> make_terms(LexemeGroups& groups, const CancelFlag* cancel) {
  std::vector<IndexTerm> terms;
  const auto append = [&](std::string_view lexeme, std::vector<uint16_t>& words) {
    terms.push_back({std::string(lexeme), encode_positions(words)});
  };
  groups.for_each(append, cancel);
  return terms;
}

std::vector<IndexTerm> terms_of_text(std::string_view text, TsConfig config, const CancelFlag* cancel) {
  FtsTokenizer words(config, text, cancel);
  LexemeGroups groups;
  while (const auto word = words.next()) groups.add(word->lexeme, position_of(word->position));
  return make_terms(groups, cancel);
}

std::vector<IndexTerm> terms_of_document(std::string_view bytes, const CancelFlag* cancel) {
  TsVectorReader reader(bytes);
  LexemeGroups groups;
  CancelTicker ticker(cancel);
  while (const auto entry = reader.next_lexeme()) {
    ticker.tick();
    groups.add(entry->lexeme);
    for (size_t i = 0; i < entry->positions.size(); ++i) groups.add(entry->lexeme, entry->positions[i]);
  }
  return make_terms(groups, cancel);
}

}  // namespace

std::string make_posting_key(std::string_view term, std::string_view row_key) {
  std::string key;
  key.reserve(term.size() + 1 + row_key.size());
  key += term;
  key += kPostingSeparator;
  key += row_key;
  return key;
}

std::vector<IndexTerm> fts_index_terms(const Value& value, uint8_t config_id, const CancelFlag* cancel) {
  poll_cancel(cancel);
  if (config_id > static_cast<uint8_t>(TsConfig::English))
    throw invalid_value(fmt::format("unknown FTS config_id: {}", config_id));
  switch (value.tag()) {
    case ValueTag::Null:
      return {};
    case ValueTag::Text:
      return terms_of_text(value.as_text(), static_cast<TsConfig>(config_id), cancel);
    case ValueTag::TsVector:
      return terms_of_document(value.as_bytes(), cancel);
    default:
      throw invalid_value("FTS index requires TEXT or TSVECTOR, got " + value.data_type().to_string());
  }
}

std::vector<std::string> gin_index_terms(const Value& value, GinOpClass op_class, const CancelFlag* cancel) {
  poll_cancel(cancel);
  if (value.is_null()) return {};
  const JsonValue document = parse_json_operand(value, cancel);
  std::vector<std::string> terms;
  if (op_class == GinOpClass::JsonbOps)
    gin_terms_ops(document, terms, cancel);
  else
    gin_terms_path_ops(document, terms, cancel);
  std::ranges::sort(terms);
  terms.erase(std::unique(terms.begin(), terms.end()), terms.end());
  return terms;
}

std::vector<IndexTerm> index_terms(const Value& value, const IndexKind& kind, const CancelFlag* cancel) {
  if (const auto* fts = std::get_if<FtsKind>(&kind)) return fts_index_terms(value, fts->config_id, cancel);
  std::vector<IndexTerm> terms;
  if (const auto* gin = std::get_if<GinKind>(&kind))
    for (std::string& term : gin_index_terms(value, gin->op_class, cancel))
      terms.push_back({std::move(term), ""});
  return terms;
}

}  // namespace vorlane
