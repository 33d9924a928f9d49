#pragma once

#include <cstdint>

namespace vorlane {

enum class BinOp : uint8_t {
  Add,
  Sub,
  Mul,
  Div,
  Mod,
  Eq,
  NotEq,
  Lt,
  Gt,
  LtEq,
  GtEq,
  And,
  Or,
  Concat,
  JsonGet,
  JsonGetText,
  JsonPath,
  JsonPathText,
  JsonContains,
  JsonContainedBy,
  JsonHasKey,
  JsonHasAnyKey,
  JsonHasAllKeys,
  JsonDeletePath,
  JsonPathExists,
  JsonPathMatch,
  JsonPathExistsTz,
  JsonPathMatchTz,
  VectorL2,
  VectorInner,
  VectorCosine,
};

enum class UnOp : uint8_t { Neg, Not };

enum class Quantifier : uint8_t { Any, All };

const char* operator_sql(BinOp op) noexcept;         // "<="
const char* operator_debug_name(BinOp op) noexcept;  // "LtEq"

constexpr bool is_comparison(BinOp op) noexcept { return op >= BinOp::Eq && op <= BinOp::GtEq; }
// Whether it asks which value comes first.
constexpr bool asks_for_order(BinOp op) noexcept { return op >= BinOp::Lt && op <= BinOp::GtEq; }

// The comparison that says the same with its operands exchanged.
constexpr BinOp mirrored(BinOp comparison) noexcept {
  switch (comparison) {
    case BinOp::Lt:
      return BinOp::Gt;
    case BinOp::Gt:
      return BinOp::Lt;
    case BinOp::LtEq:
      return BinOp::GtEq;
    case BinOp::GtEq:
      return BinOp::LtEq;
    default:
      return comparison;
  }
}

}  // namespace vorlane
