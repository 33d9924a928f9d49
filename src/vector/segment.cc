#include "vector/segment.h"

#include <algorithm>
#include <bit>
#include <string>

#include "ann/error.h"
#include "ann/points.h"
#include "base/byte_order.h"
#include "crypto/blake3.h"
#include "crypto/labels.h"
#include "vector/segment_format.h"

namespace vorlane {

SegmentDigest ann_config_fingerprint(const FennoxParams& params) {
  std::string bytes(label::kAnnConfiguration);
  const auto add = [&]<class... T>(T... values) {
    (append_le<segment_format::Stored<T>>(bytes, std::bit_cast<segment_format::Stored<T>>(values)), ...);
  };
  add(params.m_local, params.m_greedy, params.m_random, params.covering_strength);
  add(params.alpha, params.vamana_alpha, params.beam_width, params.cross_cell_exact_ranking_limit);
  add(static_cast<uint8_t>(params.metric), params.sigma_high, params.sigma_low, params.beta, params.epsilon);
  add(params.binary_oversample, params.scan_only_max_points, params.filtered_scan_max_points);
  add(params.graph_expansion, params.seed);
  return blake3_cancellable(bytes, nullptr);
}

SegmentDigest blake3_cancellable(std::string_view bytes, const CancelFlag* cancel) {
  Blake3 hasher;
  for (size_t at = 0; at < bytes.size(); at += segment_format::kStep) {
    poll_cancel(cancel);
    hasher.add(bytes.substr(at, segment_format::kStep));
  }
  poll_cancel(cancel);
  return hasher.finish<sizeof(SegmentDigest)>();
}

bool check_attribute_codes(const IndexParts& parts, std::span<const uint64_t> dictionary_sizes,
                           const CancelFlag* cancel) {
  static constexpr uint64_t kOnlyZero[] = {1};
  if (dictionary_sizes.empty()) dictionary_sizes = kOnlyZero;
  poll_cancel(cancel);
  return std::ranges::equal(parts.attr_columns, dictionary_sizes, [&](const auto& column, uint64_t size) {
    poll_cancel(cancel);
    return column.empty() || std::ranges::max(column) < size;
  });
}

std::shared_ptr<AnnIndex> rehydrate_index(IndexParts parts, SecretVector<float> vectors, uint64_t count,
                                          const CancelFlag* cancel) {
  if (count != parts.point_count)
    throw SegmentError(fmt::format("rehydration filled {} of {} vector slots", count, parts.point_count));
  if (vectors.size() != count * parts.dim)
    throw segment_format::wrong_vector_length(vectors.size(), count * parts.dim);
  if (parts.metric == Metric::Cosine && parts.dim != 0) normalize_rows(vectors, parts.dim, cancel);
  parts.vectors = std::move(vectors);
  try {
    return index_from_parts(std::move(parts), cancel);
  } catch (const FennoxError& error) {
    throw segment_format::rejected(error);
  }
}

}  // namespace vorlane
