#pragma once

#include <span>

#include "sql/schema/system_tables.h"

namespace vorlane {

// The tables that list the time zones and their abbreviations, with what holds at the moment of the read.
std::span<const SystemTable> zone_tables() noexcept;

}  // namespace vorlane
