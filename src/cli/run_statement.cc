#include "cli/run_statement.h"

#include <chrono>

#include "base/ascii.h"
#include "cli/editor/paint.h"
#include "cli/layout/format.h"
#include "cli/shell.h"
#include "sql/executor/subquery/prepared_select.h"
#include "sql/parser/parse.h"
#include "sql/planner/output_columns.h"
#include "sql/planner/table_columns.h"
#include "sql/planner/table_select.h"
#include "sql/schema/table_scope.h"

namespace vorlane {
namespace {

using Clock = std::chrono::steady_clock;

// The block of a query that makes its rows one by one of those of a single source with a name.
const SelectStmt* find_row_by_row_block(const Statement& statement) {
  const auto* query = statement.as<SelectQuery>();
  const auto* block = query != nullptr && query->ctes.empty() ? query->body.as<SelectStmt>() : nullptr;
  if (block == nullptr || !block->from.is_named() || !block->joins.empty()) return nullptr;
  return keeps_rows_apart(*block) && !contains_subquery(*block) ? block : nullptr;
}

// The names of the columns of such a query over a table. Nothing for any other text, right or wrong.
std::optional<std::vector<std::string>> foresee_columns(Connection& connection, std::string_view sql) try {
  if (!starts_with_ignore_case(sql, "select")) return std::nullopt;  // no INSERT of a dump is parsed twice
  const Statement statement = parse_sql(sql, TextOrigin::User);
  const SelectStmt* const block = find_row_by_row_block(statement);
  if (block == nullptr) return std::nullopt;
  connection.refresh_catalog();
  const TablePtr table = connection.table_schema(block->from.name);
  if (table == nullptr) return std::nullopt;
  std::vector<std::string> names;
  for (SourceColumn& column : output_columns(block->columns, source_columns(*table), table_scope(*table)))
    names.push_back(std::move(column.name));
  return names;
} catch (const SqlError&) {
  return std::nullopt;
}

// Rows that are taken as they come need not all be held as values, but they come without names.
void execute_and_print(Shell& shell, std::string_view sql, Output& results) {
  Connection& connection = *shell.connection;
  const auto columns = foresee_columns(connection, sql);
  if (!columns) return format_rows(connection.execute(sql), shell.settings, results);
  ResultLayout layout(shell.settings, results);
  connection.for_each_row(sql, {}, [&](const Row& row) { layout.add(row); });
  layout.write(*columns);
}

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
    execute_and_print(shell, sql, results);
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
