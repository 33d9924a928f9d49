#include "cli/failure_text.h"

#include <filesystem>

#include "sql/value/sql_error.h"

namespace vorlane {

std::string failure_text(const std::exception& error) {
  if (const auto* storage = dynamic_cast<const StorageError*>(&error)) return storage->full_text();
  const auto* sql = dynamic_cast<const SqlError*>(&error);
  if (sql == nullptr || sql->storage() == nullptr || sql->storage()->remedy().empty()) return error.what();
  return std::string(error.what()) + '\n' + sql->storage()->remedy();
}

std::string opening_failure_text(const std::string& path, const StorageError& error) {
  std::error_code ignored;
  const bool is_missing =
      std::filesystem::status(path, ignored).type() == std::filesystem::file_type::not_found;
  return error.full_text() + (is_missing ? "\na new database is made with --create" : "");
}

}  // namespace vorlane
