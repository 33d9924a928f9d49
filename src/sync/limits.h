#pragma once

#include <cstddef>

namespace vorlane {

// What the ends of a synchronisation allow. All are inclusive.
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

  // Of all definitions of the target, as they are stored. Everybody who opens it has them in memory, where
  // they are many times as large.
  static constexpr size_t kDefinitions = size_t{1} << 20;

  // Of the rows of the target's summary. It has one for each patch, and the peer could send them without end.
  // There is room for all the tables that `kDefinitions` allows.
  static constexpr size_t kSummary = size_t{2} << 20;

  // The pages that the target keeps in its cache during a session, and in a transaction: 16 MB each. Every
  // entry of a patch may take a page, and replace another.
  static constexpr size_t kKeptPages = 2048;
};

}  // namespace vorlane
