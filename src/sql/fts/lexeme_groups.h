#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

#include "base/cancel.h"

namespace vorlane {

// Gathers the position words of a document under their lexemes. It keeps views: the bytes of the lexemes must
// live as long as it does.
class LexemeGroups {
 public:
  void add(std::string_view lexeme, uint16_t word) { add({first_bytes(lexeme), lexeme, word, true}); }

  // Makes sure that the lexeme has a group, be it without a word.
  void add(std::string_view lexeme) { add({first_bytes(lexeme), lexeme, 0, false}); }

  // Calls visit(lexeme, words) for each lexeme in byte order. The words, a vector that it may change, are in
  // the order in which they were added.
  template <class Visit>
  void for_each(Visit visit, const CancelFlag* cancel) {
    sort(cancel);
    CancelTicker ticker(cancel);
    std::vector<uint16_t> words;
    for (auto next = items_.begin(); next != items_.end();) {
      const std::string_view lexeme = next->lexeme;
      words.clear();
      for (; next != items_.end() && next->lexeme == lexeme; ++next) {
        ticker.tick();
        if (next->has_word) words.push_back(next->word);
      }
      visit(lexeme, words);
    }
  }

 private:
  struct Item {
    uint64_t first_bytes;  // of the lexeme, as a number: it decides most comparisons
    std::string_view lexeme;
    uint16_t word;
    bool has_word;
  };

  static uint64_t first_bytes(std::string_view lexeme) noexcept;
  void add(const Item& item) { items_.push_back(item); }
  void sort(const CancelFlag* cancel);

  std::vector<Item> items_;
};

}  // namespace vorlane
