#include "sql/fts/tsvector.h"

#include <fmt/format.h>

#include <algorithm>
#include <iterator>
#include <utility>
#include <vector>

#include "base/utf8.h"
#include "sql/value/sql_error.h"
#include "sql/value/take_bytes.h"

namespace vorlane {
namespace {

// Puts the words in order and drops repetitions, and all beyond those kMaxPositions that came first.
void arrange_words(std::vector<uint16_t>& words) {
  const auto follows = [](uint16_t a, uint16_t b) { return !position_word_less(a, b); };
  const bool arranged = std::ranges::adjacent_find(words, follows) == words.end();
  if (arranged && words.size() > kMaxPositions) words.resize(kMaxPositions);
  if (arranged) return;

  std::vector<uint16_t> kept;
  for (const uint16_t word : words) {
    const auto place = std::ranges::lower_bound(kept, word, position_word_less);
    if (place != kept.end() && *place == word) continue;
    kept.insert(place, word);
    if (kept.size() == kMaxPositions) break;
  }
  words = std::move(kept);
}

void append_lexeme(std::string& bytes, std::string_view lexeme, const std::vector<uint16_t>& words) {
  append_le<uint16_t>(bytes, static_cast<uint16_t>(lexeme.size()));
  bytes += lexeme;
  append_le<uint16_t>(bytes, static_cast<uint16_t>(words.size()));
  for (const uint16_t word : words) append_le<uint16_t>(bytes, word);
}

void add_lexemes(TsVector& document, TsVectorReader& reader, CancelTicker& ticker) {
  while (const auto entry = reader.next_lexeme()) {
    ticker.tick();
    if (entry->positions.empty()) document.add_lexeme(entry->lexeme);
    for (size_t i = 0; i < entry->positions.size(); ++i) {
      const uint16_t word = entry->positions[i];
      document.add_position(entry->lexeme, position_of(word), weight_of(word));
    }
  }
}

}  // namespace

TsVectorReader::TsVectorReader(std::string_view bytes) {
  if (bytes.empty()) throw invalid_value("empty tsvector");
  rest_ = bytes;
  take_number<uint8_t>(rest_, "truncated tsvector header");  // the flags change nothing for readers
  left_ = take_number<uint32_t>(rest_, "truncated tsvector header");
}

std::optional<DocEntry> TsVectorReader::next_lexeme() {
  if (left_ == 0) return std::nullopt;
  --left_;
  const auto length = take_number<uint16_t>(rest_, "truncated tsvector lex");
  const std::string_view lexeme = take_bytes(rest_, length, "truncated lex bytes");
  const auto count = take_number<uint16_t>(rest_, "truncated pos count");
  return DocEntry{lexeme, PositionWords(take_bytes(rest_, count * sizeof(uint16_t), "truncated positions"))};
}

void TsVector::add_position(std::string_view lexeme, uint16_t position, uint8_t weight) {
  if (position == 0 || position > kMaxPosition) {
    flags_ |= kPositionOverflow;
    return groups_.add(lexeme);
  }
  groups_.add(lexeme, make_position_word(position, weight));
}

std::string TsVector::encode(const CancelFlag* cancel) {
  std::string bytes(kTsVectorHeaderSize, '\0');
  uint32_t count = 0;
  const auto append = [&](std::string_view lexeme, std::vector<uint16_t>& words) {
    arrange_words(words);
    append_lexeme(bytes, lexeme, words);
    ++count;
  };
  groups_.for_each(append, cancel);
  bytes[0] = static_cast<char>(flags_);
  store_le<uint32_t>(bytes.data() + 1, count);
  return bytes;
}

std::string tsvector_concat(std::string_view left, std::string_view right, const CancelFlag* cancel) {
  TsVectorReader left_reader(left);
  TsVectorReader right_reader(right);
  CancelTicker ticker(cancel);
  TsVector both;
  add_lexemes(both, left_reader, ticker);
  add_lexemes(both, right_reader, ticker);
  return both.encode(cancel);
}

std::string tsvector_to_text(std::string_view bytes, const CancelFlag* cancel) {
  constexpr std::string_view kWeights[] = {"", "C", "B", "A"};
  std::string text;
  CancelTicker ticker(cancel);
  TsVectorReader reader(bytes);
  while (const auto entry = reader.next_lexeme()) {
    ticker.tick();
    if (!text.empty()) text += ' ';
    text += '\'';
    text += to_utf8_lossy(entry->lexeme);
    text += '\'';
    for (size_t i = 0; i < entry->positions.size(); ++i) {
      const uint16_t word = entry->positions[i];
      fmt::format_to(std::back_inserter(text), "{}{}{}", i == 0 ? ':' : ',', position_of(word),
                     kWeights[weight_of(word)]);
    }
  }
  return text;
}

std::string tsvector_display_text(std::string_view bytes) {
  try {
    return tsvector_to_text(bytes, nullptr);
  } catch (const SqlError&) {
    return "<invalid tsvector>";
  }
}

}  // namespace vorlane
