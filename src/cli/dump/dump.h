#pragma once

#include <optional>
#include <span>
#include <string>
#include <string_view>

namespace vorlane {

class Connection;
class Output;

// Writes SQL that makes these tables anew, in one transaction, and holds none of them in memory. Only indexes
// that may fail where it runs come after the COMMIT. A comment before a table says what it is without. False
// when a table is missing or cannot be read to its end: a comment says so, and the others follow. A failed
// write and Ctrl-C throw, and leave the dump without its COMMIT.
bool write_dump(Connection& connection, std::span<const std::string> table_names, Output& output);

// The comment that ends a dump: which triggers of the table it lacks, or which views and triggers of all.
// Nothing when there are none.
void name_left_out(const Connection& connection, std::optional<std::string_view> table_name, Output& output);

}  // namespace vorlane
