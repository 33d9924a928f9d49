#include "cli/layout/format.h"

#include <unistd.h>

#include <algorithm>
#include <map>

#include "base/utf8.h"
#include "cli/editor/terminal.h"
#include "cli/layout/display_width.h"
#include "cli/layout/shown_value.h"
#include "cli/layout/text_table.h"
#include "cli/output.h"
#include "json/write.h"
#include "sql/parser/quote_sql.h"

namespace vorlane {
namespace {

using Columns = std::span<const std::string>;
using Cells = TextRows::Cells;

// Of a value for which the result has no column.
constexpr std::string_view kNoName = "?";

std::string_view column_name(Columns columns, size_t column) {
  return column < columns.size() ? columns[column] : kNoName;
}

// --- Drawn tables.

bool is_drawn(OutputMode mode) { return mode == OutputMode::Box || mode == OutputMode::Table; }

void write_table(Columns columns, const TextRows& rows, const ShellState& settings, Output& output) {
  std::vector<std::string> header;
  if (settings.headers)
    for (const std::string& name : columns)
      header.push_back(output.is_terminal() ? to_printable(name) : name);
  TextTable table(header, rows);
  const std::optional<WindowSize> window = find_window_size(STDOUT_FILENO);
  table.arrange(settings.widths, window ? std::optional(window->columns) : std::nullopt);
  table.draw(settings.mode == OutputMode::Box ? kBoxBorders : kAsciiBorders, output);
  output.print("({} row{})\n", rows.size(), rows.size() == 1 ? "" : "s");
}

// --- CSV.

void write_csv_line(Cells fields, Output& output) {
  const auto is_special = [](char c) { return c == ',' || c == '"' || c == '\n' || c == '\r'; };
  for (const std::string_view& field : fields) {
    if (&field != &fields.front()) output.push_back(',');
    std::ranges::any_of(field, is_special) ? output.append(quote_sql(field, '"')) : output.append(field);
  }
  output.push_back('\n');
  output.flush_if_full();
}

void write_csv(Columns columns, const TextRows& rows, const ShellState& settings, Output& output) {
  if (settings.headers && !columns.empty())
    write_csv_line(std::vector<std::string_view>(columns.begin(), columns.end()), output);
  rows.for_each([&](Cells cells) { write_csv_line(cells, output); });
}

// --- JSON.

constexpr std::string_view kMemberLine = "\n    ";

// Moves what a JsonWriter writes as far in as the members of a row stand.
struct MemberSink {
  void append(std::string_view piece) { text += piece; }
  void push_back(char c) { c == '\n' ? append(kMemberLine) : text.push_back(c); }

  std::string& text;
};

struct RowMember {
  std::string before_value;
  size_t column;
};

// In the order of their keys. Of columns with one name, the last is shown.
std::vector<RowMember> row_members(Columns columns, size_t cells) {
  std::map<std::string_view, size_t> by_key;
  for (size_t i = 0; i < cells; ++i) by_key[column_name(columns, i)] = i;
  std::vector<RowMember> members;
  for (const auto& [key, column] : by_key)
    members.push_back(
        {fmt::format("{}{}{}: ", members.empty() ? "" : ",", kMemberLine, render_json_text(key)), column});
  return members;
}

void write_json(Columns columns, const TextRows& rows, Output& output) {
  if (rows.size() == 0) return output.append("[]\n");
  std::vector<RowMember> members;
  size_t cells_before = 0;
  std::string_view before_row = "[\n  {";
  rows.for_each([&](Cells cells) {
    if (std::exchange(cells_before, cells.size()) != cells.size())
      members = row_members(columns, cells.size());
    output.append_as_is(std::exchange(before_row, ",\n  {"));
    for (const auto& [before_value, column] : members) {
      output.append(before_value);
      output.append(cells[column]);
    }
    output.append_as_is(members.empty() ? "}" : "\n  }");
    output.flush_if_full();
  });
  output.append("\n]\n");
}

// --- A line for each value.

void write_lines(Columns columns, const TextRows& rows, Output& output) {
  size_t name_width = 0;
  for (const std::string& name : columns) name_width = std::max(name_width, name.size());
  std::string_view before_row;
  rows.for_each([&](Cells cells) {
    output.append(std::exchange(before_row, "\n"));
    for (size_t i = 0; i < cells.size(); ++i) {
      const std::string_view name = column_name(columns, i);
      output.append_spaces(name_width - std::min(count_scalars(name), name_width));
      output.append(name);
      output.append(" = ");
      output.append(cells[i]);
      output.push_back('\n');
    }
    output.flush_if_full();
  });
}

}  // namespace

void ResultLayout::add(const Row& row) {
  rows_.begin_row(row.size());
  for (const Value& value : row) {
    if (settings_.mode == OutputMode::Json)
      add_json(value);
    else if (value.tag() == ValueTag::Text)  // without a copy
      add_display_text(value.as_text());
    else
      add_display_text(value_to_display_text(value, settings_.null_value));
  }
}

void ResultLayout::add_json(const Value& value) {
  json_.clear();
  MemberSink sink{json_};
  JsonWriter writer(sink, JsonLayout::Pretty);
  value.tag() == ValueTag::Text ? writer.write_string(value.as_text())
                                : writer.write(sql_value_to_json(value));
  rows_.add_cell(json_);
}

// A table must know how wide the escapes are that a terminal will get.
void ResultLayout::add_display_text(std::string_view text) {
  output_.is_terminal() && is_drawn(settings_.mode) ? rows_.add_cell(to_printable(text))
                                                    : rows_.add_cell(text);
}

void ResultLayout::write(Columns columns) const {
  if (columns.empty() && rows_.size() == 0) return;
  switch (settings_.mode) {
    case OutputMode::Box:
    case OutputMode::Table:
      return write_table(columns, rows_, settings_, output_);
    case OutputMode::Csv:
      return write_csv(columns, rows_, settings_, output_);
    case OutputMode::Json:
      return write_json(columns, rows_, output_);
    case OutputMode::Line:
      return write_lines(columns, rows_, output_);
  }
}

}  // namespace vorlane
