#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "base/secret.h"
#include "crypto/blake3.h"
#include "vector/segment.h"

namespace vorlane {

class StoredAtom;
struct Region;

// What is sealed in the stored vector index of an encrypted region, see docs/file-format.md.

// Ties a segment to the rows that it was built from: a digest of all rows of the region, added in the order
// of their ids, and of whether each has its key. Nothing is decrypted for it.
class AtomSetFingerprint {
 public:
  explicit AtomSetFingerprint(const Region& region);

  void add(const StoredAtom& atom);
  SegmentDigest finish() const noexcept { return hasher_.finish<sizeof(SegmentDigest)>(); }

 private:
  Blake3 hasher_;
};

// That of the parameters with which the index of this region is built.
SegmentDigest region_config_fingerprint(const Region& region);

// The index has one attribute: the position of each atom's kind among `kinds`.
SecretBytes encode_sealed_segment_plaintext(const Region& region, const SegmentDigest& atom_set,
                                            std::span<const std::string> kinds, const AnnIndex& index,
                                            const CancelFlag* cancel);

struct SealedSegmentPlaintext {
  SegmentDigest atom_set;
  SegmentDigest config;
  IndexParts index;
};

// Nothing when the head is malformed or does not fit the index. Fails as `decode_ann_segment` does.
std::optional<SealedSegmentPlaintext> decode_sealed_segment_plaintext(std::string_view bytes,
                                                                      const CancelFlag* cancel);

}  // namespace vorlane
