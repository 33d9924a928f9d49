#pragma once

#include <cstdint>
#include <limits>
#include <span>
#include <vector>

#include "base/cancel.h"
#include "base/large_vector.h"

namespace vorlane {

// From one number to another, both included. None is a NaN.
struct Extent {
  double low = -std::numeric_limits<double>::infinity();
  double high = std::numeric_limits<double>::infinity();

  bool is_endless() const noexcept { return low == Extent().low && high == Extent().high; }
};

// Finds the extents that touch another one.
//
//   Ada's trips, by their first day:  3-5  4-90  8-9  20-21  70-80      Which are on from day 40 to 75?
//
// All of them begin early enough, but most have ended before. A tree of the last days leads past these:
// nothing in 8-21 ends behind 21.
class ExtentIndex {
 public:
  // The numbers of the rows ascend, and `extents` has one for each row that there is.
  ExtentIndex(std::span<const uint32_t> rows, std::span<const Extent> extents, const CancelFlag* cancel);

  // Gives the rows of what it finds, ascending. False: they are so many that it is less work to test all.
  bool find(const Extent& wanted, std::vector<uint32_t>& found) const;

 private:
  size_t find_next(size_t place, double low) const noexcept;

  LargeVector<uint32_t> rows_;  // sorted by where their extents begin
  LargeVector<double> lows_;
  // A heap: each node has the higher one of the two below it. The leaves are the extents, in the order of
  // `rows_`, and at least one that ends nowhere.
  LargeVector<double> highs_;
  size_t first_leaf_;
  bool ascends_;  // the rows come in their own order
};

}  // namespace vorlane
