#include "sql/fts/analyze.h"

#include <fmt/format.h>

#include "base/ascii.h"
#include "sql/fts/english.h"
#include "sql/fts/fold.h"
#include "sql/fts/word_break.h"
#include "sql/value/sql_error.h"

namespace vorlane {

TsConfig parse_ts_config(std::string_view name) {
  const std::string lower = ascii_lower(name);
  if (lower == "simple") return TsConfig::Simple;
  if (lower == "english" || lower == "pg_catalog.english") return TsConfig::English;
  throw SqlError(SqlError::Unsupported, "unknown text search configuration: " + lower);
}

void check_lexeme_length(size_t length) {
  if (length <= kMaxLexemeBytes) return;
  throw invalid_value(fmt::format("FTS lexeme is {} bytes; the maximum is {}", length, kMaxLexemeBytes));
}

FtsTokenizer::FtsTokenizer(TsConfig config, std::string_view text, const CancelFlag* cancel,
                           const FirstBytes& wanted)
    : config_(config), wanted_(wanted), text_(fold_text(text, cancel)), segments_(text_), ticker_(cancel) {}

std::optional<FtsToken> FtsTokenizer::next() {
  for (std::string_view word = segments_.next_word(); !word.empty(); word = segments_.next_word()) {
    ticker_.tick();
    if (is_unwanted(word) || (config_ == TsConfig::English && is_stop_word(word))) {
      take_position();
      continue;
    }
    if (config_ == TsConfig::English) {
      word = stem_english({text_.data() + (word.data() - text_.data()), word.size()});
      if (word.empty()) continue;
    }
    check_lexeme_length(word.size());
    return FtsToken{word, take_position()};
  }
  return std::nullopt;
}

// A word that is too long fails the whole text.
bool FtsTokenizer::is_unwanted(std::string_view word) const noexcept {
  return !wanted_[static_cast<uint8_t>(word.front())] && word.size() <= kMaxLexemeBytes;
}

uint16_t FtsTokenizer::take_position() {
  if (position_ < kMaxTokenPosition) ++position_;
  return position_;
}

std::optional<std::string> lexize_word(TsConfig config, std::string_view word) {
  std::string folded = fold_text(word, nullptr);
  if (config == TsConfig::Simple) return folded;
  if (is_stop_word(folded)) return std::nullopt;
  return std::string(stem_english(folded));
}

}  // namespace vorlane
