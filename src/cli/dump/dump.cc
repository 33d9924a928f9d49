#include "cli/dump/dump.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <algorithm>
#include <optional>

#include "cli/dump/definitions.h"
#include "cli/dump/dump_literal.h"
#include "cli/interrupt.h"
#include "cli/output.h"
#include "sql/connection/connection.h"
#include "sql/parser/quote_sql.h"
#include "sql/schema/catalog.h"
#include "sql/schema/system_rules.h"
#include "sql/schema/table_schema.h"

namespace vorlane {
namespace {

// A line break would end the comment, and what follows it would run.
void write_comment(std::string text, Output& output) {
  std::ranges::replace_if(text, [](char c) { return c == '\n' || c == '\r'; }, ' ');
  output.print("-- {}\n", text);
}

void write_left_out(std::span<const std::string> what, Output& output) {
  if (!what.empty()) write_comment(fmt::format("Without: {}", fmt::join(what, ", ")), output);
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

// Why a dump of the table would not give it back.
std::optional<std::string> find_obstacle(const TableSchema& table, const Catalog& catalog) {
  if (catalog.find_view(table.name)) return "a view of the same name hides its rows";
  for (const TableColumn& column : table.columns)
    if (!can_be_declared(column))
      return fmt::format("no table can hold the values of column '{}'", column.name);
  return std::nullopt;
}

// Whether rows that the table has may collide in the index where the dump is restored, or its expressions
// fail for one.
bool may_fail(const TableSchema& table, const IndexDef& index) {
  return !index.is_current() || follows_system_rules(table, index);
}

bool write_table(Connection& connection, const std::string& name, Output& output, Output& after_commit) {
  const TablePtr table = connection.table_schema(name);
  if (table == nullptr) {
    write_comment(fmt::format("Error: table '{}' not found", name), output);
    return false;
  }
  std::optional<std::string> failure = find_obstacle(*table, connection.catalog());
  if (!failure) {
    write_left_out(find_left_out(*table, connection.catalog()), output);
    output.append(create_table_sql(*table, name));
    for (const IndexDef& index : table->indexes)
      (may_fail(*table, index) ? after_commit : output).append(create_index_sql(*table, name, index));
    try {
      write_rows(connection, *table, name, output);
    } catch (const SqlError& error) {
      failure = error.what();
    }
  }
  if (failure) write_comment(fmt::format("Error dumping {}: {}", name, *failure), output);
  return !failure;
}

}  // namespace

bool write_dump(Connection& connection, std::span<const std::string> table_names, Output& output) {
  bool whole = true;
  Output after_commit;  // what fails within the transaction would take all tables with it
  output.append("BEGIN TRANSACTION;\n");
  for (const std::string& name : table_names) {
    if (!write_table(connection, name, output, after_commit)) whole = false;
    output.flush();
    poll_interrupt();
  }
  output.append("COMMIT;\n");
  output.append(after_commit.text());
  output.flush();
  return whole;
}

void name_left_out(const Connection& connection, std::optional<std::string_view> table_name, Output& output) {
  const Catalog& catalog = connection.catalog();
  std::vector<std::string> names;
  const auto add_triggers = [&](std::string_view stored_name) {
    for (const TriggerPtr& trigger : catalog.get_triggers(stored_name))
      names.push_back("trigger " + quote_name(trigger->name));
  };
  if (table_name) {
    if (const TablePtr table = catalog.find_table(*table_name)) add_triggers(table->name);
  } else {
    for (const auto& [name, view] : catalog.objects().views) names.push_back("view " + quote_name(name));
    for (const auto& [name, triggers] : catalog.objects().triggers)
      if (!is_temp_table(name)) add_triggers(name);
  }
  std::ranges::sort(names);
  write_left_out(names, output);
  output.flush();
}

}  // namespace vorlane
