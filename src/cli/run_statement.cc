#include "cli/run_statement.h"

#include <chrono>

#include "cli/editor/paint.h"
#include "cli/failure_text.h"
#include "cli/interrupt.h"
#include "cli/layout/format.h"
#include "cli/shell.h"

namespace vorlane {
namespace {

using Clock = std::chrono::steady_clock;

// Only the texts of the rows are kept, and nothing is written before the last has come.
void execute_and_print(Shell& shell, std::string_view sql, Output& results) {
  ResultLayout layout(shell.settings, results);
  CancelTicker ticker(interrupt_flag());
  const ExecutionResult result = shell.connection->for_each_row(sql, {}, [&](const Row& row) {
    ticker.tick();
    layout.add(row);
  });
  if (const auto* query = std::get_if<QueryResult>(&result)) layout.write(query->columns);
  if (const auto* changed = std::get_if<RowsAffected>(&result); changed != nullptr && shell.settings.changes)
    results.print("{} row(s) affected\n", changed->count);
}

void write_run_time(Clock::time_point start, const InputSource& source, Output& results) {
  if (source.run_time_label.empty()) return;
  const std::chrono::duration<double> elapsed = Clock::now() - start;
  results.print("{}{:.3f}s\n", source.run_time_label, elapsed.count());
  results.flush();
}

}  // namespace

bool run_statement(Shell& shell, std::string_view sql, const InputSource& source) {
  constexpr std::string_view kLabel = "Error:";
  const Streams streams = shell.statement_streams(source);
  try {
    const Clock::time_point start = Clock::now();
    execute_and_print(shell, sql, streams.results);
    streams.results.flush();
    if (shell.settings.timer) write_run_time(start, source, streams.results);
    return true;
  } catch (const OutputError& error) {
    shell.errors_of_writing(streams).say("Error writing output: {}\n", error.what());
  } catch (const std::exception& error) {
    const bool painted = source.paints_errors && shell.settings.color;
    streams.errors.append_as_is(painted ? kErrorPaint.apply(kLabel) : std::string(kLabel));
    streams.errors.say(" {}\n", failure_text(error));
  }
  return false;
}

}  // namespace vorlane
