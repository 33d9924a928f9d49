#pragma once

#include <string_view>
#include <vector>

#include "sql/tree/statement.h"

namespace vorlane {

// The targets of INSERT, UPDATE and DELETE in a statement, at any depth and as they are written.
std::vector<std::string_view> find_changed_names(const Statement& statement);

}  // namespace vorlane
