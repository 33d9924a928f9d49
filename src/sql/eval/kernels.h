#pragma once

#include <cmath>
#include <cstdint>
#include <limits>
#include <optional>

#include "sql/value/operators.h"

namespace vorlane {

// What the operators do with bare numbers and truth values, for one row as for the loops over columns. No
// divisor is 0.

// The NaN that an operation on `a` and `b` gives. Its sign tells where it sorts, so neither the processor nor
// the compiler, which may exchange the operands of + and *, has a say in it: the first NaN among the operands
// stays, and a new one, as of inf - inf, is negative. A signalling NaN becomes a quiet one, as processors do
// it, by the sum with itself. The function stands apart so that loops stay short.
[[gnu::cold, gnu::noinline]] inline double find_nan(double a, double b) {
  return std::isnan(a) ? a + a : std::isnan(b) ? b + b : -std::numeric_limits<double>::quiet_NaN();
}

inline double settle_nan(double result, double a, double b) {
  return std::isnan(result) ? find_nan(a, b) : result;
}

struct Addition {
  static constexpr bool kDivides = false;
  static bool overflows(int64_t a, int64_t b, int64_t& result) {
    return __builtin_add_overflow(a, b, &result);
  }
  static double apply(double a, double b) { return settle_nan(a + b, a, b); }
  static __int128 apply(__int128 a, __int128 b) { return a + b; }
};

struct Subtraction {
  static constexpr bool kDivides = false;
  static bool overflows(int64_t a, int64_t b, int64_t& result) {
    return __builtin_sub_overflow(a, b, &result);
  }
  static double apply(double a, double b) { return settle_nan(a - b, a, b); }
};

struct Multiplication {
  static constexpr bool kDivides = false;
  static bool overflows(int64_t a, int64_t b, int64_t& result) {
    return __builtin_mul_overflow(a, b, &result);
  }
  static double apply(double a, double b) { return settle_nan(a * b, a, b); }
};

struct Division {
  static constexpr bool kDivides = true;
  static bool overflows(int64_t a, int64_t b, int64_t& result) {
    if (b == -1) return Subtraction::overflows(0, a, result);
    result = a / b;
    return false;
  }
  static double apply(double a, double b) { return settle_nan(a / b, a, b); }
};

struct Remainder {
  static constexpr bool kDivides = true;
  static bool overflows(int64_t a, int64_t b, int64_t& result) {
    result = b == -1 ? 0 : a % b;
    return b == -1 && a == std::numeric_limits<int64_t>::min();
  }
  static double apply(double a, double b) { return settle_nan(std::fmod(a, b), a, b); }
};

// `=` finds a NaN equal to nothing, but for the order it is level with every number. `>` and `>=` are these
// with their operands exchanged.
template <BinOp kOp, class Number>
constexpr bool number_comparison_holds(Number a, Number b) noexcept {
  if constexpr (kOp == BinOp::Eq) return a == b;
  if constexpr (kOp == BinOp::NotEq) return a != b;
  return kOp == BinOp::Lt ? a < b : !(a > b);
}

// Nothing is the third one.
using Truth = std::optional<bool>;

// AND with `decisive` false, OR with `decisive` true: one operand of that value decides.
constexpr Truth combine_truths(Truth a, Truth b, bool decisive) noexcept {
  if (a == decisive || b == decisive) return decisive;
  return a && b ? Truth(!decisive) : std::nullopt;
}

}  // namespace vorlane
