#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <sstream>

#include "core/builder.h"
#include "sql/connection/connection.h"
#include "sql/eval/shortcuts.h"
#include "sql/executor/statement.h"
#include "sql/parser/parse.h"
#include "sql/script_runner.h"
#include "sql/value/value_text.h"
#include "support/without.h"

namespace vorlane {
namespace {

class ConnectionSession : public ScriptSession {
 public:
  explicit ConnectionSession(std::shared_ptr<DatabaseCore> database) : connection_(std::move(database)) {}

  // What succeeds in a transaction of its own is to give the same in one that was begun for it. The other way
  // round it need not be so: a foreign key may be checked at the end.
  ScriptResult run(std::string_view sql) override {
    const bool alone = !connection_.in_transaction() && !is_control(sql);
    const std::optional<ScriptResult> rehearsed = alone ? rehearse(sql) : std::nullopt;
    ScriptResult result = run_once(sql);
    if (rehearsed) {
      EXPECT_EQ(rehearsed->values, result.values) << sql;
    }
    return result;
  }

 private:
  static bool is_control(std::string_view sql) {
    try {
      return is_session_control(parse_sql(sql, TextOrigin::User));
    } catch (const SqlError&) {
      return false;
    }
  }

  // Leaves no trace. Nothing when somebody else is writing.
  std::optional<ScriptResult> rehearse(std::string_view sql) {
    try {
      connection_.execute("BEGIN");
    } catch (const SqlError&) {
      return std::nullopt;
    }
    ScriptResult result;
    try {
      result = run_once(sql);
    } catch (const SqlError& error) {
      result.values = {error.what()};
    }
    connection_.execute("ROLLBACK");
    return result;
  }

  ScriptResult run_once(std::string_view sql) {
    const QueryResult result = connection_.query(sql);
    ScriptResult shown{.columns = result.columns.size()};
    for (const Row& row : result.rows.to_rows())
      for (const Value& value : row)
        shown.values.push_back(value.is_null() ? std::nullopt : std::optional(value_to_display(value)));
    return shown;
  }

  Connection connection_;
};

class Scripts : public testing::TestWithParam<std::filesystem::path> {
 protected:
  static void expect_to_pass() {
    std::ostringstream script;
    script << std::ifstream(GetParam()).rdbuf();
    const auto database =
        DatabaseBuilder{.passphrase = to_secret("pass"), .argon2_profile = Argon2Profile::Iot}
            .create_in_memory();
    const ScriptReport report =
        run_script(script.str(), [&] { return std::make_unique<ConnectionSession>(database); });
    for (const std::string& failure : report.failures) ADD_FAILURE() << GetParam().native() << " " << failure;
    EXPECT_GT(report.passed, 0);
  }
};

TEST_P(Scripts, Pass) { expect_to_pass(); }

TEST_P(Scripts, PassRowByRowOnOneThread) {
  const Without loops(Shortcuts::column_loops), threads(Shortcuts::threads);
  expect_to_pass();
}

TEST_P(Scripts, PassOverAllRows) {
  const Without first_rows(Shortcuts::first_rows);
  expect_to_pass();
}

std::filesystem::path scripts_folder() {
  const char* const elsewhere = std::getenv("SQL_SCRIPTS");
  return elsewhere != nullptr ? elsewhere : "tests/sql/scripts";
}

std::vector<std::filesystem::path> find_scripts() {
  std::vector<std::filesystem::path> scripts;
  for (const auto& entry : std::filesystem::recursive_directory_iterator(scripts_folder()))
    if (entry.path().extension() == ".test") scripts.push_back(entry.path());
  std::ranges::sort(scripts);
  return scripts;
}

INSTANTIATE_TEST_SUITE_P(Sql, Scripts, testing::ValuesIn(find_scripts()), [](const auto& script) {
  std::string name = script.param.lexically_relative(scripts_folder()).replace_extension();
  std::ranges::replace_if(name, [](unsigned char c) { return std::isalnum(c) == 0; }, '_');
  return name;
});

}  // namespace
}  // namespace vorlane
