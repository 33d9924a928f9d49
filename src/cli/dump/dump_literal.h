#pragma once

#include <string>

#include "sql/value/value.h"

namespace vorlane {

// SQL that gives the very same value when it is stored in a column of the value's type.
std::string dump_literal(const Value& value);

}  // namespace vorlane
