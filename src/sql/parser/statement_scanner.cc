#include "sql/parser/statement_scanner.h"

#include <utility>

namespace vorlane {

// What is still open is opened again in front of the line, so no line is read twice.
std::vector<size_t> StatementScanner::read_line(std::string_view line) {
  const size_t line_begin = opening_.size();
  opening_.append(line).push_back('\n');  // in place: its memory serves every line
  std::vector<size_t> ends;
  opening_ = scan_tokens(opening_, [&](const Token& token) {
    if (ends_statement(token)) ends.push_back(token.offset + token.length - line_begin);
  });
  return ends;
}

bool StatementScanner::ends_statement(const Token& token) {
  const bool is_name = std::exchange(follows_dot_, token.symbol() == '.');
  if (token.symbol() != ';') {
    place_ = place_after(is_name ? Keyword::None : token.keyword());
    return false;
  }
  open_cases_ = 0;
  return place_ != Place::TriggerBlock && std::exchange(place_, Place::Between) != Place::Between;
}

StatementScanner::Place StatementScanner::place_after(Keyword keyword) {
  using K = Keyword;
  switch (place_) {
    case Place::Between:
      return keyword == K::Create ? Place::Create : Place::Statement;
    case Place::Create:
      for (const K modifier : {K::Or, K::Replace, K::Temp, K::Temporary, K::Constraint})
        if (keyword == modifier) return place_;
      return keyword == K::Trigger ? Place::TriggerName : Place::Statement;
    case Place::Statement:
      return place_;
    case Place::TriggerName:
      return keyword == K::On ? Place::TriggerTarget : place_;
    case Place::TriggerTarget:
      for (const K bare_body : {K::Insert, K::Update, K::Delete})
        if (keyword == bare_body) return Place::Statement;
      return keyword == K::Begin ? Place::TriggerBlock : place_;
    case Place::TriggerBlock:
    case Place::TriggerEnd:
      if (keyword == K::End && open_cases_ == 0) return Place::TriggerEnd;
      if (keyword == K::End) --open_cases_;
      if (keyword == K::Case) ++open_cases_;
      return Place::TriggerBlock;
  }
  return place_;
}

}  // namespace vorlane
