#pragma once

#include <cstddef>

namespace vorlane {

// What both ends of a synchronisation allow. All are inclusive.
struct SyncLimits {
  static constexpr size_t kMessageHeader = 5;
  static constexpr size_t kPatchHeader = 18;
  static constexpr size_t kEntryHeader = 7;
  static constexpr size_t kCrdtEntryHeader = 27;

  static constexpr size_t kMessage = size_t{64} << 20;
  static constexpr size_t kPayload = kMessage - kMessageHeader;
  static constexpr size_t kDiff = kPayload - kPatchHeader;  // every entry counts with the longer header
  static constexpr size_t kKey = 2048;                      // and the name of a table
  static constexpr size_t kValue = kDiff - kCrdtEntryHeader - kKey;

  static constexpr size_t kCount = 1'000'000;  // of any list, and of the peer's pages in one comparison
  static constexpr size_t kChildren = 1013;
};

}  // namespace vorlane
