#include "ai/tools/command.h"

#include <unistd.h>

#include <algorithm>

#include "ai/tools/arguments.h"
#include "ai/tools/program.h"
#include "ai/tools/roots.h"
#include "base/ascii.h"
#include "base/quote.h"
#include "base/storage_error.h"
#include "base/utf8.h"
#include "json/members.h"
#include "json/read.h"
#include "json/schema.h"
#include "json/write.h"

namespace vorlane {
namespace {

constexpr std::string_view kName = "run_command";
constexpr size_t kMaxOutputBytes = 1 << 20;

bool contains(std::string_view text, std::string_view part) {
  return text.find(part) != std::string_view::npos;
}

bool has_space_or_control(std::string_view text) {
  while (!text.empty()) {
    const auto [scalar, length] = decode_scalar(text);
    if (is_white_space(scalar) || scalar < 0x20 || (scalar >= 0x7F && scalar <= 0x9F)) return true;
    text.remove_prefix(length);
  }
  return false;
}

bool is_disallowed_program_name(std::string_view name) {
  constexpr std::string_view kScripts[] = {".bat", ".cmd", ".com", ".vbs", ".vbe",
                                           ".js",  ".jse", ".wsf", ".wsh"};
  if (contains(name, "/") || contains(name, "\\") || contains(name, "..") || has_space_or_control(name))
    return true;
  if (name.ends_with('.')) name.remove_suffix(1);
  const std::string lower = ascii_lower(name);
  return lower.empty() || std::ranges::any_of(kScripts, [&](auto ending) { return lower.ends_with(ending); });
}

// What a program prints goes to the model's provider.
bool is_sensitive_env_name(std::string_view name) {
  constexpr std::string_view kMarks[] = {"API_KEY",  "APIKEY", "_TOKEN",     "SECRET",
                                         "PASSWORD", "PASSWD", "CREDENTIAL", "PRIVATE_KEY"};
  const std::string upper = ascii_upper(name);
  return upper == "VORLANE_KEY" ||
         std::ranges::any_of(kMarks, [&](auto mark) { return contains(upper, mark); });
}

std::vector<std::string> harmless_environment() {
  std::vector<std::string> kept;
  for (char** entry = environ; entry != nullptr && *entry != nullptr; ++entry) {
    const std::string_view variable = *entry;
    const std::string_view name = variable.substr(0, variable.find('='));
    if (name != "CARGO_TARGET_DIR" && !is_sensitive_env_name(name)) kept.emplace_back(variable);
  }
  return kept;
}

std::vector<Text> split_args_on_whitespace(std::string_view text) {
  std::vector<Text> words;
  while (!(text = trim_white_space(text)).empty()) {
    size_t end = 0;
    for (Scalar next; end < text.size() && !is_white_space((next = decode_scalar(text.substr(end))).value);)
      end += next.length;
    words.push_back(text.substr(0, end));
    text.remove_prefix(end);
  }
  return words;
}

// Models send a line of words as well, and an array written into a string.
std::vector<Text> read_args_text(std::string_view text) {
  text = trim_white_space(text);
  if (!text.starts_with('[')) return split_args_on_whitespace(text);
  if (const auto array = read_json(text))
    if (auto strings = as_strings(*array)) return *std::move(strings);
  throw ToolError::bad_arguments(
      kName,
      R"('args' looks like a malformed JSON array; send a real array of strings, e.g. ["test", "--release"])");
}

std::vector<Text> read_args(const JsonValue& args) {
  if (args.is_null()) return {};
  if (args.kind() == JsonValue::String) return read_args_text(args.string());
  if (auto strings = as_strings(args)) return *std::move(strings);
  if (args.kind() == JsonValue::Array)
    throw ToolError::bad_arguments(
        kName, R"(every element of the 'args' array must be a string, e.g. ["test", "--release"])");
  throw ToolError::bad_arguments(
      kName, R"('args' must be an array of strings (e.g. ["test", "--release"]) or a single string split on )"
             R"(whitespace into literal tokens (e.g. "test --release"))");
}

JsonValue args_schema() {
  return JsonObject{
      {"type", JsonArray{"array", "string"}},
      {"items", type_schema("string")},
      {"description",
       R"(Argument vector, passed verbatim (no shell, no metacharacter or quote interpretation). Prefer an )"
       R"(array, e.g. ["test", "--release"]. A plain string is also accepted and is split on whitespace into )"
       R"(literal tokens, so "test --release" becomes ["test", "--release"] (NOT a shell line: "; rm -rf /" )"
       R"(would just pass the literal tokens ";" "rm" "-rf" "/" to the program). Use the array form when an )"
       R"(argument legitimately contains spaces.)"}};
}

std::string result_text(const ProgramResult& result) {
  if (result.ending == ProgramResult::Lost)
    throw ToolError::failed(kName, "waiting on the child process failed");
  return render_json_text(JsonObject{{"exit_code", json_or_null(result.exit_code)},
                                     {"stderr", to_utf8_lossy(result.errors.bytes)},
                                     {"stdout", to_utf8_lossy(result.output.bytes)},
                                     {"timed_out", result.ending == ProgramResult::TimedOut},
                                     {"truncated", result.output.truncated || result.errors.truncated}});
}

class RunCommandTool : public Tool {
 public:
  explicit RunCommandTool(ExecPermission allowed) : allowed_(std::move(allowed)) {}

