#pragma once

#include <cstdint>
#include <span>

#include "sql/value/column_rows.h"

namespace vorlane {

// About how many rows have the same values in these columns, by a sample: of orders perhaps ten for each
// client, and a million for each currency. A client who has a third of all orders counts as one of many.
// NULLs do not count.
uint64_t count_rows_per_value(const ColumnRows& rows, std::span<const uint32_t> columns);

}  // namespace vorlane
