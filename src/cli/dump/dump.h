#pragma once

#include <span>
#include <string>

namespace vorlane {

class Connection;
class Output;

// Writes SQL that makes these tables anew, in one transaction, and holds none of them in memory. Only indexes
// that may fail where it runs come after the COMMIT. False when a table is missing or cannot be read to its
// end: a comment says so, and the others follow. A failed write and Ctrl-C throw, and leave the dump without
// its COMMIT.
bool write_dump(Connection& connection, std::span<const std::string> table_names, Output& output);

}  // namespace vorlane
