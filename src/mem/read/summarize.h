#pragma once

#include <cstdint>
#include <optional>
#include <string_view>
#include <vector>

#include "base/text.h"

namespace vorlane {

class MemoryEngine;

inline constexpr uint64_t kMaxSummaryKinds = 4096;

struct SummaryRequest {
  int64_t since_micros = 0;             // only atoms that were created later count
  std::optional<Text> after_kind = {};  // the last kind that the caller has already
  uint64_t limit = 256;                 // how many kinds, from 1 to the maximum
};

struct KindSummary {
  Text kind;
  uint64_t count;
  int64_t earliest;  // times of creation
  int64_t latest;
  float avg_importance;
  float avg_confidence;
};

struct SummaryPage {
  std::vector<KindSummary> kinds;       // in the order of their bytes
  std::optional<Text> next_after_kind;  // exactly when more kinds follow
  uint64_t total = 0;                   // atoms of all kinds, on this page or not
};

// A digest of the live atoms, kind by kind. Every page reads all of them, and opens none. The names of the
// kinds are charged to the budget of the output.
SummaryPage summarize(MemoryEngine& engine, std::string_view region, const SummaryRequest& request);

}  // namespace vorlane
