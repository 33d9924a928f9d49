#pragma once

#include <string>
#include <string_view>
#include <utility>

#include "base/large_vector.h"

namespace vorlane {

// Of rows in one table. There may be as many as these.
using RowKeys = LargeVector<std::string>;

enum class ScanDirection : bool { Forward, Backward };

// The keys from `begin` on and before `end`, bytewise. Without an end, all that follow.
struct KeyRange {
  std::string begin;
  std::string end;

  // The keys of which these are the first parts. No part begins with 0xFF, but that byte behind the zero of a
  // text says that the text goes on.
  static KeyRange starting_with(std::string parts) {
    std::string end = parts + '\xFF';
    return {std::move(parts), std::move(end)};
  }

  // For a key that is not before `begin`.
  bool reaches(std::string_view key) const noexcept { return end.empty() || key < end; }

  bool operator==(const KeyRange&) const = default;
};

}  // namespace vorlane
