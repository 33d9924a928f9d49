#pragma once

#include "sql/value/value.h"

namespace vorlane {

class CancelFlag;

// LIKE: '%' stands for any run of characters, '_' for one; letters A to Z match in either case. `escape`,
// null when none was written, makes the character behind it stand for itself.
Value eval_like(const Value& text, const Value& pattern, const Value* escape, bool negated,
                const CancelFlag* cancel);

}  // namespace vorlane
