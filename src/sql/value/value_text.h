#pragma once

#include <string>

#include "sql/value/value.h"

namespace vorlane {

class CancelFlag;

// Two ways to write a value. As TEXT it is what CAST and `||` give: a NULL is empty, a BLOB its hexadecimal
// digits, and damaged bytes are an error. For display it always succeeds: NULL, X'00AB', <invalid jsonb>.
std::string value_to_text(const Value& value, const CancelFlag* cancel = nullptr);
std::string value_to_display(const Value& value);

}  // namespace vorlane
