#include "cli/run_statement.h"

#include <chrono>

#include "cli/editor/paint.h"
#include "cli/layout/format.h"
#include "cli/shell.h"

namespace vorlane {
namespace {

using Clock = std::chrono::steady_clock;

void write_run_time(Clock::time_point start, InputSource source, Output& results) {
  if (source == InputSource::Init) return;
  const std::chrono::duration<double> elapsed = Clock::now() - start;
  results.print("{}Run Time: {:.3f}s\n", source == InputSource::Read ? "\n" : "", elapsed.count());
  results.flush();
}

void report_error(Shell& shell, const std::exception& error, InputSource source) {
  constexpr std::string_view kLabel = "Error:";
  Output& errors = source == InputSource::Read ? *shell.messages : shell.error_output;
  const bool painted = source == InputSource::Terminal && shell.settings.color;
  errors.append_as_is(painted ? kErrorPaint.apply(kLabel) : std::string(kLabel));
  errors.say(" {}\n", error.what());
}

}  // namespace

bool run_statement(Shell& shell, std::string_view sql, InputSource source) {
  Output& results = source == InputSource::Read ? shell.command_results() : shell.results();
  try {
    const Clock::time_point start = Clock::now();
    format_rows(shell.connection->execute(sql), shell.settings, results);
    results.flush();
    if (shell.settings.timer) write_run_time(start, source, results);
    return true;
  } catch (const OutputError& error) {
    Output& errors = source == InputSource::Read ? shell.messages_about(results) : shell.error_output;
    errors.say("Error writing output: {}\n", error.what());
  } catch (const std::exception& error) {
    report_error(shell, error, source);
  }
  return false;
}

}  // namespace vorlane
