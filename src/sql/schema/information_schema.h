#pragma once

#include <span>

#include "sql/schema/system_tables.h"

namespace vorlane {

// The tables that describe tables, views, columns and constraints in the way of the SQL standard.
std::span<const SystemTable> information_schema_tables() noexcept;

}  // namespace vorlane
