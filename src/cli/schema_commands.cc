#include "cli/schema_commands.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include "cli/dump/definitions.h"
#include "cli/dump/dump.h"
#include "sql/schema/table_schema.h"
#include "sql/schema/tree_names.h"

namespace vorlane {
namespace {

std::vector<std::string> chosen_names(Shell& shell, CommandWords words) {
  shell.connection->refresh_catalog();  // a peer may have defined tables before its session broke off
  return words.empty() ? sorted_table_names(*shell.connection) : std::vector{std::string(words[0])};
}

// Prints what `describe` makes of each table.
DotOutcome describe_tables(Shell& shell, CommandWords words,
                           std::string describe(const TableSchema& table, std::string_view name)) {
  DotOutcome outcome = DotOutcome::Done;
  for (const std::string& name : chosen_names(shell, words)) {
    if (const TablePtr table = shell.connection->table_schema(name))
      shell.messages->append(describe(*table, name));
    else
      outcome = fail(shell, "Error: table '{}' not found\n", name);
  }
  return outcome;
}

std::string list_indexes(const TableSchema& table, std::string_view name) {
  std::string lines;
  for (const IndexDef& index : table.indexes) {
    std::vector<std::string_view> columns;
    for (const IndexKey& key : index.keys)
      if (const auto* column = std::get_if<KeyColumn>(&key))
        columns.push_back(table.columns[column->position].name);
    lines += fmt::format("{}{} ON {} ({})\n", index.name, index.unique ? " UNIQUE" : "", name,
                         fmt::join(columns, ", "));
  }
  return lines;
}

}  // namespace

std::vector<std::string> sorted_table_names(const Connection& connection) {
  std::vector<std::string> names = connection.tables();
  std::erase_if(names, is_temp_table);
  std::ranges::sort(names);
  return names;
}

DotOutcome show_tables(Shell& shell, CommandWords) {
  for (const std::string& name : chosen_names(shell, {})) shell.messages->print("{}\n", name);
  return DotOutcome::Done;
}

DotOutcome show_schema(Shell& shell, CommandWords words) {
  return describe_tables(shell, words, create_table_sql);
}

DotOutcome show_indexes(Shell& shell, CommandWords words) {
  return describe_tables(shell, words, list_indexes);
}

DotOutcome dump_tables(Shell& shell, CommandWords words) {
  const Streams streams = shell.command_streams();
  try {
    const bool whole = write_dump(*shell.connection, chosen_names(shell, words), streams.results);
    name_left_out(*shell.connection, words.empty() ? std::nullopt : std::optional(words[0]), streams.results);
    return whole ? DotOutcome::Done : DotOutcome::Failed;
  } catch (const OutputError& error) {
    shell.errors_of_writing(streams).say("Error writing dump: {}\n", error.what());
    return DotOutcome::Failed;
  }
}

}  // namespace vorlane
