#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace vorlane {

// A text search query: a lexeme, or an operator over smaller queries. What is built here can be of any size;
// `encode` and `decode` refuse a query of more than kMaxNodes nodes or kMaxDepth levels with `InvalidValue`.
struct TsQuery {
  // The first byte of a node in the stored form, where the operands follow their operator. After it a lexeme
  // has its length in 2 bytes, its bytes, its weights and a flags byte with bit 0 for a prefix; a phrase has
  // its distance in 2 bytes.
  enum Kind : uint8_t { Lexeme, And, Or, Not, Phrase };

  static constexpr size_t kMaxNodes = 4096;
  static constexpr size_t kMaxDepth = 64;

  Kind kind = Lexeme;
  std::string text;       // of a lexeme
  bool prefix = false;    // of a lexeme: whatever begins with it matches as well
  uint8_t weights = 0;    // of a lexeme: a bit for each weight that counts, A being bit 3; 0 when all do
  uint16_t distance = 0;  // of a phrase: from the end of its left side to the end of its right side
  std::vector<TsQuery> operands;  // none for a lexeme, one for Not, two for all others

  static TsQuery lexeme(std::string_view text);
  static TsQuery negation(TsQuery operand);
  static TsQuery phrase(uint16_t distance, TsQuery left, TsQuery right);
  static TsQuery join(Kind kind, TsQuery left, TsQuery right);

  // Joins neighbours, then neighbours of those, so that the tree is as low as can be. There must be an
  // operand.
  static TsQuery join_all(Kind kind, std::vector<TsQuery> operands);

  static TsQuery decode(std::string_view bytes);
  std::string encode() const;

  bool operator==(const TsQuery&) const = default;

  // Such as 'fat' & 'rat':*B. Quotes in lexemes stand as they are, and only OR has parentheses.
  std::string to_text() const;
};

// Calls visit(lexeme) from left to right for those that a document should have: under no Not, or under an
// even number.
template <class Visit>
void for_each_wanted_lexeme(const TsQuery& query, Visit&& visit, bool wanted = true) {
  if (query.kind == TsQuery::Lexeme && wanted) visit(query);
  for (const TsQuery& operand : query.operands)
    for_each_wanted_lexeme(operand, visit, wanted != (query.kind == TsQuery::Not));
}

// What a query beyond the limits ends with.
[[noreturn]] void throw_tsquery_too_complex();

// Of a stored query, for displays, where a damaged one is shown as such.
std::string tsquery_display_text(std::string_view bytes);

}  // namespace vorlane
