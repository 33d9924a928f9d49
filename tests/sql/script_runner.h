#pragma once

#include <cstddef>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace vorlane {

// What a statement gave back, row after row; NULL is an absent text.
struct ScriptResult {
  size_t columns = 0;
  std::vector<std::optional<std::string>> values;
};

// One connection as scripts see it.
class ScriptSession {
 public:
  virtual ~ScriptSession() = default;
  // Throws what the statement failed with.
  virtual ScriptResult run(std::string_view sql) = 0;
};

struct ScriptReport {
  size_t passed = 0;
  std::vector<std::string> failures;  // "line 12: ..."
};

// Runs a script in the sqllogictest format, described in tests/sql/README.md. `connect` opens a new
// connection to the script's database whenever the script names one for the first time.
ScriptReport run_script(std::string_view script,
                        const std::function<std::unique_ptr<ScriptSession>()>& connect);

}  // namespace vorlane
