#pragma once

#include <cstddef>
#include <memory>
#include <string_view>

#include "base/attachments.h"
#include "base/lru_map.h"
#include "sql/program/kept_plan.h"
#include "sql/tree/statement.h"

namespace vorlane {

// A statement as the parser left it, which does not depend on the schema, and its plan, which does.
struct ParsedStatement {
  Statement statement;
  size_t parameter_count = 0;  // the highest number: $1 and $3 make 3
  mutable KeptPlan plan = {};
};

// The statements that a session ran last, by their exact text. Long texts are not kept.
class StatementCache {
 public:
  explicit StatementCache(Attachments& database);

  // Fails with what is wrong with the text. The statement stays as long as somebody holds it.
  std::shared_ptr<const ParsedStatement> parse(std::string_view sql);

 private:
  class Shared;

  LruMap<std::shared_ptr<const ParsedStatement>> statements_;
  Shared& shared_;
};

}  // namespace vorlane