  ToolSpec spec() const override {
    const JsonValue program = property_schema("string", "executable basename; must be in the allowlist");
    return {kName,
            "Run an allowlisted program (argument vector, no shell) in the working directory " +
                to_utf8_lossy(allowed_.working_dir) +
                " and capture its output. The program already starts in that directory. Not an OS sandbox: "
                "that path is only the starting directory (the program may cd elsewhere, open absolute "
                "paths, or fork).",
            open_object_schema({{"program", program}, {"args", args_schema()}}, {"program"})};
  }

  ToolPermissions permissions() const override { return {.exec = allowed_}; }

  std::string call(const JsonValue& arguments, const StopCheck& check) override {
    const std::string name = ToolArguments(kName, arguments).required_string("program").str();
    check_allowed(name);
    ProgramCall program{.arguments = {name},
                        .environment = harmless_environment(),
                        .workdir = allowed_.working_dir,
                        .timeout = std::chrono::duration<double, std::milli>(allowed_.timeout_ms),
                        .max_output_bytes = kMaxOutputBytes};
    for (const Text& argument : read_args(member_or_null(arguments, "args")))
      program.arguments.push_back(argument.str());
    try {
      return result_text(run_program(program, check));
    } catch (const StorageError& error) {
      if (error.kind() != StorageError::Io) throw;  // a cancellation, from `check`
      throw ToolError::failed(kName, "spawn " + name + ": " + error.io_error().message());
    }
  }

 private:
  void check_allowed(const std::string& name) const {
    if (is_disallowed_program_name(name))
      throw ToolError::failed(kName,
                              "program must be a bare basename (no path separator, no '..', no whitespace, "
                              "and not a .bat/.cmd/.com/script wrapper)");
    if (std::ranges::count(allowed_.programs, name) == 0)
      throw ToolError::failed(
          kName, "program " + debug_quote(name) +
                     " not in allowlist; allowed programs: " + debug_quote_list(allowed_.programs));
  }

  const ExecPermission allowed_;
};

}  // namespace

std::unique_ptr<Tool> make_run_command_tool(const std::vector<std::string>& allowed,
                                            const std::string& workdir, uint64_t timeout_ms) {
  ExecPermission permission{.working_dir = resolve_given_path(kName, "working dir", workdir),
                            .timeout_ms = timeout_ms};
  for (const std::string& name : allowed) {
    if (is_disallowed_program_name(name))
      throw ToolError::failed(kName, "allowed program " + debug_quote(name) + " must be a bare basename");
    if (std::ranges::count(permission.programs, name) == 0) permission.programs.push_back(name);
  }
  return std::make_unique<RunCommandTool>(std::move(permission));
}

}  // namespace vorlane
