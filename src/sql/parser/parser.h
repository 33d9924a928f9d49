#pragma once

#include <algorithm>
#include <cstddef>
#include <limits>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/stack.h"
#include "base/text.h"
#include "sql/parser/lexer.h"
#include "sql/parser/qualifiers.h"
#include "sql/tree/expr.h"
#include "sql/value/sql_error.h"

namespace vorlane {

// What the rules of the grammar share: the tokens of one text and the place reached in them, the refusal that
// waits for the end of the statement, and the limits of depth. A rule is a function that takes the parser,
// reads its part of the text and returns the tree of it. No rule goes back.
class Parser {
 public:
  // In a script the body of a trigger ends at its first semicolon, unless it stands between BEGIN and END. A
  // stored expression may name a time zone that this system lacks.
  enum Extent : uint8_t { OneStatement, Script, StoredExpression };

  Parser(std::string_view sql, Extent extent, TextOrigin origin = TextOrigin::Engine)
      : sql_(sql), extent_(extent), origin_(origin), tokens_(tokenize(sql)) {}

  Extent extent() const noexcept { return extent_; }
  TextOrigin origin() const noexcept { return origin_; }

  // --- The tokens that come next.

  const Token& next(size_t ahead = 0) const noexcept { return tokens_[position_ + ahead]; }
  std::string_view next_text(size_t ahead = 0) const noexcept { return text_of(next(ahead)); }
  std::string_view text_of(const Token& token) const noexcept {
    return sql_.substr(token.offset, token.length);
  }

  // Whether these keywords and symbols come next.
  template <class... Parts>
  bool at(Parts... parts) const noexcept {
    size_t ahead = 0;
    return (is(next(ahead++), parts) && ...);
  }
  bool at_name(size_t ahead = 0) const noexcept {
    return next(ahead).kind == Token::Word || next(ahead).kind == Token::QuotedName;
  }

  const Token& take() noexcept { return tokens_[position_++]; }

  // Takes these keywords and symbols when all of them come next.
  template <class... Parts>
  bool accept(Parts... parts) noexcept {
    if (!at(parts...)) return false;
    for (size_t count = sizeof...(parts); count > 0; --count) tokens_[position_++].marks |= Token::kKeyword;
    return true;
  }
  template <class... Parts>
  void expect(Parts... parts) {
    if (!accept(parts...)) [[unlikely]]
      fail_expecting({name_of(parts)...});
  }

  // A name without its quotes, in its own letter case.
  std::string take_name();
  // The same for a name of several parts, joined with points.
  std::string take_object_name();
  // What a Text, or another quoted token, stands for.
  Text take_text();

  // Whether nothing more can belong to a query.
  bool at_end_of_query() const noexcept {
    return next().kind == Token::End || next().kind == Token::Invalid || at(';') || at(')');
  }

  // Takes a token, or a whole group in brackets, whose content does not matter.
  void skip_token();
  void skip_group();
  void skip_statement();

  // Fails with what the grammar expected instead of the next token.
  [[noreturn]] void fail(std::string_view expected) const;
  // The same for a keyword that stands where a name could.
  [[noreturn]] void fail_reserved(std::string_view expected) const;

  // --- Rendering. What is stored of a statement, and quoted in messages, is its tokens in a canonical
  // layout.

  size_t position() const noexcept { return position_; }
  const Token& token_at(size_t position) const noexcept { return tokens_[position]; }
  // The tokens from one position up to another; the second one is that of the next token if left out.
  std::string rendering(size_t begin) const { return rendering(begin, position_); }
  std::string rendering(size_t begin, size_t end) const;
  // The next token follows the last one without a space.
  void attach_next() noexcept { tokens_[position_].marks |= Token::kAttached; }
  // The last token served as a keyword, or named a column.
  void mark_keyword() noexcept {
    if (Token& last = tokens_[position_ - 1]; last.kind == Token::Word) last.marks |= Token::kKeyword;
  }
  void mark_column() noexcept { tokens_[position_ - 1].marks |= Token::kColumn; }

  // --- Refusals. A construct that the grammar knows and the engine does not execute is noted, and the rule
  // goes on: a syntax error further on counts more. Whatever tree it returns is thrown away.

