#pragma once

#include <cstdint>
#include <span>

#include "sql/value/column_rows.h"

namespace vorlane {

// About how many other rows have the same values in these columns as a row has. Of orders, some 10 may have
// the customer in common with one, and 10,000 the currency. A NULL is like nothing.
uint64_t count_alike(const ColumnRows& rows, std::span<const uint32_t> columns);

}  // namespace vorlane
