#include "sql/parser/keywords.h"

#include <array>

#include "base/ascii.h"

namespace vorlane {
namespace {

constexpr size_t kLongest = 20;

class KeywordText {
 public:
  constexpr KeywordText() = default;

  // From the name in the code: CurrentDate is CURRENT_DATE.
  constexpr explicit KeywordText(std::string_view name) {
    for (const char c : name) {
      if (c >= 'A' && c <= 'Z' && size_ > 0) bytes_[size_++] = '_';
      bytes_[size_++] = to_ascii_upper(c);
    }
  }
  constexpr std::string_view view() const noexcept { return {bytes_, size_}; }

 private:
  char bytes_[kLongest] = {};
  uint8_t size_ = 0;
};

#define VORLANE_QUOTE(...) #__VA_ARGS__
#define VORLANE_EXPAND_AND_QUOTE(...) VORLANE_QUOTE(__VA_ARGS__)

// In the order of Keyword.
constexpr auto kTexts = [] {
  std::array<KeywordText, kKeywordCount> texts;
  std::string_view names = VORLANE_EXPAND_AND_QUOTE(VORLANE_KEYWORDS);
  for (size_t keyword = 1; keyword < kKeywordCount; ++keyword) {
    const size_t end = std::min(names.find(','), names.size());
    texts[keyword] = KeywordText(names.substr(0, end));
    names.remove_prefix(std::min(end + 2, names.size()));
  }
  return texts;
}();

// The same for every letter case.
constexpr uint32_t hash_word(std::string_view word) noexcept {
  uint32_t hash = 0;
  for (const char c : word) hash = hash * 31 + (static_cast<unsigned char>(c) & 0x5F);
  return hash ^ hash >> 11;
}

// Open addressing: a keyword stands in the first free place from its hash on.
using Places = std::array<uint16_t, 2048>;
constexpr Places kPlaces = [] {
  Places places = {};
  for (size_t keyword = 1; keyword < kKeywordCount; ++keyword) {
    size_t place = hash_word(kTexts[keyword].view()) % places.size();
    while (places[place] != 0) place = (place + 1) % places.size();
    places[place] = static_cast<uint16_t>(keyword);
  }
  return places;
}();

}  // namespace

Keyword find_keyword(std::string_view word) noexcept {
  if (word.size() > kLongest) return Keyword::None;
  for (size_t place = hash_word(word) % kPlaces.size(); kPlaces[place] != 0;
       place = (place + 1) % kPlaces.size())
    if (equals_ignore_case(word, kTexts[kPlaces[place]].view())) return static_cast<Keyword>(kPlaces[place]);
  return Keyword::None;
}

std::string_view keyword_text(Keyword keyword) noexcept {
  return kTexts[static_cast<size_t>(keyword)].view();
}

}  // namespace vorlane
