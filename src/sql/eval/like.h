#pragma once

#include <optional>
#include <string_view>

#include "sql/value/value.h"

namespace vorlane {

class CancelFlag;
class CancelTicker;

// LIKE: '%' stands for any run of characters, '_' for one; letters A to Z match in either case. `escape`,
// null when none was written, makes the character behind it stand for itself.
Value eval_like(const Value& text, const Value& pattern, const Value* escape, bool negated,
                const CancelFlag* cancel);

// The right side of LIKE, checked once for many texts. It points into its values.
struct LikePattern {
  std::string_view text;
  std::string_view escape;  // empty when there is none

  // Nothing when one of them is NULL. Fails as `eval_like` does.
  static std::optional<LikePattern> of(const Value& pattern, const Value* escape);

  bool matches(std::string_view subject, CancelTicker& ticker) const;
};

}  // namespace vorlane
