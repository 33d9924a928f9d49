#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "sql/value/value.h"

namespace vorlane {

struct ParsedStatement;

// An INSERT of one row of literals, with parameters in their place. All that differ only in their values then
// share one parsed statement and one plan.
//
//   INSERT INTO t (a, b) VALUES (1, 'x''y');   becomes   INSERT INTO t (a, b) VALUES ($1, $2)
struct LiteralInsert {
  std::string text;
  std::vector<Value> values;

  // Whether the parser agrees with the scan, which knows neither comments nor quoted names.
  bool is_parsed_as(const ParsedStatement& parsed) const;
};

// Nothing for any other text, and for any other kind of value than plain numbers, texts, TRUE, FALSE and
// NULL.
std::optional<LiteralInsert> parameterise_insert_literals(std::string_view sql);

}  // namespace vorlane
