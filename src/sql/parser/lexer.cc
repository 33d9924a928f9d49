#include "sql/parser/lexer.h"

#include <algorithm>
#include <array>
#include <limits>

#include "base/ascii.h"
#include "base/utf8.h"
#include "sql/value/sql_error.h"

namespace vorlane {
namespace {

enum CharClass : uint8_t {
  kSpace = 1,
  kNameStart = 2,
  kNamePart = 4,
  kDigit = 8,
  kOperator = 16,
};

constexpr std::array<uint8_t, 256> kClasses = [] {
  std::array<uint8_t, 256> classes = {};
  const auto add = [&](std::string_view characters, uint8_t bits) {
    for (const char c : characters) classes[static_cast<unsigned char>(c)] |= bits;
  };
  for (int c = 0x80; c < 0x100; ++c) classes[c] = kNameStart | kNamePart;
  for (int c = 'a'; c <= 'z'; ++c) classes[c] = classes[c - 32] = kNameStart | kNamePart;
  add("_", kNameStart | kNamePart);
  add("0123456789", kDigit | kNamePart);
  add("$", kNamePart);
  add(" \t\n\r\f\v", kSpace);
  add("!#%&*+-/<=>?@^|~", kOperator);
  return classes;
}();

class Lexer {
 public:
  explicit Lexer(std::string_view sql) : sql_(sql) {}

  std::vector<Token> run() {
    std::vector<Token> tokens;
    tokens.reserve(std::min<size_t>(sql_.size(), 1 << 16) / 4 + kLookAhead);
    while (skip_white_space())
      if (tokens.emplace_back(take_token()).kind == Token::Invalid) break;
    const Token end = {.offset = static_cast<uint32_t>(position_)};
    tokens.insert(tokens.end(), kLookAhead, end);
    return tokens;
  }

  std::string scan(const std::function<void(const Token&)>& visit) {
    while (skip_white_space()) {
      Token token = take_token();
      if (token.kind == Token::Invalid) {
        if (std::string opening = find_opening(token.offset); !opening.empty()) return opening;
        token.length = 1;
        position_ = token.offset + 1;
      }
      visit(token);
    }
    return {};
  }

 private:
  static constexpr size_t kLookAhead = 8;

  char at(size_t position) const noexcept { return position < sql_.size() ? sql_[position] : '\0'; }
  bool is(size_t position, uint8_t classes) const noexcept {
    return position < sql_.size() && (kClasses[static_cast<unsigned char>(sql_[position])] & classes) != 0;
  }
  bool is_text(size_t position, std::string_view text) const noexcept {
    return at(position) == text.front() && sql_.substr(position).starts_with(text);
  }
  void skip(uint8_t classes) noexcept {
    while (is(position_, classes)) ++position_;
  }

  // Moves to the next token. False at the end; an open comment is left for read_token to refuse.
  bool skip_white_space() noexcept {
    for (;;) {
      skip(kSpace);
      if (is_text(position_, "--"))
        position_ = std::min(sql_.find('\n', position_), sql_.size());
      else if (!is_text(position_, "/*") || !skip_block_comment())
        return position_ < sql_.size();
    }
  }

  // Block comments nest.
  bool skip_block_comment() noexcept {
    size_t depth = 0;
    for (size_t end = position_; end < sql_.size(); ++end) {
      if (is_text(end, "/*")) {
        ++depth;
        ++end;
      } else if (is_text(end, "*/")) {
        ++end;
        if (--depth > 0) continue;
        position_ = end + 1;
        return true;
      }
    }
    open_comments_ = depth;
    return false;
  }

  // What opens the quotes or comments that make the token at `begin` invalid. Empty when it is something
  // else.
  std::string find_opening(size_t begin) const {
    std::string opening;
    for (size_t i = 0; i < open_comments_; ++i) opening += "/* ";
    if (!opening.empty()) return opening;
    const char first = sql_[begin];
    if (first == '\'' || first == '"' || first == '`') return {first};
    if (first != '$' && !is(begin, kNameStart)) return {};
    const size_t last = sql_.find(first == '$' ? '$' : '\'', begin + 1);
    return std::string(sql_.substr(begin, last + 1 - begin));
  }

  Token take_token() {
    const size_t begin = position_;
    Token token = read_token();
    token.offset = static_cast<uint32_t>(begin);
    token.length = static_cast<uint32_t>(position_ - begin);
    return token;
  }

  Token read_token() {
    const char first = sql_[position_];
    if (is(position_, kNameStart)) return read_word();
    if (is(position_, kDigit) || (first == '.' && is(position_ + 1, kDigit))) return read_number();
    switch (first) {
      case '\'':
        return read_quoted(Token::Text);
      case '"':
      case '`':
        return read_quoted(Token::QuotedName);
      case '$':
        return read_dollar();
      case ':':
        return read_colon();
      case ',':
      case ';':
      case '.':
      case '(':
      case ')':
      case '[':
      case ']':
      case '{':
      case '}':
        return read_symbol(1);
      default:
        if (is(position_, kOperator) && !is_text(position_, "/*")) return read_operator();
        return invalid();
    }
  }

