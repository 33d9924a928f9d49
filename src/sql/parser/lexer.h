#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "sql/parser/keywords.h"

namespace vorlane {

// Punctuation or an operator as a number: its text of at most four characters, packed. A rule asks for ',' or
// for "::"_symbol. A longer operator is 0: SQL has none of those.
using SymbolCode = uint32_t;

constexpr SymbolCode pack_symbol(std::string_view text) noexcept {
  if (text.size() > sizeof(SymbolCode)) return 0;
  SymbolCode code = 0;
  for (const char c : text) code = code << 8 | static_cast<unsigned char>(c);
  return code;
}
consteval SymbolCode operator""_symbol(const char* text, size_t length) {
  return pack_symbol({text, length});
}

struct Token {
  enum Kind : uint8_t {
    End,
    Word,          // a name or a keyword, as its place in the grammar decides
    QuotedName,    // "..." or `...`
    Number,        // whatever begins like one
    Text,          // '...'
    DollarText,    // $tag$...$tag$
    OtherLiteral,  // E'...', X'...' and their kin
    Placeholder,   // $1
    Symbol,        // punctuation or an operator
    Invalid,       // nothing can be read from here on
  };
  // What the grammar finds out about a token while it reads.
  enum Mark : uint8_t {
    kKeyword = 1,   // rendered in upper case
    kAttached = 2,  // rendered without a space before it
    kColumn = 4,    // names a column in an expression
  };

  uint32_t offset = 0;
  uint32_t length = 0;
  uint32_t id = 0;  // of a Word its Keyword, of a Symbol its SymbolCode
  Kind kind = End;
  uint8_t marks = 0;

  Keyword keyword() const noexcept { return kind == Word ? static_cast<Keyword>(id) : Keyword::None; }
  SymbolCode symbol() const noexcept { return kind == Symbol ? id : 0; }
};

// Cuts a text into tokens; comments leave no trace. The list closes with some Ends, so that a rule may look
// ahead without asking how much is left. Fails with `Parse` for a text that is no UTF-8 or of 4 GiB.
std::vector<Token> tokenize(std::string_view sql);

// The same for a piece of a longer text, and for any bytes: it goes on behind a character that begins no
// token. Where the piece ends in quotes or comments, it returns what opens them, such as "E'" or "/* /* ".
std::string scan_tokens(std::string_view sql, const std::function<void(const Token&)>& visit);

// What a quoted token stands for: the text between its quotes, each doubled quote there taken once.
std::string unquote(std::string_view quoted);

}  // namespace vorlane