  bool refused() const noexcept { return refusal_.has_value(); }
  // Only the first one is kept.
  void refuse(SqlError error) {
    if (!refused()) refusal_ = std::move(error);
  }
  void refuse(std::string construct) {
    if (!refused()) refuse(SqlError(SqlError::Unsupported, std::move(construct)));
  }
  // The text followed by the rendering of what was read since `begin`.
  void refuse(std::string_view text, size_t begin) {
    if (!refused()) refuse(std::string(text) + rendering(begin));
  }
  // Computes a value; the SqlError that this may end in becomes a refusal, and the result a default value.
  template <class Compute>
  auto value_or_refusal(Compute compute) -> decltype(compute()) {
    try {
      return compute();
    } catch (const SqlError& error) {
      refuse(error);
      return {};
    }
  }
  // A copy of what was read. How much a text may copy is bounded: NULLIF in NULLIF doubles at each level.
  Expr copy(const Expr& expr);

  void throw_refusal() const {
    if (refused()) throw SqlError(*refusal_);
  }

  // --- Depth. Two limits keep hostile texts from the end of the stack: one on the nesting of parentheses,
  // calls and queries, and one on the height of the tree, which operators grow without any nesting.

  // What is read while it lives stands one node further from the root.
  class Subtree {
   public:
    explicit Subtree(Parser& parser) : parser_(parser), outer_height_(std::exchange(parser.height_, 0)) {
      if (++parser.depth_ > kMaxHeight || stack_is_low()) fail_too_deep();
    }
    ~Subtree() {
      --parser_.depth_;
      parser_.height_ = std::max(outer_height_, parser_.height_ + 1);
    }
    Subtree(const Subtree&) = delete;
    Subtree& operator=(const Subtree&) = delete;

   private:
    Parser& parser_;
    uint32_t outer_height_;
  };

  // A subtree that is also a level of nesting.
  class Level {
   public:
    explicit Level(Parser& parser) : parser_(parser), subtree_(parser) {
      if (++parser.nesting_ > kMaxNesting) fail_too_deep();
    }
    ~Level() { --parser_.nesting_; }

   private:
    Parser& parser_;
    Subtree subtree_;
  };

  // All that was read of this subtree has become an operand of one more node.
  void grow() {
    const uint32_t operators_above = depth_ - nesting_;
    if (++height_ + operators_above > kMaxHeight) [[unlikely]]
      fail_too_deep();
  }

 private:
  friend class ClauseRefusals;

  static constexpr uint32_t kMaxNesting = 50;
  static constexpr uint32_t kMaxHeight = 1000;
  static constexpr uint32_t kMaxCopiedNodes = 100'000;

  static bool is(const Token& token, Keyword keyword) noexcept { return token.keyword() == keyword; }
  static bool is(const Token& token, SymbolCode symbol) noexcept { return token.symbol() == symbol; }
  static std::string name_of(Keyword keyword) { return std::string(keyword_text(keyword)); }
  static std::string name_of(SymbolCode symbol);

  std::string describe_failure(std::string_view expected) const;
  [[noreturn]] void fail_expecting(const std::vector<std::string>& parts) const;
  [[noreturn]] static void fail_too_deep();

  std::string_view sql_;
  Extent extent_;
  TextOrigin origin_;
  std::vector<Token> tokens_;
  size_t position_ = 0;
  std::optional<SqlError> refusal_;
  uint32_t nesting_ = 0;
  uint32_t depth_ = 0;   // the subtrees that are open, levels included
  uint32_t height_ = 0;  // of the tallest tree read within the innermost one
  uint32_t copied_nodes_ = 0;
};

// The refused clauses of one node. Of several, the one with the lowest rank is reported, and before anything
// refused inside the node.
class ClauseRefusals {
 public:
  explicit ClauseRefusals(Parser& parser) : parser_(parser), first_(!parser.refused()) {}

  void note(int rank, std::string clause) {
    if (!first_ || rank >= lowest_) return;
    lowest_ = rank;
    parser_.refusal_ = SqlError(SqlError::Unsupported, std::move(clause));
  }

 private:
  Parser& parser_;
  bool first_;  // nothing was refused before the node
  int lowest_ = std::numeric_limits<int>::max();
};

}  // namespace vorlane
