#pragma once

#include <string>
#include <string_view>

namespace vorlane {

class DatabaseCore;

// For whoever replaces what lies at a path. Throws when this database needs or will need the file, or when it
// belongs to another one.
void check_may_overwrite(const DatabaseCore& database, const std::string& path);

// Writes a new key file, under a new passphrase, for a database that lost its own or its passphrase. The
// backup is one that DatabaseCore::export_key_backup() wrote for it. Nobody may have the database open.
void restore_key_from_backup(const std::string& backup_path, std::string_view backup_passphrase,
                             std::string_view new_passphrase, const std::string& database_path);

}  // namespace vorlane
