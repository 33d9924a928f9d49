#include <cstdlib>

#include "sql/parser/parse.h"
#include "sql/tree/debug_text.h"
#include "sql/value/sql_error.h"

using namespace vorlane;

// What the parser accepts must be stored as text and read back as the same tree.
static void check_rendering(const std::string& sql) {
  std::vector<Statement> triggers;
  try {
    triggers =
        parse_sql_multi("CREATE TRIGGER g AFTER INSERT ON t BEGIN " + sql + "\n; END", TextOrigin::Engine);
  } catch (const SqlError&) {
    return;  // one level of nesting too many
  }
  const auto& body = triggers.front().as<CreateTriggerStmt>()->body_sql;
  if (parse_sql(body, TextOrigin::Engine) != parse_sql(sql, TextOrigin::Engine)) std::abort();
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  const std::string sql(reinterpret_cast<const char*>(data), size);
  Statement statement;
  try {
    statement = parse_sql(sql, TextOrigin::User);
  } catch (const SqlError&) {
    return 0;
  }
  debug_text(statement);
  if (statement.as<CommitStmt>() == nullptr) check_rendering(sql);  // END would end the body
  return 0;
}
