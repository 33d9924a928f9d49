#include "cli/arguments.h"

#include <CLI/CLI.hpp>
#include <algorithm>
#include <cstring>
#include <fstream>
#include <span>
#include <sstream>

namespace vorlane {
namespace {

constexpr std::string_view kPassphrase = "--passphrase";
constexpr std::string_view kCmd = "--cmd";
constexpr std::string_view kOptionsWithValue[] = {kPassphrase, kCmd,           "--mode",
                                                  "--header",  "--null-value", "--init"};

// The memory that `ps` shows: the arguments of the process, each ended by a NUL. Empty when it is not known.
std::span<char> find_process_arguments() {
  constexpr int kFirstAfterName = 3, kArgumentsBegin = 48;  // fields, as proc(5) counts them
  std::string status, skipped;
  std::getline(std::ifstream("/proc/self/stat"), status, '\0');
  std::istringstream fields(status.substr(status.rfind(')') + 1));
  fields.imbue(std::locale::classic());
  for (int field = kFirstAfterName; field < kArgumentsBegin; ++field) fields >> skipped;
  uintptr_t begin = 0, end = 0;
  if (!(fields >> begin >> end) || begin == 0 || end < begin) return {};
  return {reinterpret_cast<char*>(begin), end - begin};
}

// Wherever the process has this argument, overwrites its last `length` bytes.
void hide_from_process_list(std::string_view argument, size_t length) {
  for (std::span<char> rest = find_process_arguments(); !rest.empty();) {
    const size_t size = strnlen(rest.data(), rest.size());
    if (std::string_view(rest.data(), size) == argument) std::memset(rest.data() + size - length, 0, length);
    rest = rest.subspan(std::min(size + 1, rest.size()));
  }
}

EarlyExit refuse(std::string_view reason) {
  return {2, "error: " + std::string(reason) + "\nRun with --help for more information.\n"};
}

// Hides what is secret, and takes the passphrase out so that the parser makes no copies of it. Gives what is
// wrong with it, if anything.
std::optional<EarlyExit> take_secrets(std::vector<std::string>& arguments, Cli& cli) {
  std::optional<EarlyExit> refusal;
  std::vector<std::string> others;
  size_t at = 0;
  for (; at < arguments.size() && arguments[at] != "--"; ++at) {
    const size_t first = at, equals = arguments[at].find('=');
    const std::string option = arguments[at].substr(0, equals);
    const bool is_joined = equals != std::string::npos;
    const bool takes_value = std::ranges::count(kOptionsWithValue, option) > 0;
    if (takes_value && !is_joined && at + 1 < arguments.size()) ++at;
    std::string& holder = arguments[at];
    const std::string_view value = std::string_view(holder).substr(is_joined ? equals + 1 : 0);

    if (option == kPassphrase || option == kCmd) hide_from_process_list(holder, value.size());
    if (option != kPassphrase) {
      // The parser would take the next argument for the value.
      if (takes_value && is_joined && value.empty()) refusal = refuse(option + " needs a value");
      others.insert(others.end(), &arguments[first], &holder + 1);
      continue;
    }
    if (cli.passphrase) refusal = refuse("--passphrase is given more than once");
    if (!is_joined && value.starts_with("--")) refusal = refuse("--passphrase needs a value");
    cli.passphrase = to_secret(value);
    OPENSSL_cleanse(holder.data(), holder.size());
  }
  others.insert(others.end(), arguments.begin() + at, arguments.end());
  arguments = std::move(others);
  return refusal;
}

// A text that may be empty and still be there.
void add_optional(CLI::App& app, const char* name, std::optional<std::string>& value, const char* value_name,
                  const char* help) {
  app.add_option_function<std::string>(
         name, [&value](const std::string& text) { value = text; }, help)
      ->type_name(value_name);
}

void add_with_default(CLI::App& app, const char* name, std::string& value, const char* value_name,
                      const char* help) {
  app.add_option(name, value, help)->type_name(value_name)->capture_default_str();
}

void define_arguments(CLI::App& app, Cli& cli) {
  app.set_version_flag("-V,--version", "vorlane " VORLANE_VERSION);
  add_optional(app, "DATABASE", cli.database, "", "Path to database file");
  add_optional(app, "SQL", cli.sql, "", "SQL to execute (non-interactive mode)");
  app.add_flag("--create", cli.create, "Create a new database")->disable_flag_override();
  app.add_option("--passphrase", "Passphrase (prompted if omitted)")
      ->type_name("PASSPHRASE");  // for the help
  add_with_default(app, "--mode", cli.mode, "MODE", "Output mode: box, table, csv, json, line");
  add_with_default(app, "--header", cli.header, "HEADER", "Show column headers");
  add_with_default(app, "--null-value", cli.null_value, "NULL_VALUE", "NULL display string");
  app.add_flag("--no-color", cli.no_color, "Disable colors")->disable_flag_override();
  add_optional(app, "--init", cli.init, "INIT", "Read/execute commands from FILE on startup");
  add_optional(app, "--cmd", cli.cmd, "CMD", "Execute TEXT before interactive input");
}

// Only the name of an option is repeated: anything else may be a passphrase, or a part of one.
EarlyExit refuse_extra(std::string_view argument) {
  if (!argument.starts_with("--")) return refuse("unexpected argument");
  return refuse("unexpected argument " + std::string(argument.substr(0, argument.find('='))));
}

}  // namespace

Result<Cli, EarlyExit> parse_arguments(std::vector<std::string> arguments) {
  if (!arguments.empty()) arguments.erase(arguments.begin());
  Cli cli;
  if (std::optional<EarlyExit> refusal = take_secrets(arguments, cli)) return *std::move(refusal);

  CLI::App app("Interactive SQL shell for Vorlane encrypted database", "vorlanedb");
  define_arguments(app, cli);
  try {
    std::ranges::reverse(arguments);  // as the parser wants them
    app.parse(arguments);
  } catch (const CLI::CallForHelp&) {
    return EarlyExit{0, app.help()};
  } catch (const CLI::CallForVersion& version) {
    return EarlyExit{0, version.what() + std::string("\n")};
  } catch (const CLI::ExtrasError&) {
    return refuse_extra(app.remaining().front());
  } catch (const CLI::ParseError& error) {
    return refuse(error.what());
  }
  return cli;
}

}  // namespace vorlane
