#include "cli/dump/dump.h"

#include <fmt/format.h>

#include <algorithm>

#include "cli/dump/definitions.h"
#include "cli/dump/dump_literal.h"
#include "cli/interrupt.h"
#include "cli/output.h"
#include "sql/connection/connection.h"
#include "sql/parser/quote_sql.h"
#include "sql/schema/table_schema.h"

namespace vorlane {
namespace {

// A line break would end the comment, and what follows it would run.
void write_comment(std::string text, Output& output) {
  std::ranges::replace_if(
      text, [](char c) { return c == '\n' || c == '\r'; }, ' ');
  output.print("-- {}\n", text);
}

void write_rows(Connection& connection, const TableSchema& table, const std::string& name, Output& output) {
  std::vector<std::string> columns;
  for (const TableColumn& column : table.columns) columns.push_back(quote_name(column.name));
  const std::string insert =
      fmt::format("INSERT INTO {} ({}) VALUES (", quote_name(name), fmt::join(columns, ", "));
  connection.for_each_row(fmt::format("SELECT * FROM {};", quote_name(name)), {}, [&](Row& row) {
    output.append(insert);
    for (const Value& value : row) {
      if (&value != &row.front()) output.append(", ");
      output.append(dump_literal(value));
    }
    output.append(");\n");
    output.flush_if_full();
  });
}

// Only a materialised view can hold arrays, or values of several types in one column.
bool can_be_declared(const TableColumn& column) {
  return column.data_type.tag != ValueTag::Array && column.data_type.tag != ValueTag::Null;
}

bool write_table(Connection& connection, const std::string& name, Output& output) {
  const TablePtr table = connection.table_schema(name);
  if (table == nullptr) {
    write_comment(fmt::format("Error: table '{}' not found", name), output);
    return false;
  }
  if (const auto odd = std::ranges::find_if_not(table->columns, can_be_declared);
      odd != table->columns.end()) {
    write_comment(
        fmt::format("Error dumping {}: no table can hold the values of column '{}'", name, odd->name),
        output);
    return false;
  }
  output.append(create_table_sql(*table, name));
  output.append(create_indexes_sql(*table, name));
  try {
    write_rows(connection, *table, name, output);
    return true;
  } catch (const SqlError& error) {
    write_comment(fmt::format("Error dumping {}: {}", name, error.what()), output);
    return false;
  }
}

}  // namespace

bool write_dump(Connection& connection, std::span<const std::string> table_names, Output& output) {
  bool whole = true;
  output.append("BEGIN TRANSACTION;\n");
  for (const std::string& name : table_names) {
    if (!write_table(connection, name, output)) whole = false;
    output.flush();
    poll_interrupt();
  }
  output.append("COMMIT;\n");
  output.flush();
  return whole;
}

}  // namespace vorlane
