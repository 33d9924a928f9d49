#pragma once

#include "base/bytes.h"
#include "python/binding/to_python.h"
#include "vector/reports.h"

namespace vorlane {

// What Python is told of the vector index of a column or of a memory region.

inline PyRef ann_manifest_dict(const AnnManifest& manifest) {
  return make_dict({{"segment_b3", bytes_to_python(view(manifest.segment_b3))},
                    {"content_fingerprint", bytes_to_python(view(manifest.content_fingerprint))},
                    {"n", to_python(manifest.n)},
                    {"dim", to_python(manifest.dim)},
                    {"metric_tag", to_python(manifest.metric_tag)},
                    {"chunk_count", to_python(manifest.chunk_count)}});
}

// Without the generation, which only a column has.
inline PyRef ann_cache_status_dict(const AnnCacheStatus& status) {
  if (!status.segment_b3)
    return make_dict({{"source", to_python("built")}, {"refusal", to_python(status.refusal)}});
  return make_dict(
      {{"source", to_python("loaded")}, {"segment_b3", bytes_to_python(view(*status.segment_b3))}});
}

}  // namespace vorlane
