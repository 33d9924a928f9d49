#pragma once

#include "base/bytes.h"
#include "python/binding/to_python.h"
#include "vector/index_report.h"

namespace vorlane {

// What Python is told of the vector index of a column or of a memory region.

inline PyRef ann_manifest_dict(const AnnManifest& manifest) {
  return make_dict({{"segment_b3", bytes_to_python(view(manifest.segment_b3))},
                    {"content_fingerprint", bytes_to_python(view(manifest.content_fingerprint))},
                    {"n", to_python(manifest.n)},
                    {"dim", to_python(manifest.dim)},
                    {"metric_tag", to_python(static_cast<uint8_t>(manifest.metric))},
                    {"chunk_count", to_python(manifest.chunk_count)}});
}

inline PyRef ann_cache_status_dict(const AnnSource& source) {
  if (!source.segment_b3)
    return make_dict({{"source", to_python("built")}, {"refusal", to_python(source.refusal)}});
  return make_dict(
      {{"source", to_python("loaded")}, {"segment_b3", bytes_to_python(view(*source.segment_b3))}});
}

}  // namespace vorlane
