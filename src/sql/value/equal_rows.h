#pragma once

#include <span>

#include "sql/value/column_rows.h"

namespace vorlane {

// About how many of the rows one of the others equals in these columns, by samples of both. Where a client has
// a third of all orders and of all payments, that is a ninth of the orders, however few the other clients have.
// The others may be the same rows. NULLs equal nothing.
double count_equal_rows(const ColumnRows& rows, std::span<const uint32_t> columns, const ColumnRows& others,
                        std::span<const uint32_t> columns_of_others);

}  // namespace vorlane
