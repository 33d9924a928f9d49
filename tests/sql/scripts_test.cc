#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <sstream>

#include "core/builder.h"
#include "sql/connection/connection.h"
#include "sql/script_runner.h"
#include "sql/value/value_text.h"

namespace vorlane {
namespace {

class ConnectionSession : public ScriptSession {
 public:
  explicit ConnectionSession(std::shared_ptr<DatabaseCore> database) : connection_(std::move(database)) {}

  ScriptResult run(std::string_view sql) override {
    const QueryResult result = connection_.query(sql);
    ScriptResult shown{.columns = result.columns.size()};
    for (const Row& row : result.rows)
      for (const Value& value : row)
        shown.values.push_back(value.is_null() ? std::nullopt : std::optional(value_to_display(value)));
    return shown;
  }

 private:
  Connection connection_;
};

class Scripts : public testing::TestWithParam<std::filesystem::path> {};

TEST_P(Scripts, Pass) {
  std::ostringstream script;
  script << std::ifstream(GetParam()).rdbuf();
  const auto database = DatabaseBuilder{.passphrase = to_secret("pass"), .argon2_profile = Argon2Profile::Iot}
                            .create_in_memory();
  const ScriptReport report =
      run_script(script.str(), [&] { return std::make_unique<ConnectionSession>(database); });
  for (const std::string& failure : report.failures) ADD_FAILURE() << GetParam().native() << " " << failure;
  EXPECT_GT(report.passed, 0);
}

std::filesystem::path scripts_folder() {
  const char* const elsewhere = std::getenv("SQL_SCRIPTS");
  return elsewhere != nullptr ? elsewhere : "tests/sql";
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
  std::ranges::replace_if(
      name, [](unsigned char c) { return std::isalnum(c) == 0; }, '_');
  return name;
});

}  // namespace
}  // namespace vorlane
