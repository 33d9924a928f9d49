#pragma once

#include <cstdint>
#include <mutex>
#include <optional>
#include <string_view>
#include <vector>

#include "sql/tree/expr.h"

namespace vorlane {

// The values of an InSetExpr, as `make_in_set` makes them all, with the forms in which loops look them up.
// These are made once, by the first thread that asks.
class MemberSet : public ValueSet {
 public:
  // A bit for each distance from the least member. Where the members lie too far apart for that, many
  // distances share one, and it only says which numbers are worth looking up.
  struct IntegerBits {
    int64_t least = 0;
    uint64_t span = 0;  // to the greatest
    uint64_t mask = 0;  // of a distance
    std::vector<uint64_t> words;

    bool is_exact() const noexcept { return span <= mask; }
    bool has(int64_t number) const noexcept {
      const uint64_t distance = static_cast<uint64_t>(number) - least, bit = distance & mask;
      return (distance <= span) & (words[bit / 64] >> bit % 64);
    }
  };

  struct Forms {
    std::optional<IntegerBits> integers;      // where all members are INTEGERs
    std::vector<std::string_view> few_texts;  // where all are texts, and few
  };

  static const MemberSet& of(const InSetExpr& set) { return static_cast<const MemberSet&>(*set.values); }

  const Forms& forms() const;

 private:
  mutable std::once_flag has_forms_;
  mutable Forms forms_;
};

}  // namespace vorlane
