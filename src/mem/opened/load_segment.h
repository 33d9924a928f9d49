#pragma once

#include <tsl/robin_map.h>

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>

#include "base/hash.h"
#include "core/slot_file.h"
#include "mem/opened/segment_format.h"
#include "vector/reports.h"

namespace vorlane {

class RegionView;

// Finds out whether the stored segment of an encrypted region is sound and describes its rows. A segment is
// never needed, so whatever is wrong with it is a refusal and no error.
class SegmentTrial {
 public:
  // Reads and opens the segment that has this key.
  SegmentTrial(const RegionView& view, const KeyRef& key);

  // Each row of the region, in the order of their ids.
  void add(StoredAtom& atom);

  // Once, after the last row.
  AnnCacheStatus verdict();

 private:
  void load(const KeyRef& key);
  void check_fit();

  const RegionView& view_;
  std::optional<std::string> refusal_;
  SegmentDigest digest_;
  SealedSegmentPlaintext segment_;
  tsl::robin_map<int64_t, size_t, NumberHash> positions_;  // of the atoms in the segment

  AtomSetFingerprint fingerprint_;
  SecretVector<float> vectors_;  // of the rows, each at its position
  size_t filled_ = 0;
  bool has_unknown_atom_ = false;
};

}  // namespace vorlane
