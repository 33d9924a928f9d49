#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "sql/parser/lexer.h"

namespace vorlane {

// Finds where statements end in SQL that comes line by line, without parsing it: at a semicolon outside
// quotes, comments and the BEGIN ... END of a trigger. It refuses nothing; that is left to the parser.
class StatementScanner {
 public:
  // Takes the next line, without its line feed. Gives the position behind each semicolon in it that ends a
  // statement.
  std::vector<size_t> read_line(std::string_view line);

  // Whether all that was begun so far has ended: only white space and closed comments follow the last
  // statement.
  bool is_whole() const noexcept { return place_ == Place::Between && !is_in_quotes_or_comment(); }
  bool is_in_quotes_or_comment() const noexcept { return !opening_.empty(); }

 private:
  enum class Place : uint8_t {
    Between,        // no statement has begun
    Create,         // what it creates is not known yet
    Statement,      // the next semicolon ends it
    TriggerName,    // before ON
    TriggerTarget,  // from there to the body
    TriggerBlock,   // behind BEGIN
    TriggerEnd,     // right behind what may be its END
  };

  bool ends_statement(const Token& token);
  Place place_after(Keyword keyword);

  std::string opening_;  // of the quotes or comments in which the last line ended
  Place place_ = Place::Between;
  size_t open_cases_ = 0;  // each takes an END for itself
  bool follows_dot_ = false;
};

}  // namespace vorlane
