#pragma once

#include "cli/shell.h"

namespace vorlane {

// In byte order, without TEMP tables.
std::vector<std::string> sorted_table_names(const Connection& connection);

// The commands that tell of tables: of the one that the first word names, or of all.
DotOutcome show_tables(Shell& shell, CommandWords words);
DotOutcome show_schema(Shell& shell, CommandWords words);
DotOutcome show_indexes(Shell& shell, CommandWords words);
DotOutcome dump_tables(Shell& shell, CommandWords words);

}  // namespace vorlane
