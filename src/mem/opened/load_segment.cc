#include "mem/opened/load_segment.h"

#include <algorithm>
#include <cstdio>
#include <utility>

#include "crypto/content_cipher.h"
#include "mem/atoms/stored_atom.h"
#include "mem/error.h"
#include "mem/region/region_view.h"
#include "mem/tables/sealed_segment.h"
#include "vector/chunked_tree.h"

namespace vorlane {
namespace {

template <class Step>
std::optional<std::string> refusal_of(Step step) {
  try {
    step();
    return std::nullopt;
  } catch (const SegmentRefusal& refusal) {
    return refusal.reason;
  } catch (const SegmentAllocationError& error) {
    throw invalid("{}", error.what());
  }
}

WrappedKey read_segment_key(KeyRegistry& keys, const KeyRef& key) {
  constexpr std::string_view kStates[] = {"Empty", "Live", "Tombstone"};
  const SlotRecord record = result_or_refusal<StorageError>(
      "slot read", [&] { return keys.read_atom_keys({&key.slot, 1}).front(); });
  if (is_live(record, key)) return record.wrapped_key;
  throw SegmentRefusal{fmt::format("slot mismatch: state={} owner={} (want {}) gen={} (want {})",
                                   kStates[static_cast<size_t>(record.state)], record.owner_id, key.owner_id,
                                   record.generation, key.generation)};
}

std::string read_sealed_bytes(const RegionView& view) {
  Txn& txn = view.connection().txn();
  const std::string tree_name = segment_tree_name(view.region().atoms());
  const std::optional<std::string> head = read_chunk(txn, tree_name, 0);
  if (!head) throw SegmentRefusal{"chunk count row missing"};
  if (head->size() != sizeof(uint32_t)) throw SegmentRefusal{"chunk count malformed"};
  const std::optional<uint32_t> count = count_segment_chunks(txn, tree_name);
  if (!count) throw SegmentRefusal{"chunk count implausible"};

  std::string sealed;
  for (uint32_t number = 1; number <= *count; ++number) {
    view.check_cancelled();
    const std::optional<std::string> chunk = read_chunk(txn, tree_name, number);
    if (!chunk) throw SegmentRefusal{"chunk missing"};
    sealed += *chunk;
  }
  return sealed;
}

SecretBytes open_segment(const Region& region, const WrappedKey& wrapped_key, int64_t id,
                         std::string_view sealed) {
  const std::optional<Key32> key = try_aes_kw_unwrap(region.keys->atom_wrap_key, wrapped_key);
  if (!key) throw SegmentRefusal{"segment key unwrap failed"};
  try {
    return content_cipher::open(derive_content_keys(*key), static_cast<uint64_t>(id), sealed);
  } catch (const StorageError&) {
    std::fputs(fmt::format("vorlane-mem: sealed ANN segment for region {} failed authenticated decryption "
                           "(corrupt); rebuilding from scan\n",
                           region.id)
                   .c_str(),
               stderr);
    throw SegmentRefusal{"authenticated decryption failed"};
  }
}

SealedSegmentPlaintext decode_segment(std::string_view plaintext, const CancelFlag* cancel) {
  auto segment = result_or_refusal<SegmentError>(
      "inner segment decode failed", [&] { return decode_sealed_segment_plaintext(plaintext, cancel); });
  if (!segment) throw SegmentRefusal{"inner parse/decode failed"};
  return *std::move(segment);
}

}  // namespace

SegmentTrial::SegmentTrial(const RegionView& view, const KeyRef& key)
    : view_(view), fingerprint_(view.region()) {
  refusal_ = refusal_of([&] { load(key); });
}

void SegmentTrial::load(const KeyRef& key) {
  const Region& region = view_.region();
  const WrappedKey wrapped_key = read_segment_key(view_.database().keys(), key);
  const std::string sealed = read_sealed_bytes(view_);
  segment_ = decode_segment(view(open_segment(region, wrapped_key, key.owner_id, sealed)), view_.cancel());
  if (segment_.config != region_config_fingerprint(region))
    throw SegmentRefusal{"fennox config changed since the segment was built"};
  digest_ = blake3_cancellable(sealed, view_.cancel());

  const std::vector<int64_t>& ids = segment_.index.row_ids;
  for (size_t position = 0; position < ids.size(); ++position) positions_[ids[position]] = position;
  vectors_ = std::move(segment_.index.vectors);  // for its memory
  vectors_.assign(ids.size() * region.model.dim, 0);
}

void SegmentTrial::add(StoredAtom& atom) {
  if (refusal_) return;
  fingerprint_.add(atom);
  if (atom.is_erased() || has_unknown_atom_) return;

  const auto position = positions_.find(atom.id());
  has_unknown_atom_ = position == positions_.end();
  if (has_unknown_atom_) return;
  const Embedding vector = atom.vector();
  validate_embedding("sealed ANN", view_.region().model.dim, vector, "stored");
  std::ranges::copy(vector, &vectors_[position->second * vector.size()]);
  ++filled_;
}

AnnCacheStatus SegmentTrial::verdict() {
  if (!refusal_) refusal_ = refusal_of([&] { check_fit(); });
  return refusal_ ? AnnCacheStatus{.refusal = refusal_} : AnnCacheStatus{.segment_b3 = digest_};
}

// Recall looks at every vector, so the index that this assembles is only a proof.
void SegmentTrial::check_fit() {
  const bool has_same_rows = fingerprint_.finish() == segment_.atom_set;
  const uint64_t count = segment_.index.point_count;
  if (has_unknown_atom_ || !has_same_rows || filled_ != count)
    throw SegmentRefusal{fmt::format("stale: unknown={} fp_match={} filled={}/{}", has_unknown_atom_,
                                     has_same_rows, filled_, count)};
  result_or_refusal<SegmentError>("into_index", [&] {
    return rehydrate_index(std::move(segment_.index), std::move(vectors_), count, view_.cancel());
  });
}

}  // namespace vorlane
