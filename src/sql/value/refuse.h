#pragma once

#include <string_view>

#include "sql/value/sql_error.h"

namespace vorlane {

// Fails with `Unsupported`.
[[noreturn]] inline void refuse(std::string_view what) { throw SqlError(SqlError::Unsupported, what); }

}  // namespace vorlane
