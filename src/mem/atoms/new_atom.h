#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "base/text.h"
#include "json/value.h"
#include "mem/embedder.h"

namespace vorlane {

// An atom as a caller hands it in. Times are microseconds since 1970.
struct NewAtom {
  Text kind;
  Text text;
  JsonValue payload = {};
  float importance = 0;                     // any finite number
  float confidence = 1;                     // from 0 to 1
  std::optional<Embedding> embedding = {};  // nothing: the region's embedder makes it of the text
  std::optional<int64_t> created_at = {};   // nothing: when it is stored
  std::optional<int64_t> expires_at = {};   // nothing: never
  bool immutable = false;
};

// What an atom was derived from. Each source gets a `derived_from` edge from it, which carries the evidence.
struct Provenance {
  std::vector<int64_t> sources = {};  // in any order; one that is repeated counts once
  std::optional<JsonValue> evidence = {};
};

}  // namespace vorlane
