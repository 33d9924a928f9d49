#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <string_view>

#include "ann/from_parts.h"
#include "ann/index.h"
#include "ann/parameters.h"
#include "base/error.h"

namespace vorlane {

// The body of a segment: an `AnnIndex` as bytes, see docs/file-format.md. A tripped flag ends each of these
// functions with `Interrupted`.

// Bytes that are no sound index. Whoever meets it builds the index from the rows.
class SegmentError : public Error {
 public:
  using Error::Error;
};

// No memory for a part of a segment, which may well be sound: "ANN segment allocation failed in ...".
class SegmentAllocationError : public Error {
 public:
  using Error::Error;
};

using SegmentDigest = std::array<uint8_t, 32>;

// Stored beside a segment, so that it is not searched by other parameters than it was built with.
SegmentDigest ann_config_fingerprint(const FennoxParams& params);

SegmentDigest blake3_cancellable(std::string_view bytes, const CancelFlag* cancel);

// Takes a body from front to back, in pieces of at most 64 KiB.
using SegmentSink = std::function<void(std::string_view)>;

// The index must come from `with_graph` or from a segment, and have no wiped rows. It gives the same bytes
// each time, `ann_segment_size` of them.
void encode_ann_segment(const AnnIndex& index, const SegmentSink& sink, const CancelFlag* cancel);
uint64_t ann_segment_size(const AnnIndex& index);

// Trusts nothing. `index_from_parts` or `rehydrate_index` makes the index of the result.
IndexParts decode_ann_segment(std::string_view body, const CancelFlag* cancel);

// Whether there is an attribute for each dictionary, with codes below its size. Without dictionaries there
// must be one, whose codes are all 0.
bool check_attribute_codes(const IndexParts& parts, std::span<const uint64_t> dictionary_sizes,
                           const CancelFlag* cancel);

// The index with vectors from elsewhere: `count` of them, in the order of `row_ids`, of any length under
// Cosine. Fails with `SegmentError`.
std::shared_ptr<AnnIndex> rehydrate_index(IndexParts parts, SecretVector<float> vectors, uint64_t count,
                                          const CancelFlag* cancel);

}  // namespace vorlane
