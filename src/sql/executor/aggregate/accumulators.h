#pragma once

#include <cstdint>
#include <optional>

#include "sql/value/collation.h"
#include "sql/value/value.h"

namespace vorlane {

// The running results of aggregate functions. Each takes the values one by one and ignores NULLs.

// Whole numbers add up exactly, however large the sum becomes on the way; they meet the others at the end.
class SumAccumulator {
 public:
  void add(const Value& value);
  Value result() const;

 private:
  enum Mode : uint8_t { Empty, Numbers, Intervals };

  Mode mode_ = Empty;  // the first value decides
  bool has_real_ = false;
  __int128 integers_ = 0;
  double reals_ = 0;
  Interval interval_;
};

class AverageAccumulator {
 public:
  void add(const Value& value);
  Value result() const;

 private:
  enum Mode : uint8_t { Empty, Numbers, Intervals };

  Mode mode_ = Empty;
  uint64_t count_ = 0;
  double total_ = 0;
  int64_t months_ = 0, days_ = 0;
  __int128 micros_ = 0;
};

// The first of the smallest or of the largest values.
class ExtremeAccumulator {
 public:
  enum Side : uint8_t { Smallest, Largest };

  ExtremeAccumulator(Side side, Collation collation) : side_(side), collation_(collation) {}

  void add(const Value& value);
  Value result() const { return best_; }

 private:
  Side side_;
  Collation collation_;
  Value best_;
};

}  // namespace vorlane
