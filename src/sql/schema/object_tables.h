#pragma once

#include <span>

#include "sql/schema/system_tables.h"

namespace vorlane {

// The system tables that list triggers and materialised views.
std::span<const SystemTable> object_tables() noexcept;

}  // namespace vorlane
