#include "sql/fts/document.h"

#include <algorithm>
#include <iterator>

#include "base/short_bytes.h"
#include "base/sort.h"

namespace vorlane {
namespace {

bool counts(const TsQuery& lexeme, uint16_t word) {
  return lexeme.weights == 0 || (lexeme.weights >> weight_of(word) & 1) != 0;
}

void append_counting(const TsQuery& lexeme, const PositionWords& positions, std::vector<uint16_t>& words) {
  for (size_t i = 0; i < positions.size(); ++i)
    if (counts(lexeme, positions[i])) words.push_back(positions[i]);
}

}  // namespace

void TsDocument::read(std::string_view bytes, CancelTicker& ticker) {
  entries_.clear();
  TsVectorReader reader(bytes);
  while (const auto entry = reader.next_lexeme()) {
    ticker.tick();
    entries_.push_back(*entry);
  }
}

void TsDocument::sort() { std::ranges::sort(entries_, {}, &DocEntry::lexeme); }

bool TsDocument::contains(const TsQuery& lexeme, CancelTicker& ticker) const {
  for (const DocEntry& entry : find(lexeme)) {
    ticker.tick();
    if (lexeme.weights == 0 || entry.positions.empty()) return true;
    for (size_t i = 0; i < entry.positions.size(); ++i)
      if (counts(lexeme, entry.positions[i])) return true;
  }
  return false;
}

void TsDocument::append_positions(const TsQuery& lexeme, std::vector<uint16_t>& words,
                                  CancelTicker& ticker) const {
  const auto found = find(lexeme);
  if (found.size() == 1) return append_counting(lexeme, found.front().positions, words);

  std::vector<uint16_t> all;
  for (const DocEntry& entry : found) {
    ticker.tick();
    append_counting(lexeme, entry.positions, all);
  }
  stable_sort(all, position_word_less, ticker.flag());
  std::unique_copy(all.begin(), all.end(), std::back_inserter(words));
}

PositionWords TsDocument::positions(const TsQuery& lexeme, std::string& room, CancelTicker& ticker) const {
  if (const auto found = find(lexeme); found.size() == 1 && lexeme.weights == 0)
    return found.front().positions;
  std::vector<uint16_t> words;
  append_positions(lexeme, words, ticker);
  for (const uint16_t word : words) append_le<uint16_t>(room, word);
  return PositionWords(room);
}

std::span<const DocEntry> TsDocument::find(const TsQuery& lexeme) const {
  const std::string_view text = lexeme.text;
  size_t begin = 0;
  for (size_t end = entries_.size(); begin < end;) {
    const size_t middle = (begin + end - 1) / 2;
    const int order = compare_short(entries_[middle].lexeme, text);
    if (order == 0 && !lexeme.prefix) return {&entries_[middle], 1};
    if (order < 0)
      begin = middle + 1;
    else
      end = middle;
  }
  size_t end = begin;
  while (lexeme.prefix && end < entries_.size() && starts_with_short(entries_[end].lexeme, text)) ++end;
  return std::span(entries_).subspan(begin, end - begin);
}

}  // namespace vorlane
