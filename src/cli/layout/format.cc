#include "cli/layout/format.h"

#include <unistd.h>

#include <algorithm>

#include "base/utf8.h"
#include "cli/editor/terminal.h"
#include "cli/interrupt.h"
#include "cli/layout/display_width.h"
#include "cli/layout/shown_value.h"
#include "cli/layout/text_table.h"
#include "cli/output.h"
#include "json/write.h"
#include "sql/parser/quote_sql.h"

namespace vorlane {
namespace {

// Of a value for which the result has no column.
constexpr std::string_view kNoName = "?";

std::string_view column_name(const QueryResult& result, size_t column) {
  return column < result.columns.size() ? result.columns[column] : kNoName;
}

// --- Drawn tables.

TextTable fill_table(const QueryResult& result, const ShellState& settings, const Output& output) {
  size_t columns = settings.headers ? result.columns.size() : 0;
  for (const Row& row : result.rows) columns = std::max(columns, row.size());

  TextTable table(columns);
  const auto add = [&](std::string_view text) {
    output.is_terminal() ? table.add_cell(to_printable(text)) : table.add_cell(text);
  };
  if (settings.headers && !result.columns.empty()) {
    for (size_t i = 0; i < columns; ++i) add(i < result.columns.size() ? result.columns[i] : "");
    table.end_header();
  }
  CancelTicker ticker(interrupt_flag());
  for (const Row& row : result.rows) {
    ticker.tick();
    for (size_t i = 0; i < columns; ++i)
      add(i < row.size() ? value_to_display_text(row[i], settings.null_value) : "");
  }
  return table;
}

void write_table(const QueryResult& result, const ShellState& settings, Output& output) {
  TextTable table = fill_table(result, settings, output);
  const std::optional<WindowSize> window = find_window_size(STDOUT_FILENO);
  table.arrange(settings.widths, window ? std::optional(window->columns) : std::nullopt);
  table.draw(settings.mode == OutputMode::Box ? kBoxBorders : kAsciiBorders, output);
  output.print("({} row{})\n", result.rows.size(), result.rows.size() == 1 ? "" : "s");
}

// --- CSV.

void write_csv_field(std::string_view field, size_t column, Output& output) {
  if (column > 0) output.push_back(',');
  const auto is_special = [](char c) { return c == ',' || c == '"' || c == '\n' || c == '\r'; };
  std::ranges::any_of(field, is_special) ? output.append(quote_sql(field, '"')) : output.append(field);
}

void write_csv(const QueryResult& result, const ShellState& settings, Output& output) {
  if (settings.headers && !result.columns.empty()) {
    for (size_t i = 0; i < result.columns.size(); ++i) write_csv_field(result.columns[i], i, output);
    output.push_back('\n');
  }
  for (const Row& row : result.rows) {
    for (size_t i = 0; i < row.size(); ++i)
      write_csv_field(value_to_display_text(row[i], settings.null_value), i, output);
    output.push_back('\n');
    output.flush_if_full();
  }
}

// --- JSON.

// Moves what a JsonWriter writes one level in, so that the array of all rows need not be built.
struct IndentedSink {
  void append(std::string_view text) { output.append(text); }
  void push_back(char c) {
    output.push_back(c);
    if (c == '\n') output.append_spaces(2);
  }

  Output& output;
};

void write_json(const QueryResult& result, Output& output) {
  if (result.rows.empty()) return output.append("[]\n");
  IndentedSink sink{output};
  JsonValue object = JsonObject();  // keeps its keys from row to row
  size_t columns = 0;
  for (const Row& row : result.rows) {
    if (std::exchange(columns, row.size()) > row.size()) object = JsonObject();
    for (size_t i = 0; i < row.size(); ++i)
      object.object().set(column_name(result, i), sql_value_to_json(row[i]));
    sink.push_back(&row == &result.rows.front() ? '[' : ',');
    sink.push_back('\n');
    JsonWriter(sink, JsonLayout::Pretty).write(object);
    output.flush_if_full();
  }
  output.append("\n]\n");
}

// --- A line for each value.

void write_lines(const QueryResult& result, const ShellState& settings, Output& output) {
  size_t name_width = 0;
  for (const std::string& name : result.columns) name_width = std::max(name_width, name.size());
  for (const Row& row : result.rows) {
    if (&row != &result.rows.front()) output.push_back('\n');
    for (size_t i = 0; i < row.size(); ++i) {
      const std::string_view name = column_name(result, i);
      output.append_spaces(name_width - std::min(count_scalars(name), name_width));
      output.append(name);
      output.append(" = ");
      output.append(value_to_display_text(row[i], settings.null_value));
      output.push_back('\n');
    }
    output.flush_if_full();
  }
}

}  // namespace

void format_rows(const ExecutionResult& result, const ShellState& settings, Output& output) {
  if (const auto* changed = std::get_if<RowsAffected>(&result); changed != nullptr && settings.changes)
    output.print("{} row(s) affected\n", changed->count);
  const auto* rows = std::get_if<QueryResult>(&result);
  if (rows == nullptr || (rows->columns.empty() && rows->rows.empty())) return;
  switch (settings.mode) {
    case OutputMode::Box:
    case OutputMode::Table:
      return write_table(*rows, settings, output);
    case OutputMode::Csv:
      return write_csv(*rows, settings, output);
    case OutputMode::Json:
      return write_json(*rows, output);
    case OutputMode::Line:
      return write_lines(*rows, settings, output);
  }
}

}  // namespace vorlane
