#pragma once

#include <optional>
#include <string>

#include "core/database.h"
#include "txn/manager.h"

namespace vorlane {

// What whoever has opened a database must tell its user, when the opening had to do without the last commit.
inline std::optional<std::string> lost_commit_warning(const DatabaseCore& database) {
  if (!database.txn_manager().fell_back()) return std::nullopt;
  return "the record of the last commit in " + database.path() +
         " is damaged; the database was opened as the commit before left it";
}

}  // namespace vorlane
