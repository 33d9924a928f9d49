#pragma once

#include <optional>
#include <vector>

#include "sql/eval/loops/operand.h"
#include "sql/tree/expr.h"

namespace vorlane {

// Looks operands up in the set of an IN, which it refers to. A result is good until the next call.
class SetLoop {
 public:
  SetLoop(const InSetExpr& set, Collation collation, const CancelFlag* cancel)
      : set_(set), collation_(collation), cancel_(cancel) {}

  Operand look_up(const Operand& operand, const Places& places);

 private:
  // A bit for each distance from the least member. Where the members lie too far apart for that, many
  // distances share one, and it only says which numbers are worth looking up.
  struct IntegerBits {
    int64_t least = 0;
    uint64_t span = 0;  // to the greatest
    uint64_t mask = 0;  // of a distance
    std::vector<uint64_t> words;
  };

  void prepare();
  void prepare_integers();
  bool has_integer(int64_t number) const;
  bool has_text(std::string_view text) const;
  template <class T, class Test>
  Operand test_each(const Operand& operand, const Places& places, Test is_member);

  const InSetExpr& set_;
  const Collation collation_;
  const CancelFlag* const cancel_;
  OperandBuffer result_;

  size_t rows_seen_ = 0;
  bool is_prepared_ = false;
  std::optional<IntegerBits> integers_;  // where all members are INTEGERs
  std::vector<std::string_view> texts_;  // where all are texts, and few
};

}  // namespace vorlane
