#pragma once

#include <functional>

#include "sql/tree/expr.h"

namespace vorlane {

// Whether a condition that never fails is never true where these columns are all NULL, as an outer join
// leaves them for a row without a partner. The names are positions.
//
//   rejects_nulls(c.name LIKE 'N7%' OR c.id IN (1, o.id), is_of_c)   yes
//   rejects_nulls(c.name IS NULL OR o.id = 5, is_of_c)               no
bool rejects_nulls(const Expr& condition, const std::function<bool(uint32_t column)>& is_null);

}  // namespace vorlane