  Token read_word() {
    const size_t begin = position_;
    skip(kNamePart);
    const std::string_view word = sql_.substr(begin, position_ - begin);
    if (at(position_) == '\'' && word.size() == 1) {
      const char prefix = to_ascii_lower(word.front());
      if (prefix == 'e') return read_escaped();
      if (prefix == 'n' || prefix == 'x' || prefix == 'b') return read_quoted(Token::OtherLiteral);
    }
    if (equals_ignore_case(word, "u") && is_text(position_, "&'")) {
      ++position_;
      return read_quoted(Token::OtherLiteral);
    }
    return {.id = static_cast<uint32_t>(find_keyword(word)), .kind = Token::Word};
  }

  // A number goes on over letters and points, so that one that is none is reported whole.
  Token read_number() noexcept {
    while (is(position_, kNamePart) || at(position_) == '.') {
      const bool exponent = to_ascii_lower(sql_[position_]) == 'e';
      ++position_;
      if (exponent && (at(position_) == '+' || at(position_) == '-') && is(position_ + 1, kDigit))
        ++position_;
    }
    return {.kind = Token::Number};
  }

  Token read_quoted(Token::Kind kind) noexcept {
    const char quote = sql_[position_];
    for (size_t end = position_ + 1; (end = sql_.find(quote, end)) != std::string_view::npos; end += 2) {
      if (at(end + 1) == quote) continue;
      position_ = end + 1;
      return {.kind = kind};
    }
    return invalid();
  }

  // E'...': a backslash takes the next character with it.
  Token read_escaped() noexcept {
    for (size_t end = position_ + 1; end < sql_.size(); ++end) {
      if (sql_[end] == '\\' || (sql_[end] == '\'' && at(end + 1) == '\'')) {
        ++end;
      } else if (sql_[end] == '\'') {
        position_ = end + 1;
        return {.kind = Token::OtherLiteral};
      }
    }
    return invalid();
  }

  Token read_dollar() noexcept {
    const size_t begin = position_++;
    while (is(position_, kNamePart) && sql_[position_] != '$') ++position_;
    if (at(position_) != '$') return {.kind = Token::Placeholder};
    const std::string_view tag = sql_.substr(begin, ++position_ - begin);
    const size_t end = sql_.find(tag, position_);
    if (end == std::string_view::npos) {
      position_ = begin;
      return invalid();
    }
    position_ = end + tag.size();
    return {.kind = Token::DollarText};
  }

  Token read_colon() noexcept {
    if (at(position_ + 1) == ':' || at(position_ + 1) == '=') return read_symbol(2);
    return read_symbol(1);
  }

  // The longest run of operator characters, less what begins a comment or the operand behind it: in `a=-1`
  // and `a=?` the operator is `=`.
  Token read_operator() noexcept {
    const size_t begin = position_;
    if (begin < signs_end_) return read_symbol(1);
    size_t end = begin + 1;
    while (is(end, kOperator) && !is_text(end, "--") && !is_text(end, "/*") &&
           (sql_[end] != '?' || sql_[end - 1] == '@'))
      ++end;
    signs_end_ = end;
    const auto ends_in_sign = [&] { return sql_[end - 1] == '-' || sql_[end - 1] == '+'; };
    while (end > begin + 1 && ends_in_sign() && sql_.substr(begin, end - begin) != "#-") --end;
    return read_symbol(end - begin);
  }

  Token read_symbol(size_t length) noexcept {
    position_ += length;
    return {.id = pack_symbol(sql_.substr(position_ - length, length)), .kind = Token::Symbol};
  }

  Token invalid() noexcept {
    position_ = sql_.size();
    return {.kind = Token::Invalid};
  }

  std::string_view sql_;
  size_t position_ = 0;
  size_t open_comments_ = 0;  // at the end of the text
  size_t signs_end_ = 0;      // up to here lie signs that the last operator left: a token each
};

void check_length(std::string_view sql) {
  if (sql.size() >= std::numeric_limits<uint32_t>::max())
    throw SqlError(SqlError::Parse, "sql parser error: the text is too long");
}

}  // namespace

std::vector<Token> tokenize(std::string_view sql) {
  check_length(sql);
  if (!is_utf8(sql)) throw SqlError(SqlError::Parse, "sql parser error: the text is not valid UTF-8");
  return Lexer(sql).run();
}

std::string scan_tokens(std::string_view sql, const std::function<void(const Token&)>& visit) {
  check_length(sql);
  return Lexer(sql).scan(visit);
}

std::string unquote(std::string_view quoted) {
  const char quote = quoted.front();
  std::string_view rest = quoted.substr(1, quoted.size() - 2);
  std::string text;
  text.reserve(rest.size());
  for (size_t at = rest.find(quote); at != rest.npos; at = rest.find(quote)) {
    text += rest.substr(0, at + 1);
    rest.remove_prefix(std::min(at + 2, rest.size()));
  }
  text += rest;
  return text;
}

}  // namespace vorlane
